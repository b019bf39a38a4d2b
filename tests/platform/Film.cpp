#include "platform/Film.h"

#include <cstring>
#include <gtest/gtest.h>
#include <ogg/ogg.h>
#include <vector>

namespace {

struct Bytes {
    std::vector<char> mData;
    size_t mAt = 0;

    int Read(void* data, int size) {
        size = int(std::min<size_t>(size, mData.size() - mAt));
        std::memcpy(data, mData.data() + mAt, size);
        mAt += size;
        return size;
    }
};

constexpr int kWidth = 36, kHeight = 20; // no whole blocks

Bytes Write(const std::vector<GXColor>& frames) {
    Bytes film;
    const auto append = [&](const void* data, int size) {
        film.mData.insert(film.mData.end(), static_cast<const char*>(data),
                          static_cast<const char*>(data) + size);
    };
    FilmWriter writer(append, kWidth, kHeight, 25, 60);
    for (size_t i = 0; i < frames.size(); ++i)
        writer.AddFrame(std::vector<GXColor>(kWidth * kHeight, frames[i]).data(), i + 1 == frames.size());
    return film;
}

TEST(Film, GivesBackItsFrames) {
    const std::vector<GXColor> frames = {
        {200, 30, 30, 255}, {20, 180, 40, 255}, {10, 20, 250, 255}, {128, 128, 128, 255}};
    Bytes film = Write(frames);
    FilmReader reader;
    ASSERT_TRUE(reader.Open([&](void* data, int size) { return film.Read(data, size); }));
    EXPECT_EQ(reader.Width(), kWidth);
    EXPECT_EQ(reader.Height(), kHeight);
    EXPECT_EQ(reader.FrameRate(), 25);
    std::vector<GXColor> pixels(kWidth * kHeight);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (i > 0) {
            ASSERT_TRUE(reader.NextFrame());
        }
        reader.GetPixels(pixels.data());
        const GXColor& got = pixels.back();
        EXPECT_NEAR(got.r, frames[i].r, 6) << i;
        EXPECT_NEAR(got.g, frames[i].g, 6) << i;
        EXPECT_NEAR(got.b, frames[i].b, 6) << i;
    }
    EXPECT_FALSE(reader.NextFrame());
}

// As other programs write them: the first page of the sound, then those of the film.
TEST(Film, FindsThePicturesBehindTheSound) {
    Bytes film = Write({{1, 2, 3, 255}});
    ogg_stream_state sound;
    ogg_stream_init(&sound, 7);
    unsigned char head[] = "\x01vorbis";
    ogg_packet packet{
        .packet = head, .bytes = sizeof(head), .b_o_s = 1, .e_o_s = 0, .granulepos = 0, .packetno = 0};
    ogg_stream_packetin(&sound, &packet);
    ogg_page page;
    ASSERT_NE(ogg_stream_flush(&sound, &page), 0);
    film.mData.insert(film.mData.begin(), page.body, page.body + page.body_len);
    film.mData.insert(film.mData.begin(), page.header, page.header + page.header_len);
    ogg_stream_clear(&sound);

    FilmReader reader;
    ASSERT_TRUE(reader.Open([&](void* data, int size) { return film.Read(data, size); }));
    EXPECT_EQ(reader.Width(), kWidth);
}

TEST(Film, RefusesWhatIsNone) {
    for (size_t kept : {0, 40, 300}) {
        Bytes film = Write({{1, 2, 3, 255}});
        film.mData.resize(kept);
        FilmReader reader;
        EXPECT_FALSE(reader.Open([&](void* data, int size) { return film.Read(data, size); })) << kept;
    }
}

} // namespace

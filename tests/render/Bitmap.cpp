// Pictures in every layout, and the files they come from.
#include "render/Bitmap.h"
#include "core/MemStream.h"
#include "render/SIVideo.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

// Smooth, with a corner that is clear.
RndBitmap Picture(int width, int height, bool clearCorner) {
    RndBitmap bitmap;
    bitmap.Create(width, height, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            bitmap.SetPixel(x, y,
                            {uint8_t(x * 255 / width), uint8_t(y * 255 / height), 100,
                             uint8_t(clearCorner && x < 4 && y < 4 ? 0 : 255)});
    return bitmap;
}

float MeanDifference(const RndBitmap& a, const RndBitmap& b) {
    float sum = 0;
    for (int y = 0; y < a.Height(); ++y)
        for (int x = 0; x < a.Width(); ++x) {
            const GXColor p = a.Pixel(x, y), q = b.Pixel(x, y);
            if (p.a == 0 && q.a == 0) continue; // nobody sees its colour
            sum +=
                float(std::abs(p.r - q.r) + std::abs(p.g - q.g) + std::abs(p.b - q.b) + std::abs(p.a - q.a));
        }
    return sum / float(a.Width() * a.Height());
}

TEST(Bitmap, KeepsThePictureInEveryLayout) {
    const struct {
        const char* mName;
        int mBpp, mOrder;
        float mDifference;
        int mBytes; // 20 x 12 pixels in whole tiles
    } cases[] = {
        {"rows of 24 bits", 24, RndBitmap::kOrderRows, 18, 720},
        {"rows of 16 bits", 16, RndBitmap::kOrderRows, 24, 480},
        {"rows with a palette", 8, RndBitmap::kOrderRows, 1, 240},
        {"tiles of 32 bits", 32, RndBitmap::kOrderTiled, 0, 960},
        {"tiles with a palette", 8, RndBitmap::kOrderTiled, 8, 288},
        {"tiles with a small palette", 4, RndBitmap::kOrderTiled, 60, 192},
        {"compressed", 4, 0x48, 25, 192},
        {"compressed with alpha apart", 4, 0x148, 25, 192},
    };
    const RndBitmap picture = Picture(20, 12, true);
    for (const auto& c : cases) {
        RndBitmap made, loaded;
        made.Create(picture, c.mBpp, c.mOrder);
        EXPECT_LE(MeanDifference(picture, made), c.mDifference) << c.mName;
        EXPECT_EQ(made.PixelBytes(), c.mBytes) << c.mName;

        MemStream stream(kLittleEndian);
        made.Save(stream);
        stream.Seek(0, BinStream::kSeekBegin);
        ASSERT_TRUE(loaded.Load(stream)) << c.mName;
        EXPECT_EQ(MeanDifference(made, loaded), 0) << c.mName;
    }
}

TEST(Bitmap, APaletteIsKeptWhenThereIsRoomForIt) {
    RndBitmap rows, tiles, back;
    rows.Create(Picture(20, 12, true), 4, RndBitmap::kOrderRows);
    tiles.Create(rows, 4, RndBitmap::kOrderTiled);
    EXPECT_LE(MeanDifference(rows, tiles), 14) << "its colours have fewer bits";
    back.Create(tiles, 8, RndBitmap::kOrderRows);
    EXPECT_EQ(MeanDifference(tiles, back), 0);
}

TEST(Bitmap, MipsHalveThePicture) {
    RndBitmap picture = Picture(64, 32, false);
    picture.GenerateMips();
    EXPECT_EQ(picture.NumMips(), 2);
    const GXColor wanted = picture.Pixel(33, 17), got = picture.NextMip()->Pixel(16, 8);
    EXPECT_NEAR(got.r, wanted.r, 3);
    EXPECT_NEAR(got.g, wanted.g, 5);
    MemStream stream(kLittleEndian);
    picture.Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    RndBitmap loaded;
    ASSERT_TRUE(loaded.Load(stream));
    EXPECT_EQ(loaded.NextMip()->NextMip()->Width(), 16);
}

TEST(Bitmap, RefusesDamagedRecords) {
    MemStream good(kLittleEndian);
    Picture(16, 16, false).Save(good);
    const struct {
        const char* mName;
        int mAt;
        uint8_t mValue;
    } cases[] = {{"revision", 0, 9},
                 {"bits", 1, 7},
                 {"width beyond the file", 8, 1},
                 {"height beyond any", 10, 0xFF},
                 {"mips", 6, 200}};
    for (const auto& c : cases) {
        MemStream bad(kLittleEndian);
        Picture(16, 16, false).Save(bad);
        bad.Seek(c.mAt, BinStream::kSeekBegin);
        bad << c.mValue;
        bad.Seek(0, BinStream::kSeekBegin);
        RndBitmap bitmap;
        EXPECT_FALSE(bitmap.Load(bad)) << c.mName;
        EXPECT_EQ(bitmap.Width(), 0) << c.mName;
    }
}

TEST(Bitmap, ReadsWindowsBitmaps) {
    const std::string path = testing::TempDir() + "picture.bmp";
    const RndBitmap picture = Picture(13, 7, true);
    MemStream stream(kLittleEndian);
    // Two by two pixels of 24 bits, the lower row first, each row padded to four bytes.
    stream << uint8_t('B') << uint8_t('M') << 70 << 0 << 54 << 40 << 2 << 2 << uint16_t(1) << uint16_t(24);
    for (int i = 0; i < 6; ++i) stream << 0;
    for (int value : {1, 2, 3, 4, 5, 6, 0, 0, 7, 8, 9, 10, 11, 12, 0, 0}) stream << uint8_t(value);
    stream.Seek(0, BinStream::kSeekBegin);
    RndBitmap bitmap;
    ASSERT_TRUE(bitmap.LoadBmp(stream));
    EXPECT_EQ(bitmap.Pixel(1, 0), (GXColor{12, 11, 10, 255}));
    EXPECT_EQ(bitmap.Pixel(0, 1), (GXColor{3, 2, 1, 255}));

    stream.Seek(18, BinStream::kSeekBegin);
    stream << 4000; // more than there is
    stream.Seek(0, BinStream::kSeekBegin);
    EXPECT_FALSE(bitmap.LoadBmp(stream));
}

TEST(SIVideo, ReadsBothFormsAndNothingShort) {
    MemStream film(kLittleEndian);
    film << 0x5349565F << 1 << 8 << 8 << 2 << 8;
    for (int i = 0; i < 64; ++i) film << uint8_t(i);
    SIVideo video;
    film.Seek(0, BinStream::kSeekBegin);
    ASSERT_TRUE(video.Load(film, false));
    EXPECT_EQ(video.FrameSize(), 32);
    EXPECT_EQ(*video.Frame(1), 32);
    EXPECT_EQ(video.Frame(2), nullptr);

    film.Seek(16, BinStream::kSeekBegin);
    film << 3; // frames, of which one is missing
    film.Seek(0, BinStream::kSeekBegin);
    EXPECT_FALSE(video.Load(film, false));
    EXPECT_EQ(video.NumFrames(), 0);

    MemStream old(kLittleEndian);
    old << 8 << 8 << 1;
    for (int i = 0; i < 5 + 8; ++i) old << 0;
    old.Seek(0, BinStream::kSeekBegin);
    ASSERT_TRUE(video.Load(old, true));
    EXPECT_EQ(video.GetOrder(), 8);
}

} // namespace

#include "synth/MoggWriter.h"

#include "synth/VorbisDecoder.h"
#include "tests/synth/Sound.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

MoggHeader Head(const std::vector<uint8_t>& file) {
    MoggHeader head;
    EXPECT_TRUE(head.Read(file, file.size()));
    return head;
}

// Decodes from a seek point on, as a player does: the head first, then a restart at the point.
Channels Decode(std::vector<uint8_t> file, const MoggSeekPoint& point, int length) {
    const MoggHeader head = Head(file);
    const std::span<uint8_t> data = std::span(file).subspan(head.dataOffset);
    if (head.version == MoggHeader::kEnciphered) MoggCipher(kKey, head.nonce).Apply(data);
    VorbisDecoder decoder;
    const auto feed = [&](std::span<const uint8_t> bytes) {
        std::copy(bytes.begin(), bytes.end(), decoder.Buffer(bytes.size()).begin());
        decoder.Feed(bytes.size());
    };
    feed(data.first(head.points[0].byte));
    EXPECT_TRUE(decoder.ReadHeaders());
    decoder.Restart();
    feed(data.subspan(point.byte));
    Channels sound(decoder.Channels(), std::vector<float>(length));
    std::vector<float*> pointers;
    for (auto& channel : sound) pointers.push_back(channel.data());
    const int count = decoder.Read(pointers, 0, length);
    for (auto& channel : sound) channel.resize(size_t(count));
    return sound;
}

} // namespace

TEST(Mogg, KeepsEveryChannelApartAndItsLength) {
    const int length = 3 * kRate + 123;
    for (int channels : {1, 2, 6, 10, 16}) {
        Channels sound = Sweeps(channels, length);
        std::fill(sound.back().begin(), sound.back().end(), 0.0f);
        sound.front() = Sweeps(1, length)[0];
        const Channels heard = Decode(MakeMogg(sound, kRate), {0, 0}, length + 5000);
        ASSERT_EQ(heard.size(), size_t(channels));
        for (int c = 0; c < channels; c++) {
            ASSERT_EQ(heard[c].size(), size_t(length));
            if (c + 1 < channels || channels == 1) {
                EXPECT_GT(Fidelity(sound[c], 0, heard[c]), 15) << channels << " channels, " << c;
            }
        }
        if (channels == 1) continue;
        for (float sample : heard.back()) ASSERT_EQ(sample, 0) << "another channel's sound";
    }
}

TEST(Mogg, SeekPointsAreExactToTheSample) {
    const Channels sound = Sweeps(2, 4 * kRate);
    MoggWriter::Options options;
    options.granularityMs = 250;
    options.quality = 0.9f;
    const std::vector<uint8_t> file = MakeMogg(sound, kRate, options);
    const MoggHeader head = Head(file);
    EXPECT_NEAR(double(head.points.size()), 16, 1);
    for (const MoggSeekPoint& point : head.points) {
        const Channels heard = Decode(file, point, 10000);
        ASSERT_GT(heard[1].size(), 500u);
        const double here = Fidelity(sound[1], point.sample, heard[1]);
        EXPECT_GT(here, 30) << point.sample;
        EXPECT_GT(here, Fidelity(sound[1], point.sample + 1, {heard[1].begin(), heard[1].end() - 1}))
            << point.sample;
    }
    EXPECT_EQ(head.PointBefore(head.points[3].sample).sample, head.points[3].sample);
    EXPECT_EQ(head.PointBefore(head.points[3].sample - 1).sample, head.points[2].sample);
    EXPECT_EQ(head.PointBefore(0xFFFFFFFF).sample, head.points.back().sample);
}

TEST(Mogg, CipherHidesTheSoundAndStartsAnywhere) {
    const Channels sound = Sweeps(2, kRate);
    const std::vector<uint8_t> plain = MakeMogg(sound, kRate);
    MoggWriter::Options options;
    options.key = kKey;
    std::vector<uint8_t> secret = MakeMogg(sound, kRate, options);
    EXPECT_EQ(secret, MakeMogg(sound, kRate, options)) << "the same sound gives the same file";
    const MoggHeader head = Head(secret);
    const std::span<uint8_t> data = std::span(secret).subspan(head.dataOffset);
    const std::vector<uint8_t> original(plain.begin() + Head(plain).dataOffset, plain.end());
    ASSERT_EQ(data.size(), original.size());
    EXPECT_FALSE(std::equal(data.begin(), data.begin() + 4, "OggS"));

    MoggCipher cipher(kKey, head.nonce);
    for (size_t from : {size_t(0), size_t(16), size_t(1003), data.size() - 5}) {
        std::vector<uint8_t> part(data.begin() + long(from), data.end());
        cipher.Seek(from);
        cipher.Apply(part);
        EXPECT_TRUE(std::equal(part.begin(), part.end(), original.begin() + long(from))) << from;
    }
}

TEST(Mogg, RefusesHeadsThatCannotBe) {
    const std::vector<uint8_t> good = MakeMogg(Sweeps(1, kRate), kRate);
    MoggHeader head;
    const auto reads = [&](const std::vector<uint8_t>& file) { return head.Read(file, file.size()); };
    ASSERT_TRUE(reads(good));
    const struct {
        const char* what;
        size_t byte;
        uint8_t value;
    } faults[] = {
        {"version", 0, 9},
        {"data beyond the file", 7, 0x7F},
        {"data inside the head", 4, 8},
        {"map version", 8, 0},
        {"no points", 16, 0},
        {"more points than the file", 19, 0xFF},
        {"first point late", 24, 1},
        {"points out of order", 31, 0xFF},
    };
    for (const auto& fault : faults) {
        std::vector<uint8_t> bad = good;
        bad[fault.byte] = fault.value;
        EXPECT_FALSE(reads(bad)) << fault.what;
    }
    for (size_t size = 0; size < 60; size++)
        EXPECT_FALSE(reads({good.begin(), good.begin() + long(size)})) << size;
}

TEST(VorbisDecoder, DamagedSoundNeitherHangsNorCrashes) {
    const std::vector<uint8_t> good = MakeMogg(Sweeps(2, kRate), kRate);
    const uint32_t offset = Head(good).dataOffset;
    for (size_t step : {97u, 501u, 3001u}) {
        std::vector<uint8_t> bad(good.begin() + offset, good.end());
        for (size_t i = step; i < bad.size(); i += step) bad[i] ^= 0x55;
        VorbisDecoder decoder;
        std::copy(bad.begin(), bad.end(), decoder.Buffer(bad.size()).begin());
        decoder.Feed(bad.size());
        if (!decoder.ReadHeaders()) continue;
        EXPECT_LE(decoder.Skip(10 * kRate), 2 * kRate);
    }
}

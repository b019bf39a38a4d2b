#include "synth/VorbisReader.h"
#include "synth/WavReader.h"

#include "platform/SoundFile.h"
#include "tests/synth/Sound.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

namespace {

Channels ReadAll(StreamReader& reader, int most) {
    Channels sound(reader.Channels(), Samples(most));
    std::vector<float*> pointers;
    for (Samples& channel : sound) pointers.push_back(channel.data());
    int done = 0;
    for (int tries = 0; tries < 10000 && done < most && !reader.Ended(); tries++)
        done += reader.Read(pointers, done, std::min(777, most - done));
    for (Samples& channel : sound) channel.resize(done);
    return sound;
}

std::vector<uint8_t> WaveBytes(const Channels& sound) {
    const std::string path =
        (std::filesystem::temp_directory_path() / "falwen_wave").string() + std::to_string(std::rand());
    {
        SoundFileWriter writer(path, int(sound.size()), kRate);
        Samples interleaved;
        for (size_t i = 0; i < sound[0].size(); i++)
            for (const Samples& channel : sound) interleaved.push_back(channel[i]);
        writer.Write(interleaved);
    }
    std::ifstream file(path, std::ios::binary);
    std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    std::filesystem::remove(path);
    return bytes;
}

} // namespace

TEST(StreamReader, EveryKindSeeksToTheSample) {
    const Channels sound = Sweeps(2, 3 * kRate);
    MoggWriter::Options options;
    options.quality = 0.9f;
    options.key = kKey;
    const std::vector<uint8_t> mogg = MakeMogg(sound, kRate, options);
    options.key.reset();
    std::vector<uint8_t> ogg = MakeMogg(sound, kRate, options);
    MoggHeader head;
    ASSERT_TRUE(head.Read(ogg, ogg.size()));
    ogg.erase(ogg.begin(), ogg.begin() + head.dataOffset);

    std::unique_ptr<StreamReader> readers[] = {
        VorbisReader::OpenMogg(InMemory(mogg), kKey),
        VorbisReader::OpenOgg(InMemory(ogg)),
        std::make_unique<WavReader>(InMemory(WaveBytes(sound))),
    };
    for (const auto& reader : readers) {
        ASSERT_EQ(reader->Channels(), 2);
        EXPECT_EQ(reader->SampleRate(), kRate);
        for (int from : {0, 1, 77777, 3 * kRate - 100, 5000}) {
            reader->Seek(from);
            const Channels heard = ReadAll(*reader, 4 * kRate);
            ASSERT_EQ(int(heard[1].size()), 3 * kRate - from);
            EXPECT_GT(Fidelity(sound[1], from, heard[1]), 25) << from;
            EXPECT_TRUE(reader->Ended());
            EXPECT_FALSE(reader->Failed());
        }
    }
}

TEST(StreamReader, WhatIsNoSoundHasNoChannels) {
    MoggWriter::Options options;
    options.key = kKey;
    const std::vector<uint8_t> secret = MakeMogg(Sweeps(1, kRate), kRate, options);
    MoggKey wrong = kKey;
    wrong[3]++;
    EXPECT_EQ(VorbisReader::OpenMogg(InMemory(secret), std::nullopt)->Channels(), 0);
    EXPECT_EQ(VorbisReader::OpenMogg(InMemory(secret), wrong)->Channels(), 0);
    EXPECT_EQ(VorbisReader::OpenOgg(InMemory(secret))->Channels(), 0);
    EXPECT_EQ(WavReader(InMemory(secret)).Channels(), 0);
    EXPECT_EQ(VorbisReader::OpenMogg(InMemory({}), kKey)->Channels(), 0);
    EXPECT_EQ(WavReader(InMemory({})).Channels(), 0);
}

TEST(StreamReader, TruncatedFilesEnd) {
    const Channels sound = Sweeps(1, 5 * kRate);
    const auto half = [](std::vector<uint8_t> bytes) { return bytes.resize(bytes.size() / 2), bytes; };
    WavReader wave(InMemory(half(WaveBytes(sound))));
    EXPECT_NEAR(double(ReadAll(wave, 5 * kRate)[0].size()), 5 * kRate / 2, 50);
    std::vector<uint8_t> file = MakeMogg(sound, kRate);
    MoggHeader head;
    ASSERT_TRUE(head.Read(file, file.size()));
    file.erase(file.begin(), file.begin() + head.dataOffset);
    const auto ogg = VorbisReader::OpenOgg(InMemory(half(file)));
    ASSERT_EQ(ogg->Channels(), 1);
    EXPECT_LT(ReadAll(*ogg, 5 * kRate)[0].size(), size_t(4 * kRate));
    EXPECT_TRUE(ogg->Ended());
}

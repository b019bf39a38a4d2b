#include "platform/Audio.h"

#include "platform/AX.h"
#include "platform/Clock.h"
#include "platform/Mic.h"
#include "platform/SoundFile.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

namespace {

struct TemporaryFile {
    std::string path;
    explicit TemporaryFile(const char* name)
        : path((std::filesystem::temp_directory_path() / name).string() + std::to_string(std::rand())) {}
    ~TemporaryFile() { std::filesystem::remove(path); }
};

} // namespace

TEST(Audio, SteppedFramesWriteExactlyTheirSamples) {
    ClockSetStepped(true);
    const TemporaryFile file("falwen_sound");
    setenv("FALWEN_SOUND", file.path.c_str(), 1);
    AudioInit();
    std::vector<float> ramp(3000);
    for (size_t i = 0; i < ramp.size(); i++) ramp[i] = float(i) / 32767;
    AXVoice* voice = AXAcquireVoice(1, nullptr, nullptr);
    AXSetVoiceSamples(voice, {nullptr, ramp.data(), int(ramp.size())});
    AXSetVoiceSend(voice, 0, AXMainBus(), 1, 0);
    ClockNextFrame();
    AXStartVoice(voice);
    ClockNextFrame();
    EXPECT_EQ(AXGetVoicePosition(voice), 800) << "all that sounded by now";
    ClockNextFrame();
    AXFreeVoice(voice);
    AudioTerminate();
    unsetenv("FALWEN_SOUND");

    const SoundFile sound = ReadSoundFile(file.path);
    EXPECT_EQ(sound.mSampleRate, 48000);
    ASSERT_EQ(sound.mSamples.size(), 3u * 800 * 2);
    for (int i = 0; i < 1600; i++) {
        ASSERT_EQ(sound.mSamples[size_t(800 + i) * 2], i);
        ASSERT_EQ(sound.mSamples[size_t(800 + i) * 2 + 1], 0);
    }
}

TEST(Mic, ScriptedMicrophoneSingsItsFileFromItsFrame) {
    ClockSetStepped(true);
    const TemporaryFile file("falwen_mic");
    {
        SoundFileWriter writer(file.path, 1, 24000);
        std::vector<float> ramp(1000); // to both sides, as a microphone swings around its offset
        for (size_t i = 0; i < ramp.size(); i++) ramp[i] = float(i % 2 ? int(i) + 1 : -int(i) - 1) / 32767;
        writer.Write(ramp);
    }
    const std::string setting = std::to_string(ClockFrame() + 2) + ":" + file.path;
    setenv("FALWEN_MIC", setting.c_str(), 1);
    MicInit();
    EXPECT_TRUE(MicConnected(0));
    EXPECT_FALSE(MicConnected(1));
    EXPECT_EQ(MicSampleRate(0), 24000);
    ASSERT_TRUE(MicStart(0));

    std::vector<int16_t> heard;
    for (int frame = 0; frame < 6; frame++) {
        ClockNextFrame();
        std::vector<int16_t> samples(8192);
        const int count = MicRead(0, samples);
        EXPECT_EQ(count, 400);
        heard.insert(heard.end(), samples.begin(), samples.begin() + count);
    }
    MicTerminate();
    unsetenv("FALWEN_MIC");

    std::vector<int16_t> expected(2400);
    for (int i = 0; i < 1000; i++) expected[800 + i] = int16_t(i % 2 ? i + 1 : -i - 1);
    EXPECT_EQ(heard, expected);
}

TEST(Mic, AnOffsetIsRemoved) {
    ClockSetStepped(true);
    const TemporaryFile file("falwen_offset");
    SoundFileWriter(file.path, 1, 16000).Write(std::vector<float>(32000, 0.03f));
    setenv("FALWEN_MIC", (std::to_string(ClockFrame()) + ":" + file.path).c_str(), 1);
    MicInit();
    ASSERT_TRUE(MicStart(0));
    std::vector<int16_t> samples(8192);
    int last = 0;
    for (int frame = 0; frame < 110; frame++) {
        ClockNextFrame();
        if (const int count = MicRead(0, samples)) last = samples[size_t(count) - 1];
    }
    MicTerminate();
    unsetenv("FALWEN_MIC");
    EXPECT_NEAR(last, 0, 5); // of 983
}

// The head that other programs write for many channels.
TEST(SoundFile, TheExtensibleHeadIsRead) {
    const TemporaryFile file("falwen_extensible");
    std::FILE* out = std::fopen(file.path.c_str(), "wb");
    const char head[] = "RIFF\x40\0\0\0WAVEfmt \x28\0\0\0\xfe\xff\x02\0\x80\xbb\0\0\0\xee\x02\0\x04\0\x10\0"
                        "\x16\0\x10\0\x03\0\0\0\x01\0\0\0\0\0\x10\0\x80\0\0\xaa\0\x38\x9b\x71"
                        "data\x04\0\0\0\x05\0\x06\0";
    std::fwrite(head, 1, sizeof(head) - 1, out);
    std::fclose(out);
    const SoundFile sound = ReadSoundFile(file.path);
    EXPECT_EQ(sound.mChannels, 2);
    EXPECT_EQ(sound.mSampleRate, 48000);
    EXPECT_EQ(sound.mSamples, (std::vector<int16_t>{5, 6}));
}

TEST(SoundFile, DamagedFilesGiveNoSound) {
    const TemporaryFile file("falwen_damaged");
    for (const char* text :
         {"", "RIFF", "RIFFxxxxWAVEfmt \xff\xff\xff\xff", "RIFFxxxxWAVEdata\x10\0\0\0ab"}) {
        std::FILE* out = std::fopen(file.path.c_str(), "wb");
        std::fputs(text, out);
        std::fclose(out);
        EXPECT_EQ(ReadSoundFile(file.path).mSampleRate, 0);
    }
}

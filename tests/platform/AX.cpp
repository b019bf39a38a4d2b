#include "platform/AXFX.h"
#include "platform/OS.h"
#include "tests/Samples.h"

#include <gtest/gtest.h>

namespace {

struct Stereo {
    std::vector<float> left, right;
};

// As if the samples had been heard by now.
Stereo Mix(int count) {
    std::vector<float> pairs(size_t(count) * 2);
    AXMix(pairs.data(), count, OSGetTime() - count * kOSTicksPerSecond / kAXSampleRate);
    Stereo out;
    for (size_t i = 0; i < pairs.size(); i += 2) {
        out.left.push_back(pairs[i]);
        out.right.push_back(pairs[i + 1]);
    }
    return out;
}

struct Voice {
    AXVoice* ax = AXAcquireVoice(1, nullptr, nullptr);

    Voice(const AXSamples& samples, float left = 1, float right = 1, AXBus* bus = AXMainBus()) {
        AXSetVoiceSamples(ax, samples);
        AXSetVoiceSend(ax, 0, bus, left, right);
        AXStartVoice(ax);
    }
    ~Voice() { AXFreeVoice(ax); }
};

AXSamples Once(const std::vector<float>& samples) { return {nullptr, samples.data(), int(samples.size())}; }
AXSamples Looped(const std::vector<float>& samples) {
    return {nullptr, samples.data(), int(samples.size()), 0, int(samples.size())};
}

} // namespace

TEST(AX, PlaysSamplesUnchangedOnEachSideAtItsGain) {
    const std::vector<float> tone = Tone(1000, 1000);
    Voice voice(Once(tone), 1, 0.25f);
    const Stereo out = Mix(1200);
    for (size_t i = 0; i < out.left.size(); i++) {
        const float sample = i < tone.size() ? tone[i] : 0;
        ASSERT_FLOAT_EQ(out.left[i], sample) << i;
        ASSERT_FLOAT_EQ(out.right[i], 0.25f * sample) << i;
    }
    EXPECT_FALSE(AXIsVoicePlaying(voice.ax));
}

TEST(AX, RatioBendsThePitchAndKeepsTheLevel) {
    const std::vector<float> loop = Tone(1000, 4800);
    for (double ratio : {0.5, 0.999, 1.0, 1.5, 3.0}) {
        Voice voice(Looped(loop));
        AXSetVoiceRatio(voice.ax, ratio);
        const Stereo out = Mix(kAXSampleRate);
        EXPECT_NEAR(Frequency(out.left), 1000 * ratio, 0.5) << ratio;
        EXPECT_NEAR(Level(out.left), 0.5 / std::numbers::sqrt2, 0.01) << ratio;
        EXPECT_NEAR(AXGetVoicePosition(voice.ax), kAXSampleRate * ratio, 0.01) << ratio;
    }
}

TEST(AX, PcmLoopsBetweenItsPoints) {
    const int16_t pcm[] = {1000, 2000, 3000, 4000, 5000};
    Voice voice({pcm, nullptr, 5, 1, 3});
    const Stereo out = Mix(7);
    const int expected[] = {1000, 2000, 3000, 2000, 3000, 2000, 3000};
    for (int i = 0; i < 7; i++) EXPECT_FLOAT_EQ(out.left[i], float(expected[i]) / 32768) << i;
}

TEST(AX, LoopsGoOnForDays) {
    const std::vector<float> loop = Tone(1000, 4800);
    Voice voice(Looped(loop));
    constexpr int64_t kDay = int64_t(24 * 60 * 60) * kAXSampleRate;
    AXSetVoicePosition(voice.ax, 3 * kDay);
    EXPECT_NEAR(Level(Mix(4800).left), Level(loop), 0.001);
}

TEST(AX, WaitsAtItsLimitAndGoesOnWhereItStood) {
    std::vector<float> ramp;
    for (int i = 0; i < 100; i++) ramp.push_back(float(i) / 100);
    Voice voice(Looped(ramp));
    AXSetVoiceLimit(voice.ax, 130);
    const Stereo first = Mix(200);
    EXPECT_FLOAT_EQ(first.left[129], 0.29f);
    EXPECT_EQ(first.left[130], 0);
    EXPECT_EQ(AXGetVoiceConsumed(voice.ax), 130);
    AXSetVoiceLimit(voice.ax, 1000);
    EXPECT_FLOAT_EQ(Mix(1).left[0], 0.30f);
}

TEST(AX, GainChangesGlide) {
    const std::vector<float> half(48000, 0.5f);
    Voice voice(Once(half), 0, 0);
    Mix(kAXBlock);
    AXSetVoiceSend(voice.ax, 0, AXMainBus(), 1, 1);
    const Stereo out = Mix(2 * kAXBlock);
    for (size_t i = 1; i < out.left.size(); i++)
        ASSERT_LT(std::abs(out.left[i] - out.left[i - 1]), 0.005f) << i;
    EXPECT_FLOAT_EQ(out.left.back(), 0.5f);
}

TEST(AX, PausesAndGoesOnWithoutAClick) {
    const std::vector<float> half(48000, 0.5f);
    Voice voice(Once(half));
    Stereo out = Mix(kAXBlock);
    const auto add = [&](const Stereo& more) {
        out.left.insert(out.left.end(), more.left.begin(), more.left.end());
    };
    AXPauseVoice(voice.ax);
    add(Mix(2 * kAXBlock));
    EXPECT_EQ(out.left.back(), 0);
    EXPECT_EQ(AXGetVoiceConsumed(voice.ax), kAXBlock);
    AXStartVoice(voice.ax);
    add(Mix(2 * kAXBlock));
    EXPECT_FLOAT_EQ(out.left.back(), 0.5f);
    for (size_t i = 1; i < out.left.size(); i++)
        ASSERT_LT(std::abs(out.left[i] - out.left[i - 1]), 0.005f) << i;
}

TEST(AX, BendsWhatIsTooLoud) {
    const std::vector<float> loud = {0.5f, 0.9f, 1.2f, -2.0f};
    Voice voice(Once(loud));
    const std::vector<float> out = Mix(4).left;
    EXPECT_EQ(out[0], 0.5f);
    EXPECT_EQ(out[1], 0.9f);
    EXPECT_GT(out[2], 0.95f);
    EXPECT_LT(out[2], 1);
    EXPECT_GE(out[3], -1);
}

TEST(AX, EnvelopeShapesAndEndsTheNote) {
    const std::vector<float> one(100, 1.0f);
    Voice voice(Looped(one));
    AXSetVoiceEnvelope(voice.ax, {10, 20, 0.5f, 100});
    const Stereo rise = Mix(48 * 50);
    EXPECT_NEAR(rise.left[48 * 5], 0.5, 0.01);
    EXPECT_NEAR(rise.left[48 * 10], 1, 0.03); // bent a little
    EXPECT_NEAR(rise.left[48 * 20], 0.5, 0.01);
    EXPECT_NEAR(rise.left[48 * 45], 0.5, 0.001);
    AXReleaseVoice(voice.ax);
    const Stereo fall = Mix(48 * 60);
    EXPECT_NEAR(fall.left[48 * 25], 0.25, 0.01);
    EXPECT_EQ(fall.left.back(), 0);
    EXPECT_FALSE(AXIsVoicePlaying(voice.ax));
}

TEST(AX, DropsTheOldestOfTheLeastImportantVoices) {
    static std::vector<AXVoice*> sDropped;
    const AXDropCallback note = [](AXVoice* voice, void*) { sDropped.push_back(voice); };
    std::vector<AXVoice*> voices;
    for (int i = 0; i < kAXVoices; i++) voices.push_back(AXAcquireVoice(i == 0 ? 5 : 2, note, nullptr));
    EXPECT_EQ(AXAcquireVoice(1, note, nullptr), nullptr);
    EXPECT_TRUE(sDropped.empty());
    EXPECT_EQ(AXAcquireVoice(2, note, nullptr), voices[1]);
    EXPECT_EQ(AXAcquireVoice(9, note, nullptr), voices[2]);
    EXPECT_EQ(sDropped, (std::vector<AXVoice*>{voices[1], voices[2]}));
    for (AXVoice* voice : voices) AXFreeVoice(voice);
}

TEST(AX, BusesChainThroughTheirEffects) {
    const std::vector<float> one(1000, 0.1f);
    AXBus* second = AXCreateBus([](float* left, float*, int count) {
        for (int i = 0; i < count; i++) left[i] += 0.05f;
    });
    AXBus* first = AXCreateBus([](float* left, float* right, int count) {
        for (int i = 0; i < count; i++) left[i] *= 2, right[i] *= 3;
    });
    AXSetBusOutput(first, second, 1);
    AXSetBusOutput(second, AXMainBus(), 0.5f);
    {
        Voice voice(Once(one), 1, 1, first);
        const Stereo out = Mix(100);
        EXPECT_FLOAT_EQ(out.left[50], 0.5f * (0.2f + 0.05f));
        EXPECT_FLOAT_EQ(out.right[50], 0.5f * 0.3f);
        AXDestroyBus(first);
        EXPECT_EQ(Mix(10).right[5], 0) << "a voice into a bus that is gone is silent";
    }
    AXDestroyBus(second);
}

// ---- Effects

TEST(AXFX, DelayRepeatsAfterItsTimeAndFadesByItsFeedback) {
    AXDelay delay;
    delay.mTime = 10;
    delay.mFeedback = 0.5f;
    std::vector<float> left(2000), right(2000);
    left[0] = 1;
    for (int i = 0; i < 2000; i += 200) delay.Process(&left[i], &right[i], 200);
    EXPECT_NEAR(left[0], 0, 1e-6);
    EXPECT_NEAR(left[480], 1, 1e-6);
    EXPECT_NEAR(left[960], 0.5, 1e-6);
    EXPECT_NEAR(Level(right), 0, 1e-6);
}

TEST(AXFX, ReverbFallsBySixtyDecibelsInItsTime) {
    AXReverb reverb;
    reverb.mTime = 1;
    reverb.mDamping = 0;
    std::vector<float> left(2 * kAXSampleRate), right(left);
    left[0] = right[0] = 1;
    for (int i = 0; i < int(left.size()); i += 200) reverb.Process(&left[i], &right[i], 200);
    const auto levelAt = [&](int ms) {
        const auto from = left.begin() + ms * 48;
        return 20 * std::log10(Level(std::vector<float>(from, from + 4800)));
    };
    EXPECT_NEAR(levelAt(1200) - levelAt(200), -60, 3);
}

TEST(AXFX, ChorusSwingsThePitchAboutTheTone) {
    AXChorus chorus;
    chorus.mRate = 1;
    std::vector<float> left = Tone(1000, 2 * kAXSampleRate), right(left);
    for (int i = 0; i < int(left.size()); i += 200) chorus.Process(&left[i], &right[i], 200);
    double lowest = 1e9, highest = 0;
    for (int i = kAXSampleRate; i + 4800 <= int(left.size()); i += 2400) {
        const double frequency = Frequency({left.begin() + i, left.begin() + i + 4800});
        lowest = std::min(lowest, frequency);
        highest = std::max(highest, frequency);
    }
    // 3 ms either way once a second is 2 pi x 0.003 = 1.9 percent at the steepest.
    EXPECT_NEAR(highest, 1019, 3);
    EXPECT_NEAR(lowest, 981, 3);
}

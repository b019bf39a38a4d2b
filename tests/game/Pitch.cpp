#include "game/PitchDetector.h"
#include "game/VocalInterpreter.h"
#include "game/VocalScoreHistory.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

// A second of a tone with overtones, as loud as a singer, in blocks of a frame.
float Detect(double hertz, int rate, float* level = nullptr) {
    PitchDetector detector(rate);
    std::vector<int16_t> samples;
    for (int i = 0; i < rate; ++i) {
        const double phase = 2 * M_PI * hertz * i / rate;
        samples.push_back(static_cast<int16_t>(6000 * std::sin(phase) + 3000 * std::sin(2 * phase + 1) +
                                               1500 * std::sin(3 * phase + 2)));
    }
    float pitch = -1, unused;
    const int block = rate / 60;
    for (int i = 0; i + block <= rate; i += block)
        detector.AnalyzeBlock(samples.data() + i, block, pitch, level ? *level : unused);
    return pitch;
}

TEST(PitchDetector, HearsNotes) {
    for (int rate : {16000, 22050, 48000})
        for (int note = 40; note <= 76; ++note)
            EXPECT_NEAR(Detect(440 * std::pow(2, (note - 69) / 12.0), rate), note, 0.2) << rate;
}

TEST(PitchDetector, HearsNothingInSilenceAndNoise) {
    float level = -1;
    EXPECT_EQ(Detect(0, 16000, &level), 0);
    PitchDetector detector(16000);
    std::vector<int16_t> noise;
    unsigned random = 1;
    for (int i = 0; i < 16000; ++i)
        noise.push_back(static_cast<int16_t>((random = random * 1103515245 + 12345) >> 16));
    float pitch = -1;
    detector.AnalyzeBlock(noise.data(), 16000, pitch, level);
    EXPECT_EQ(pitch, 0);
    EXPECT_GT(level, 25);
    const float before = level;
    detector.AnalyzeBlock(nullptr, 0, pitch, level);
    EXPECT_EQ(level, before) << "a frame without samples tells nothing new";
}

TEST(VibratoDetector, NeedsEvenSwings) {
    const struct {
        float frames, depth;
        bool vibrato;
    } kCases[] = {{10, 1, true}, {14, 0.7f, true}, {24, 1, false}, {10, 0, false}, {10, 6, false}};
    for (const auto& each : kCases) {
        VibratoDetector detector;
        int length = 0;
        for (int i = 0; i < 200; ++i)
            length =
                std::max(length, detector.Analyze(60 + each.depth * std::sin(2 * M_PIf * i / each.frames)));
        EXPECT_EQ(length > 0, each.vibrato) << each.frames << " frames, depth " << each.depth;
    }
}

TEST(VocalInterpreter, DescribesSpeech) {
    VocalInterpreter interpreter(16000, 8000);
    SpeechAnalysis speech;
    float energy = -1;
    std::vector<int16_t> samples(600, 0);
    VocalEvaluator::EvaluateFrame(interpreter, samples.data(), 600, speech, energy);
    EXPECT_EQ(energy, 0);
    EXPECT_EQ(speech.mEnergy, 0);
    EXPECT_EQ(speech.mRoughness, 0);
    for (int band : {2, 9, 20}) { // of 125 Hz each
        for (int i = 0; i < 600; ++i)
            samples[i] = static_cast<int16_t>(8000 * std::sin(2 * M_PI * (band + 0.5) * 125 * i / 16000));
        VocalEvaluator::EvaluateFrame(interpreter, samples.data(), 600, speech, energy);
        EXPECT_EQ(speech.mSpectrum[band], 255);
        EXPECT_GT(speech.mEnergy, 100);
    }
}

TEST(VocalScoreHistory, TakesAScoreEvery50Ms) {
    VocalScoreHistory history;
    history.AddScore(100, 0.5f);
    history.AddScore(130, 1);
    EXPECT_EQ(history.CalculateSum(), 0.5f);
    history.BiasLastScore(2);
    history.BiasLastScore(2);
    EXPECT_EQ(history.CalculateSum(), 1);
    for (int i = 0; i < 30; ++i) history.AddScore(200 + 50.0f * static_cast<float>(i), 1);
    EXPECT_EQ(history.CalculateSum(), 20);
}

} // namespace

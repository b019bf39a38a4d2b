#pragma once
// Finds the pitch that is sung into a microphone. The samples are low-passed and thinned out; the latest are
// compared with themselves, shifted by every period that a voice can have; and the best period, refined to a
// fraction of a sample, becomes a note number. Another detector watches the pitches for vibrato.

#include <array>
#include <cstdint>
#include <vector>

// A low-pass of the fourth order: full at 0 Hz and 3 dB down at a fifth of the sample rate.
class IIR4PoleFilter {
public:
    float FilterSlow(float x);

private:
    std::array<float, 4> mState{};
};

class PitchDetector {
public:
    explicit PitchDetector(int sampleRate) { SetSampleRate(sampleRate); }
    void SetSampleRate(int sampleRate); // at least 6000; starts afresh

    // Takes new samples and gives the pitch as a MIDI note number, 0 for none, and the level. Without new
    // samples both stay as they were.
    void AnalyzeBlock(const int16_t* samples, int count, float& pitch, float& level);

private:
    void AddSamples(const int16_t* samples, int count);
    float FindPitch();

    IIR4PoleFilter mFilter;
    int mSampleRate = 0;
    int mDecimation = 1;
    int mMinPeriod = 0;
    int mPhase = 0;             // of the next sample within the decimation
    std::vector<float> mFrame;  // the latest thinned samples, the oldest first
    std::vector<float> mEnergy; // running sums of their squares
    std::vector<float> mCorrelation;
    float mPitch = 0;
    float mLevel = 0;
};

// The steps of the search, on n samples x; periods are shifts in samples.
// The product of the first half with itself, shifted by 0 to n/2 - 1.
void ShiftedDotProduct3a(const float* x, int n, float* out);
// The period that stands out, 0 for none. Short ones are preferred: a wave also repeats at twice its period.
int FindCCPeak(const float* correlation, const float* energy, int n, int minPeriod);
// The same to a fraction of a sample; 0 when nothing near it fits.
float RefinePeriod2(const float* x, const float* energy, const float* correlation, int n, int period);

class VibratoDetector {
public:
    // One pitch a frame. Answers the length in frames of the vibrato that has just been completed, or 0.
    int Analyze(float pitch);

private:
    static constexpr int kTurns = 5; // two full swings
    struct Turn {
        int mPoll = 0;
        float mPitch = 0;
    };
    int Detect() const;

    std::array<Turn, kTurns> mTurns{};
    int mTurnCount = 0;
    float mLast = 0; // smoothed pitches
    float mBeforeLast = 0;
    int mPolls = 0;
    int mLastDetection = 0;
};

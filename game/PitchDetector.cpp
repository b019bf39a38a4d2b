#include "game/PitchDetector.h"

#include "core/DataUtl.h"

#include <algorithm>
#include <cmath>

// ---- The filter

float IIR4PoleFilter::FilterSlow(float x) {
    constexpr float kB[] = {0.046583f, 0.18633f, 0.2795f, 0.18633f, 0.046583f};
    constexpr float kA[] = {1.0f, -0.7821f, 0.67998f, -0.18268f, 0.030119f};
    const float y = kB[0] * x + mState[0];
    for (int i = 0; i < 4; ++i) {
        const float next = i < 3 ? mState[i + 1] : 0;
        mState[i] = kB[i + 1] * x - kA[i + 1] * y + next;
        // In silence the states would shrink for ever, and numbers near zero are slow.
        if (std::abs(mState[i]) < 1e-20f) mState[i] = 0;
    }
    return y;
}

// ---- The frame

void PitchDetector::SetSampleRate(int sampleRate) {
    constexpr int kThinnedRate = 6000, kHighestHz = 1320, kLowestHz = 65;
    if (sampleRate == mSampleRate) return;
    mSampleRate = sampleRate;
    mDecimation = std::max(sampleRate / kThinnedRate, 1);
    const int rate = sampleRate / mDecimation;
    mMinPeriod = rate / kHighestHz;
    const int length = (rate / kLowestHz * 2 + 15) / 16 * 16;
    for (auto* buffer : {&mFrame, &mEnergy, &mCorrelation}) buffer->assign(length, 0);
    mPhase = 0;
}

void PitchDetector::AnalyzeBlock(const int16_t* samples, int count, float& pitch, float& level) {
    if (count > 0) {
        AddSamples(samples, count);
        mLevel = std::sqrt(mEnergy.back()) / static_cast<float>(mFrame.size());
        mPitch = FindPitch();
    }
    pitch = mPitch;
    level = mLevel;
}

void PitchDetector::AddSamples(const int16_t* samples, int count) {
    constexpr float kPropFilter = 0.3f; // of each sample that goes into the smoothed one
    const int length = static_cast<int>(mFrame.size());
    int added = (count + mPhase + mDecimation - 1) / mDecimation - (mPhase + mDecimation - 1) / mDecimation;
    if (added > length) {
        const int skipped = mDecimation * (added - length);
        samples += skipped;
        count -= skipped;
        added = length;
    }
    std::copy(mFrame.begin() + added, mFrame.end(), mFrame.begin());
    int write = length - added;
    float smooth = mFilter.FilterSlow(samples[0]);
    for (int i = 0; i < count; ++i) {
        smooth += kPropFilter * (mFilter.FilterSlow(samples[i]) - smooth);
        if ((i + mPhase) % mDecimation == 0 && write < length) mFrame[write++] = smooth;
    }
    float energy = 0;
    for (int i = 0; i < length; ++i) mEnergy[i] = energy += mFrame[i] * mFrame[i];
    mPhase = (count + mPhase) % mDecimation;
}

float PitchDetector::FindPitch() {
    constexpr float kSilence = 25;
    if (mLevel < kSilence) return 0;
    const int n = static_cast<int>(mFrame.size());
    ShiftedDotProduct3a(mFrame.data(), n, mCorrelation.data());
    int period = FindCCPeak(mCorrelation.data(), mEnergy.data(), n, mMinPeriod);
    const float refined = RefinePeriod2(mFrame.data(), mEnergy.data(), mCorrelation.data(), n, period);
    if (refined == 0) return 0;
    constexpr float kConcertA = 440, kConcertANote = 69;
    const float frequency = static_cast<float>(mSampleRate / mDecimation) / refined;
    return 12 * std::log2(frequency / kConcertA) + kConcertANote;
}

// ---- The steps of the search

// Many shifts side by side, so that the processor multiplies several at once.
void ShiftedDotProduct3a(const float* x, int n, float* out) {
    constexpr int kWidth = 8;
    const int half = n / 2;
    for (int shift = 0; shift < half; shift += kWidth) {
        float sums[kWidth] = {};
        for (int j = 0; j < half; ++j)
            for (int k = 0; k < kWidth; ++k) sums[k] += x[j] * x[j + shift + k];
        std::copy(sums, sums + kWidth, out + shift);
    }
}

namespace {

// Scripts may tune the search; a variable that is not set has its usual value.
int Tuned(const char* name, int usual) {
    const int value = DataVariable(name).LiteralInt();
    return value ? value : usual;
}

// Halving the period multiplies a peak's weight by `boost` percent.
float PeriodWeight(int period) {
    static const float sExponent = std::log(static_cast<float>(Tuned("boost", 140)) / 100) / std::log(0.5f);
    return std::pow(static_cast<float>(period), sExponent);
}

} // namespace

int FindCCPeak(const float* correlation, const float* energy, int n, int minPeriod) {
    constexpr float kPeak = 0.75f, kClear = 0.9f, kCertain = 0.99f;
    constexpr int kMaxPeaks = 10;
    const int half = n / 2;
    int peaks = 0, bestPeriod = 0;
    float bestPeak = 0, bestWeighted = 0;
    for (int p = std::max(minPeriod, 1); p < half - 1 && peaks < kMaxPeaks; ++p) {
        if (correlation[p] <= correlation[p - 1] || correlation[p] <= correlation[p + 1]) continue;
        const float peak =
            correlation[p] / std::sqrt(energy[half - 1] * (energy[half + p - 1] - energy[p - 1]));
        if (!(peak > kPeak)) continue;
        ++peaks;
        bestPeak = std::max(bestPeak, peak);
        const float weighted = peak * PeriodWeight(p);
        if (weighted <= bestWeighted) continue;
        bestWeighted = weighted;
        bestPeriod = p;
    }
    if (bestPeak < kClear) return 0;
    const bool doubtful = bestPeriod < Tuned("minperiod", 11) && peaks <= Tuned("numpeaksmin", 8);
    return doubtful && bestPeak < kCertain ? 0 : bestPeriod;
}

// The shift d between the windows at p and p + 1 that matches the first half best, by linear interpolation.
float RefinePeriod2(const float* x, const float* energy, const float* correlation, int n, int p) {
    const int half = n / 2;
    float d = 0;
    for (int round = 0; round < 2 && p > 0 && p + 1 < half; ++round) {
        const float a = energy[p + half - 1] - energy[p - 1];
        const float b = energy[p + half] - energy[p];
        float s = 0;
        for (int j = 0; j < half; ++j) s += x[p + j] * x[p + j + 1];
        d = (a + correlation[p + 1] - s - correlation[p]) / (a + b - 2 * s);
        if (d > 1)
            ++p;
        else if (d < 0)
            --p;
        else
            break;
    }
    const float refined = static_cast<float>(p) + d;
    return refined > 0 && std::abs(d) <= 3 ? refined : 0;
}

// ---- Vibrato

int VibratoDetector::Analyze(float pitch) {
    constexpr float kSmoothing = 0.3f;
    const int now = mPolls++;
    if (pitch == 0) return 0;
    const float smoothed = kSmoothing * pitch + (1 - kSmoothing) * mLast;
    const bool turned =
        (mLast > smoothed && mLast > mBeforeLast) || (mLast < smoothed && mLast < mBeforeLast);
    int length = 0;
    if (turned) {
        mTurns[mTurnCount++ % kTurns] = {now, mLast};
        length = std::min(Detect(), now - mLastDetection);
        if (length > 0) mLastDetection = now;
    }
    mBeforeLast = mLast;
    mLast = smoothed;
    return length;
}

// Even turns, neither too quick nor too slow, of less than a whole tone or so.
int VibratoDetector::Detect() const {
    constexpr int kMinGap = 3, kMaxGap = 8;
    constexpr float kMaxUnevenness = 2, kMinSwing = 0.1f, kMaxSwing = 1.2f;
    const auto turn = [this](int i) { return mTurns[(mTurnCount + i) % kTurns]; }; // from the oldest
    const int length = turn(kTurns - 1).mPoll - turn(0).mPoll;
    const float mean = static_cast<float>(length) / (kTurns - 1);
    for (int i = 1; i < kTurns; ++i) {
        const int gap = turn(i).mPoll - turn(i - 1).mPoll;
        const float swing = std::abs(turn(i).mPitch - turn(i - 1).mPitch);
        if (gap < kMinGap || gap > kMaxGap || std::abs(static_cast<float>(gap) - mean) > kMaxUnevenness ||
            swing < kMinSwing || swing > kMaxSwing)
            return 0;
    }
    return length;
}

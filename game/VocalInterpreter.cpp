#include "game/VocalInterpreter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double kPi = std::numbers::pi;
constexpr int kLowPassShift = 12;
constexpr int kTwiddleShift = 14;

// For the spans 2, 4 and so on up to the frame, one after the other: the half circle that each one needs.
using Twiddles = std::array<ComplexSample, VocalInterpreter::kFrame>;

Twiddles MakeTwiddles() {
    Twiddles twiddles{};
    size_t next = 0;
    for (int span = 2; span <= VocalInterpreter::kFrame; span *= 2)
        for (int i = 0; i < span / 2; ++i) {
            // The angle keeps the precision of a float, which decides how the quarter turns are cut off.
            const double angle = i * static_cast<double>(static_cast<float>(2 * kPi)) / span;
            twiddles[next++] = {static_cast<int16_t>(std::cos(angle) * (1 << kTwiddleShift)),
                                static_cast<int16_t>(-std::sin(angle) * (1 << kTwiddleShift))};
        }
    return twiddles;
}

template <size_t N> void ReverseBits(std::array<ComplexSample, N>& data) {
    for (size_t i = 1, j = 0; i < N; ++i) {
        size_t bit = N / 2;
        for (; j & bit; bit /= 2) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(data[i], data[j]);
    }
}

int SquaredMagnitude(ComplexSample sample) { return sample.re * sample.re + sample.im * sample.im; }
int Magnitude(ComplexSample sample) {
    return static_cast<int>(std::sqrt(static_cast<double>(SquaredMagnitude(sample))));
}

uint8_t ToByte(float value) { return value > 0 ? static_cast<uint8_t>(std::min(value, 255.0f)) : 0; }

} // namespace

VocalInterpreter::VocalInterpreter(int inputRate, int outputRate)
    : mDecimation(std::max(inputRate / outputRate, 1)) {
    const double cutoff = outputRate / 2;
    for (int i = 0; i < kTaps; ++i) {
        const double t = i - (kTaps - 1) / 2.0;
        mLowPass[i] =
            static_cast<int>(std::sin(2 * kPi * cutoff * t / inputRate) / (kPi * t) * (1 << kLowPassShift));
    }
}

void VocalInterpreter::AnalyzeFrame(const int16_t* samples, int count) {
    constexpr int kTaper = 12;
    DownSample(samples, count);
    mPrevious = mFrame;
    for (int i = 1; i < kFrame - 1; ++i)
        mFrame[i] =
            static_cast<int16_t>(mFrame[i + 1] - static_cast<int>(0.95f * static_cast<float>(mFrame[i])));
    mFrame[kFrame - 1] = 0;
    for (int i = 0; i < kTaper; ++i) {
        mFrame[i] = static_cast<int16_t>(i * mFrame[i] / kTaper);
        mFrame[kFrame - 1 - i] = static_cast<int16_t>(i * mFrame[kFrame - 1 - i] / kTaper);
    }
}

void VocalInterpreter::DownSample(const int16_t* samples, int count) {
    const int available = std::max((count - kTaps) / mDecimation, 0);
    const int added = std::min(available, kFrame);
    const int first = available < kFrame ? 0 : count - kTaps - kFrame * mDecimation;
    std::copy(mPrevious.begin() + added, mPrevious.end(), mFrame.begin());
    for (int i = 0; i < added; ++i) {
        const int16_t* from = samples + first + i * mDecimation;
        int sum = 0;
        for (int tap = 0; tap < kTaps; ++tap) sum += mLowPass[tap] * from[tap];
        mFrame[kFrame - added + i] = static_cast<int16_t>(sum >> kLowPassShift);
    }
}

// Each stage halves the values, which keeps them within 16 bits.
VocalInterpreter::Spectrum VocalInterpreter::CalculateFrameFFT() const {
    static const Twiddles sTwiddles = MakeTwiddles();
    std::array<ComplexSample, kFrame> data;
    for (int i = 0; i < kFrame; ++i) data[i] = {mFrame[i], 0};
    ReverseBits(data);
    for (int half = 1; half < kFrame; half *= 2)
        for (int group = 0; group < kFrame; group += 2 * half)
            for (int i = 0; i < half; ++i) {
                ComplexSample& a = data[group + i];
                ComplexSample& b = data[group + i + half];
                const ComplexSample w = sTwiddles[half - 1 + i];
                const int64_t re = w.re * b.re - int64_t(w.im) * b.im;
                const int64_t im = w.re * b.im + int64_t(w.im) * b.re;
                const int64_t aRe = int64_t(a.re) << kTwiddleShift, aIm = int64_t(a.im) << kTwiddleShift;
                b = {static_cast<int16_t>((aRe - re) >> (kTwiddleShift + 1)),
                     static_cast<int16_t>((aIm - im) >> (kTwiddleShift + 1))};
                a = {static_cast<int16_t>((aRe + re) >> (kTwiddleShift + 1)),
                     static_cast<int16_t>((aIm + im) >> (kTwiddleShift + 1))};
            }
    Spectrum spectrum;
    std::copy_n(data.begin(), spectrum.size(), spectrum.begin());
    return spectrum;
}

void VocalEvaluator::EvaluateFrame(VocalInterpreter& interpreter, const int16_t* samples, int count,
                                   SpeechAnalysis& out, float& energy) {
    interpreter.AnalyzeFrame(samples, count);
    const VocalInterpreter::Spectrum bins = interpreter.CalculateFrameFFT();

    // The strongest bin stands for its band.
    constexpr int kGroup = static_cast<int>(bins.size()) / SpeechAnalysis::kBands;
    std::array<int, SpeechAnalysis::kBands> bands{};
    for (size_t i = 0; i < bins.size(); ++i)
        bands[i / kGroup] = std::max(bands[i / kGroup], Magnitude(bins[i]));
    const int loudest = std::max(*std::max_element(bands.begin(), bands.end()), 1);
    for (int i = 0; i < SpeechAnalysis::kBands; ++i)
        out.mSpectrum[i] = static_cast<uint8_t>(255 * bands[i] / loudest);

    float power = 0, change = 0;
    for (size_t i = 0; i < bins.size(); ++i) {
        power += static_cast<float>(SquaredMagnitude(bins[i]));
        if (i == 0) continue;
        change += static_cast<float>(Magnitude({static_cast<int16_t>(bins[i].re - bins[i - 1].re),
                                                static_cast<int16_t>(bins[i].im - bins[i - 1].im)}));
    }
    energy = power / static_cast<float>(bins.size());
    const float error = energy > 0 ? change / static_cast<float>(bins.size() - 1) / energy : 0;
    out.mRoughness = ToByte(100 * error);
    out.mEnergy = energy > 0 ? ToByte(std::log(energy) / std::log(1.0847f)) : 0;
}

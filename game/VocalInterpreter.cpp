#include "game/VocalInterpreter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <span>

namespace {

constexpr double kPi = std::numbers::pi;
constexpr int kLowPassShift = 12;
constexpr int kTwiddleShift = 14;
constexpr int kFrame = VocalInterpreter::kFrame;

using Frame = std::array<int16_t, kFrame>;
using ComplexFrame = std::array<ComplexSample, kFrame>;
using Bins = std::span<const ComplexSample>;

// ---- Arithmetic

int16_t Short(int64_t value) { return static_cast<int16_t>(value); }
uint8_t ToByte(float value) { return value > 0 ? static_cast<uint8_t>(std::min(value, 255.0f)) : 0; }
int LogBase2(unsigned n) { return n > 1 ? std::bit_width(n - 1) : 0; } // rounded up

int64_t ComplexSqrMagnitude(ComplexSample c) { return int64_t(c.re) * c.re + int64_t(c.im) * c.im; }
int ComplexMagnitude(ComplexSample c) {
    return static_cast<int>(std::sqrt(static_cast<double>(ComplexSqrMagnitude(c))));
}
ComplexSample ComplexDiff(ComplexSample a, ComplexSample b) {
    return {Short(a.re - b.re), Short(a.im - b.im)};
}

ComplexFrame ComplexFromReal(const Frame& samples) {
    ComplexFrame complex;
    for (int i = 0; i < kFrame; ++i) complex[i] = {samples[i], 0};
    return complex;
}

// ---- Shaping a frame

// The middle of an ideal low-pass's response, with 1 standing at `shift` bits.
void MakeLowpassFIRFilter(double cutoff, double rate, std::span<int> taps, int shift) {
    for (size_t i = 0; i < taps.size(); ++i) {
        const double t = static_cast<double>(i) - static_cast<double>(taps.size() - 1) / 2;
        taps[i] = static_cast<int>(std::sin(2 * kPi * cutoff * t / rate) / (kPi * t) * (1 << shift));
    }
}

// Raises the high frequencies, which tell consonants apart.
void PreemphasizeBuffer(Frame& frame) {
    for (int i = 1; i < kFrame - 1; ++i)
        frame[i] = Short(frame[i + 1] - static_cast<int>(0.95f * static_cast<float>(frame[i])));
    frame[kFrame - 1] = 0;
}

void WindowBuffer(Frame& frame) {
    constexpr int kTaper = 12;
    for (int i = 0; i < kTaper; ++i) {
        frame[i] = Short(i * frame[i] / kTaper);
        frame[kFrame - 1 - i] = Short(i * frame[kFrame - 1 - i] / kTaper);
    }
}

// ---- The transform

// For the spans 2, 4 and so on up to the frame, one after the other: the half circle that each one needs.
ComplexFrame MakeTwiddles() {
    ComplexFrame twiddles{};
    size_t next = 0;
    for (int span = 2; span <= kFrame; span *= 2)
        for (int i = 0; i < span / 2; ++i) {
            // The angle keeps the precision of a float, which decides how the quarter turns are cut off.
            const double angle = i * static_cast<double>(static_cast<float>(2 * kPi)) / span;
            twiddles[next++] = {static_cast<int16_t>(std::cos(angle) * (1 << kTwiddleShift)),
                                static_cast<int16_t>(-std::sin(angle) * (1 << kTwiddleShift))};
        }
    return twiddles;
}

void Radix2BitReverse(ComplexFrame& data) {
    for (size_t i = 1, j = 0; i < kFrame; ++i) {
        size_t bit = kFrame / 2;
        for (; j & bit; bit /= 2) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(data[i], data[j]);
    }
}

// (a + w b) / 2 and (a - w b) / 2: the halving keeps the values within 16 bits.
void Butterfly(ComplexSample& a, ComplexSample& b, ComplexSample w) {
    constexpr int kOne = 1 << kTwiddleShift, kHalved = kTwiddleShift + 1;
    const int64_t re = int64_t(w.re) * b.re - int64_t(w.im) * b.im;
    const int64_t im = int64_t(w.re) * b.im + int64_t(w.im) * b.re;
    b = {Short((a.re * kOne - re) >> kHalved), Short((a.im * kOne - im) >> kHalved)};
    a = {Short((a.re * kOne + re) >> kHalved), Short((a.im * kOne + im) >> kHalved)};
}

void Radix2FFT(ComplexFrame& data, const ComplexFrame& twiddles) {
    Radix2BitReverse(data);
    for (int stage = 0; stage < LogBase2(kFrame); ++stage) {
        const int half = 1 << stage;
        for (int group = 0; group < kFrame; group += 2 * half)
            for (int i = 0; i < half; ++i)
                Butterfly(data[group + i], data[group + i + half], twiddles[half - 1 + i]);
    }
}

// ---- Describing a spectrum

using Bands = std::array<int, SpeechAnalysis::kBands>;

// The strongest bin stands for its band.
Bands MaximaDownSample(Bins bins) {
    Bands bands{};
    const size_t group = bins.size() / bands.size();
    for (size_t i = 0; i < bins.size(); ++i)
        bands[i / group] = std::max(bands[i / group], ComplexMagnitude(bins[i]));
    return bands;
}

void ConvertFFTToPeakMagnitude(Bins bins, std::span<uint8_t> spectrum) {
    const Bands bands = MaximaDownSample(bins);
    const int loudest = std::max(*std::max_element(bands.begin(), bands.end()), 1);
    for (size_t i = 0; i < bands.size(); ++i) spectrum[i] = static_cast<uint8_t>(255 * bands[i] / loudest);
}

// The energy is the bins' mean square; the error, the mean step from bin to bin over that.
void CalculateSequentialError(Bins bins, float& error, float& energy) {
    float power = 0, change = 0;
    for (ComplexSample bin : bins) power += static_cast<float>(ComplexSqrMagnitude(bin));
    for (size_t i = 1; i < bins.size(); ++i)
        change += static_cast<float>(ComplexMagnitude(ComplexDiff(bins[i], bins[i - 1])));
    energy = power / static_cast<float>(bins.size());
    error = energy > 0 ? change / static_cast<float>(bins.size() - 1) / energy : 0;
}

} // namespace

VocalInterpreter::VocalInterpreter(int inputRate, int outputRate)
    : mDecimation(std::max(inputRate / outputRate, 1)) {
    MakeLowpassFIRFilter(outputRate / 2, inputRate, mLowPass, kLowPassShift);
}

void VocalInterpreter::AnalyzeFrame(const int16_t* samples, int count) {
    DownSampleInto(samples, count);
    mPrevious = mFrame;
    PreemphasizeBuffer(mFrame);
    WindowBuffer(mFrame);
}

void VocalInterpreter::DownSampleInto(const int16_t* samples, int count) {
    const int available = std::max((count - kTaps) / mDecimation, 0);
    const int added = std::min(available, kFrame);
    const int first = available < kFrame ? 0 : count - kTaps - kFrame * mDecimation;
    std::copy(mPrevious.begin() + added, mPrevious.end(), mFrame.begin());
    for (int i = 0; i < added; ++i) {
        const int16_t* from = samples + first + i * mDecimation;
        int sum = 0;
        for (int tap = 0; tap < kTaps; ++tap) sum += mLowPass[tap] * from[tap];
        mFrame[kFrame - added + i] = Short(sum >> kLowPassShift);
    }
}

VocalInterpreter::Spectrum VocalInterpreter::CalculateFrameFFT() const {
    static const ComplexFrame sTwiddles = MakeTwiddles();
    ComplexFrame data = ComplexFromReal(mFrame);
    Radix2FFT(data, sTwiddles);
    Spectrum spectrum;
    std::copy_n(data.begin(), spectrum.size(), spectrum.begin());
    return spectrum;
}

void VocalEvaluator::EvaluateFrame(VocalInterpreter& interpreter, const int16_t* samples, int count,
                                   SpeechAnalysis& out, float& energy) {
    constexpr float kEnergyStep = 1.0847f;
    interpreter.AnalyzeFrame(samples, count);
    const VocalInterpreter::Spectrum bins = interpreter.CalculateFrameFFT();
    ConvertFFTToPeakMagnitude(bins, out.mSpectrum);
    float error;
    CalculateSequentialError(bins, error, energy);
    out.mRoughness = ToByte(100 * error);
    out.mEnergy = energy > 0 ? ToByte(std::log(energy) / std::log(kEnergyStep)) : 0;
}

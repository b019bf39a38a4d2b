#pragma once
// The signal processing that all instruments share: filters, noise, reverberation, compression, distortion.
// Everything is a plain buffer of samples at kRate, and the same input always gives the same output.

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

namespace song {

constexpr double kRate = 48000; // the game's mixer plays it without resampling
constexpr double kPi = 3.14159265358979323846;

using Buffer = std::vector<float>;

struct Stereo {
    Buffer left, right;

    explicit Stereo(size_t frames = 0) : left(frames), right(frames) {}
    void Add(const Stereo& other, double gain = 1);
    // Adds a mono sound; pan runs from -1 (left) to 1 (right) at constant power.
    void Add(const Buffer& sound, size_t at, double gain, double pan);
};

inline size_t Frames(double seconds) { return seconds > 0 ? size_t(seconds * kRate + 0.5) : 0; }
double DbToGain(double db);
double GainToDb(double gain);
double PitchToHertz(double pitch);

void AddInto(Buffer& to, const Buffer& sound, size_t at, double gain = 1);
void Scale(Buffer& buffer, double gain);
float Peak(const Buffer& buffer);

// Repeatable noise: what an instrument plays depends on its seed, never on the clock or the order of threads.
class Random {
public:
    explicit Random(std::string_view seed, uint64_t salt = 0);
    double Unit();                             // 0 to 1
    double Signed() { return 2 * Unit() - 1; } // -1 to 1
    double Between(double low, double high) { return low + (high - low) * Unit(); }

private:
    uint64_t mState;
};

class Biquad {
public:
    static Biquad LowPass(double hertz, double q = 0.7071);
    static Biquad HighPass(double hertz, double q = 0.7071);
    static Biquad BandPass(double hertz, double q);
    static Biquad Peak(double hertz, double q, double db);
    static Biquad HighShelf(double hertz, double db);

    float operator()(float x) {
        const double y = mB0 * x + mZ1;
        mZ1 = mB1 * x - mA1 * y + mZ2;
        mZ2 = mB2 * x - mA2 * y;
        return float(y);
    }

private:
    Biquad(double b0, double b1, double b2, double a0, double a1, double a2);
    double mB0, mB1, mB2, mA1, mA2, mZ1 = 0, mZ2 = 0;
};

void Filter(Buffer& buffer, std::initializer_list<Biquad> chain);
void Filter(Stereo& sound, std::initializer_list<Biquad> chain);

// A sum of decaying sine waves: struck metal, wood and skin.
struct Mode {
    double hertz, amplitude, decay; // seconds to fall by 60 dB
    double phase = 0;
};
void AddModes(Buffer& to, const std::vector<Mode>& modes);

// Bends like the hyperbolic tangent, at a fraction of its cost.
inline float SoftClip(float x) {
    if (x > 3) return 1;
    if (x < -3) return -1;
    return x * (27 + x * x) / (27 + 9 * x * x);
}

// Runs a distortion at four times the rate, so that its new overtones do not fold back.
template <class Shape> void Distort(Buffer& buffer, Shape shape);

struct Compressor {
    double thresholdDb = -18, ratio = 3, attack = 0.005, release = 0.12, makeupDb = 0;
    void Run(Buffer& buffer) const;
    void Run(Stereo& sound) const;
};

struct Reverb {
    double seconds = 1.8; // to fall by 60 dB
    double size = 1;      // 0.3 a small room, 1 a hall
    double brightness = 5000;
    double delay = 0.015;
    Stereo Run(const Buffer& input) const;
    Stereo Run(const Stereo& input) const;
};

void AddEcho(Buffer& buffer, double seconds, double feedback, double level, double brightness = 3500);
// A slowly swaying copy beside the sound.
Stereo Chorus(const Buffer& input, double depthMs = 3, double hertz = 0.6, double mix = 0.5);

// The share of the gain that keeps the sum of all channels below the ceiling and evens its level.
Buffer MasterGain(const Buffer& left, const Buffer& right, double ceiling);

// ---- the distortion, here because each shape is compiled into its loop

// Up to four times the rate and down again through one low pass. Each block keeps the end of the one before,
// and its samples are summed side by side, which takes a fraction of the time.
class Oversampler {
public:
    static constexpr size_t kFactor = 4, kTaps = 64, kLatency = (kTaps - 1) / kFactor, kBlock = 512;
    using Samples = std::array<float, kBlock>;

    template <class Shape> void Run(Samples& samples, Shape shape) {
        mInput.Push(samples);
        for (size_t phase = 0; phase < kFactor; ++phase) {
            Samples fast{};
            for (size_t k = 0; k < kHistory; ++k) Add(fast, mInput.Back(k), kRise[phase * kHistory + k]);
            for (float& x : fast) x = shape(x * kFactor);
            mFast[phase].Push(fast);
        }
        samples.fill(0);
        for (size_t k = 0; k < kTaps; ++k)
            Add(samples, mFast[kFactor - 1 - k % kFactor].Back(k / kFactor), kFall[k]);
    }

private:
    static constexpr size_t kHistory = kTaps / kFactor;
    static const std::array<float, kTaps> kFall, kRise; // the low pass; for rising, sorted by phase

    struct Stream {
        std::array<float, kHistory + kBlock> samples{};

        void Push(const Samples& block) {
            std::copy(samples.end() - kHistory, samples.end(), samples.begin());
            std::copy(block.begin(), block.end(), samples.begin() + kHistory);
        }
        const float* Back(size_t k) const { return &samples[kHistory - k]; } // the block, so much earlier
    };

    static void Add(Samples& to, const float* from, float gain) {
        for (size_t i = 0; i < kBlock; ++i) to[i] += from[i] * gain;
    }

    Stream mInput;
    std::array<Stream, kFactor> mFast;
};

template <class Shape> void Distort(Buffer& buffer, Shape shape) {
    constexpr size_t kLatency = Oversampler::kLatency;
    Oversampler oversampler;
    Oversampler::Samples block;
    for (size_t at = 0; at < buffer.size() + kLatency; at += block.size()) {
        for (size_t i = 0; i < block.size(); ++i) block[i] = at + i < buffer.size() ? buffer[at + i] : 0;
        oversampler.Run(block, shape);
        for (size_t i = at < kLatency ? kLatency - at : 0; i < block.size(); ++i)
            if (at + i - kLatency < buffer.size()) buffer[at + i - kLatency] = block[i];
    }
}

} // namespace song

#include "tools/song/Signal.h"

#include <algorithm>
#include <cmath>

namespace song {

double DbToGain(double db) { return std::pow(10, db / 20); }
double GainToDb(double gain) { return 20 * std::log10(std::max(gain, 1e-9)); }
double PitchToHertz(double pitch) { return 440 * std::exp2((pitch - 69) / 12); }

void AddInto(Buffer& to, const Buffer& sound, size_t at, double gain) {
    if (at >= to.size()) return;
    const size_t count = std::min(sound.size(), to.size() - at);
    for (size_t i = 0; i < count; ++i) to[at + i] += float(gain) * sound[i];
}

void Scale(Buffer& buffer, double gain) {
    for (float& x : buffer) x *= float(gain);
}

float Peak(const Buffer& buffer) {
    float peak = 0;
    for (float x : buffer) peak = std::max(peak, std::fabs(x));
    return peak;
}

void Stereo::Add(const Stereo& other, double gain) {
    AddInto(left, other.left, 0, gain);
    AddInto(right, other.right, 0, gain);
}

void Stereo::Add(const Buffer& sound, size_t at, double gain, double pan) {
    const double angle = (pan + 1) * kPi / 4;
    AddInto(left, sound, at, gain * std::cos(angle));
    AddInto(right, sound, at, gain * std::sin(angle));
}

// ---- noise

Random::Random(std::string_view seed, uint64_t salt) : mState(14695981039346656037ull) {
    for (char c : seed) mState = (mState ^ uint8_t(c)) * 1099511628211ull;
    mState += salt * 0x9E3779B97F4A7C15ull;
    Unit();
}

double Random::Unit() {
    uint64_t z = mState += 0x9E3779B97F4A7C15ull;
    z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9ull;
    z = (z ^ z >> 27) * 0x94D049BB133111EBull;
    return double((z ^ z >> 31) >> 11) * 0x1p-53;
}

// ---- filters, after Robert Bristow-Johnson's equaliser formulas

Biquad::Biquad(double b0, double b1, double b2, double a0, double a1, double a2)
    : mB0(b0 / a0), mB1(b1 / a0), mB2(b2 / a0), mA1(a1 / a0), mA2(a2 / a0) {}

namespace {

struct Angle {
    double cosine, alpha;
    Angle(double hertz, double q) {
        const double w = 2 * kPi * std::min(hertz, kRate * 0.49) / kRate;
        cosine = std::cos(w);
        alpha = std::sin(w) / (2 * q);
    }
};

} // namespace

Biquad Biquad::LowPass(double hertz, double q) {
    const Angle w(hertz, q);
    const double b = 1 - w.cosine;
    return {b / 2, b, b / 2, 1 + w.alpha, -2 * w.cosine, 1 - w.alpha};
}

Biquad Biquad::HighPass(double hertz, double q) {
    const Angle w(hertz, q);
    const double b = 1 + w.cosine;
    return {b / 2, -b, b / 2, 1 + w.alpha, -2 * w.cosine, 1 - w.alpha};
}

Biquad Biquad::BandPass(double hertz, double q) {
    const Angle w(hertz, q);
    return {w.alpha, 0, -w.alpha, 1 + w.alpha, -2 * w.cosine, 1 - w.alpha};
}

Biquad Biquad::Peak(double hertz, double q, double db) {
    const Angle w(hertz, q);
    const double a = std::pow(10, db / 40);
    return {1 + w.alpha * a, -2 * w.cosine, 1 - w.alpha * a, 1 + w.alpha / a, -2 * w.cosine, 1 - w.alpha / a};
}

Biquad Biquad::HighShelf(double hertz, double db) {
    const Angle w(hertz, 0.7071);
    const double a = std::pow(10, db / 40), s = 2 * std::sqrt(a) * w.alpha, c = w.cosine;
    return {a * (a + 1 + (a - 1) * c + s), -2 * a * (a - 1 + (a + 1) * c), a * (a + 1 + (a - 1) * c - s),
            a + 1 - (a - 1) * c + s,       2 * (a - 1 - (a + 1) * c),      a + 1 - (a - 1) * c - s};
}

void Filter(Buffer& buffer, std::initializer_list<Biquad> chain) {
    std::vector<Biquad> filters(chain);
    for (float& x : buffer) // through all of them before the next: they work side by side in the processor
        for (Biquad& filter : filters) x = filter(x);
}

void Filter(Stereo& sound, std::initializer_list<Biquad> chain) {
    Filter(sound.left, chain);
    Filter(sound.right, chain);
}

void AddModes(Buffer& to, const std::vector<Mode>& modes) {
    for (const Mode& mode : modes) {
        if (mode.hertz >= kRate * 0.47 || mode.hertz <= 0) continue;
        const double w = 2 * kPi * mode.hertz / kRate;
        const double radius = std::pow(10, -3 / (mode.decay * kRate));
        // y(n) = 2 r cos(w) y(n-1) - r^2 y(n-2) started on the sine itself
        const double a = 2 * radius * std::cos(w), b = radius * radius;
        double before = mode.amplitude * std::sin(mode.phase - w) / radius;
        double now = mode.amplitude * std::sin(mode.phase);
        const size_t audible = std::min(to.size(), Frames(mode.decay * 1.3));
        for (size_t i = 0; i < audible; ++i) {
            to[i] += float(now);
            const double next = a * now - b * before;
            before = now;
            now = next;
        }
    }
}

// ---- the low pass of the distortion

namespace {

using Taps = std::array<float, Oversampler::kTaps>;

Taps MakeLowPass() {
    constexpr int kCount = Oversampler::kTaps;
    std::array<double, kCount> taps{};
    double sum = 0;
    for (int i = 0; i < kCount; ++i) {
        const double x = (i - (kCount - 1) / 2.0) / Oversampler::kFactor;
        const double turn = 2 * kPi * (i + 0.5) / kCount;
        taps[size_t(i)] =
            std::sin(kPi * x * 0.9) / (kPi * x) * (0.42 - 0.5 * std::cos(turn) + 0.08 * std::cos(2 * turn));
        sum += taps[size_t(i)];
    }
    Taps scaled;
    for (size_t i = 0; i < kCount; ++i) scaled[i] = float(taps[i] / sum);
    return scaled;
}

Taps ByPhase(const Taps& taps) {
    Taps sorted;
    for (size_t i = 0; i < taps.size(); ++i)
        sorted[i % Oversampler::kFactor * (taps.size() / Oversampler::kFactor) + i / Oversampler::kFactor] =
            taps[i];
    return sorted;
}

} // namespace

const Taps Oversampler::kFall = MakeLowPass();
const Taps Oversampler::kRise = ByPhase(MakeLowPass());

// ---- dynamics

namespace {

template <class Level, class Apply>
void Compress(const Compressor& c, size_t frames, Level level, Apply apply) {
    const double attack = std::exp(-1 / (c.attack * kRate)), release = std::exp(-1 / (c.release * kRate));
    const double threshold = DbToGain(c.thresholdDb), makeup = DbToGain(c.makeupDb);
    double envelope = 0, target = makeup, gain = makeup;
    for (size_t i = 0; i < frames; ++i) {
        const double x = level(i);
        envelope = x + (envelope - x) * (x > envelope ? attack : release);
        if (i % 8 == 0) {
            const double over = envelope > threshold ? GainToDb(envelope) - c.thresholdDb : 0;
            target = over > 0 ? DbToGain(c.makeupDb - over * (1 - 1 / c.ratio)) : makeup;
        }
        gain += (target - gain) * 0.25;
        apply(i, float(gain));
    }
}

} // namespace

void Compressor::Run(Buffer& buffer) const {
    Compress(
        *this, buffer.size(), [&](size_t i) { return std::fabs(buffer[i]); },
        [&](size_t i, float gain) { buffer[i] *= gain; });
}

void Compressor::Run(Stereo& sound) const {
    Compress(
        *this, sound.left.size(),
        [&](size_t i) { return std::max(std::fabs(sound.left[i]), std::fabs(sound.right[i])); },
        [&](size_t i, float gain) {
            sound.left[i] *= gain;
            sound.right[i] *= gain;
        });
}

Buffer MasterGain(const Buffer& left, const Buffer& right, double ceiling) {
    const size_t frames = left.size(), ahead = Frames(0.004);
    // The least gain needed within the look-ahead, then smoothed over as long, so no peak gets through.
    Buffer needed(frames, 1);
    for (size_t i = 0; i < frames; ++i) {
        const float peak = std::max(std::fabs(left[i]), std::fabs(right[i]));
        if (peak <= ceiling) continue;
        const float gain = float(ceiling / peak);
        for (size_t k = i > 2 * ahead ? i - 2 * ahead : 0; k <= i; ++k) needed[k] = std::min(needed[k], gain);
    }
    const double release = std::exp(-1 / (0.08 * kRate));
    for (size_t i = 1; i < frames; ++i)
        needed[i] = float(std::min<double>(needed[i], 1 - (1 - needed[i - 1]) * release));
    Buffer gain(frames, 1);
    double sum = double(ahead);
    for (size_t i = 0; i < frames; ++i) {
        sum += needed[i] - (i >= ahead ? needed[i - ahead] : 1);
        gain[i] = float(sum / double(ahead));
    }
    return gain;
}

// ---- space

namespace {

class Line {
public:
    explicit Line(size_t length) : mData(length) {}
    float Read() const { return mData[mAt]; }
    float ReadBefore(double back) const { // 0 = the oldest sample
        const size_t whole = size_t(back);
        const float f = float(back - double(whole));
        const size_t a = (mAt + whole) % mData.size(), b = (a + 1) % mData.size();
        return mData[a] + f * (mData[b] - mData[a]);
    }
    void Write(float x) {
        mData[mAt] = x;
        if (++mAt == mData.size()) mAt = 0;
    }

private:
    Buffer mData;
    size_t mAt = 0;
};

} // namespace

Stereo Reverb::Run(const Buffer& input) const {
    constexpr size_t kLines = 8;
    constexpr std::array<double, kLines> kMilliseconds = {31.3, 37.1, 41.1, 43.7, 53.9, 61.3, 71.9, 83.3};
    constexpr std::array<double, 4> kDiffusers = {4.77, 3.59, 12.73, 9.31};

    std::vector<Line> lines, diffusers;
    std::array<float, kLines> gains{}, damped{};
    std::array<double, kLines> sway{};
    for (size_t k = 0; k < kLines; ++k) {
        const double length = kMilliseconds[k] * (0.25 + 0.75 * size) / 1000;
        lines.emplace_back(Frames(length) + 1);
        gains[k] = float(std::pow(10, -3 * length / seconds));
    }
    for (double ms : kDiffusers) diffusers.emplace_back(Frames(ms * (0.4 + 0.6 * size) / 1000) + 1);
    Line before(Frames(delay) + 1);
    const float damping = float(std::exp(-2 * kPi * brightness / kRate));

    Stereo out(input.size());
    for (size_t i = 0; i < input.size(); ++i) {
        float x = before.Read();
        before.Write(input[i]);
        for (Line& diffuser : diffusers) {
            const float old = diffuser.Read(), in = x + 0.62f * old;
            diffuser.Write(in);
            x = old - 0.62f * in;
        }
        // Some lines sway in length, so that the hall does not ring at fixed pitches.
        for (size_t k = 0; k < kLines && i % 64 == 0; k += 2)
            sway[k] = 6 + 5 * std::sin(double(i) * (0.00007 + 0.00002 * double(k)) + double(k));
        std::array<float, kLines> tap;
        float sum = 0;
        for (size_t k = 0; k < kLines; ++k) {
            const float read = lines[k].ReadBefore(sway[k]);
            damped[k] = read + damping * (damped[k] - read);
            tap[k] = damped[k] * gains[k];
            sum += tap[k];
        }
        for (size_t k = 0; k < kLines; ++k) lines[k].Write(x + tap[k] - sum * (2.0f / kLines));
        out.left[i] = 0.35f * (tap[0] - tap[2] + tap[4] - tap[6] + 0.5f * (tap[1] + tap[5]));
        out.right[i] = 0.35f * (tap[1] - tap[3] + tap[5] - tap[7] + 0.5f * (tap[2] + tap[6]));
    }
    return out;
}

Stereo Reverb::Run(const Stereo& input) const {
    Buffer mono(input.left.size());
    for (size_t i = 0; i < mono.size(); ++i) mono[i] = 0.5f * (input.left[i] + input.right[i]);
    return Run(mono);
}

void AddEcho(Buffer& buffer, double seconds, double feedback, double level, double brightness) {
    Line line(Frames(seconds) + 1);
    Biquad soft = Biquad::LowPass(brightness), thin = Biquad::HighPass(180);
    for (float& x : buffer) {
        const float echo = thin(soft(line.Read()));
        line.Write(x + float(feedback) * echo);
        x += float(level) * echo;
    }
}

Stereo Chorus(const Buffer& input, double depthMs, double hertz, double mix) {
    const double depth = depthMs * kRate / 1000;
    const size_t length = Frames(0.012) + size_t(2 * depth) + 4;
    Line line(length);
    Stereo out(input.size());
    size_t silent = length; // samples, up to now
    for (size_t i = 0; i < input.size(); ++i) {
        silent = input[i] == 0 ? silent + 1 : 0;
        if (silent > length) continue; // and so is the line; most voices rest for most of a song
        const double angle = 2 * kPi * hertz * double(i) / kRate;
        line.Write(input[i]);
        const float a = line.ReadBefore(depth * (1 + std::sin(angle)));
        const float b = line.ReadBefore(depth * (1 + std::sin(angle + 2)));
        out.left[i] = input[i] + float(mix) * a;
        out.right[i] = input[i] + float(mix) * b;
    }
    return out;
}

} // namespace song

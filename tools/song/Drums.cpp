#include "tools/song/Drums.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace song {

namespace {

void Decay(Buffer& buffer, double seconds, double attack = 0) {
    for (size_t i = 0; i < buffer.size(); ++i) {
        const double t = double(i) / kRate;
        const double rise = attack > 0 ? 1 - std::exp(-t / attack) : 1;
        buffer[i] *= float(rise * std::exp(-t / seconds));
    }
}

Buffer Noise(double seconds, Random& random) {
    Buffer noise(Frames(seconds));
    for (float& x : noise) x = float(random.Signed());
    return noise;
}

// A short band of noise: the stick or beater touching the skin.
Buffer Click(double hertz, double q, double seconds, Random& random) {
    Buffer click = Noise(seconds * 7, random);
    Filter(click, {Biquad::BandPass(hertz, q)});
    Decay(click, seconds);
    return click;
}

// A skin whose pitch falls as the blow spreads.
Buffer Skin(double hertz, double drop, double dropSeconds, double seconds) {
    Buffer skin(Frames(seconds * 9));
    double phase = 0;
    for (size_t i = 0; i < skin.size(); ++i) {
        const double t = double(i) / kRate;
        phase += 2 * kPi * hertz * (1 + drop * std::exp(-t / dropSeconds)) / kRate;
        skin[i] = float(std::sin(phase) * std::exp(-t / seconds) * std::min(1.0, t / 0.0008));
    }
    return skin;
}

void Saturate(Buffer& buffer, double drive) {
    for (float& x : buffer) x = float(std::tanh(drive * x) / std::tanh(drive));
}

Buffer Kick(double v, Random& random) {
    Buffer out(Frames(0.55));
    AddInto(out, Skin(49 + random.Signed() * 0.4, 1.9 * v, 0.021, 0.07 + 0.02 * v), 0, 1.0);
    AddInto(out, Skin(98, 2.6, 0.008, 0.028), 0, 0.45);
    AddInto(out, Click(3600, 0.9, 0.0035, random), 0, 2.6 * v * v);
    AddInto(out, Click(1500, 0.8, 0.005, random), 0, 1.1 * v);
    Saturate(out, 1.0 + v);
    Filter(out, {Biquad::HighPass(32), Biquad::Peak(62, 1.1, 2.5), Biquad::Peak(330, 0.9, -6),
                 Biquad::Peak(3800, 0.8, 4)});
    Scale(out, v);
    return out;
}

Buffer Snare(double v, Random& random) {
    Buffer out(Frames(0.6));
    const double tune = 1 + 0.006 * random.Signed();
    AddInto(out, Skin(192 * tune, 0.28 * v, 0.012, 0.052), 0, 0.75);
    AddInto(out, Skin(338 * tune, 0.12 * v, 0.009, 0.034), 0, 0.4);
    AddModes(out,
             {{512 * tune, 0.10 * v, 0.22}, {784 * tune, 0.07 * v, 0.17}, {1090 * tune, 0.05 * v, 0.12}});

    // The wires answer a moment after the blow, and longer when it is hard.
    Buffer wires = Noise(0.55, random);
    Filter(wires, {Biquad::HighPass(1300), Biquad::Peak(2600, 0.8, 3), Biquad::Peak(5200, 0.7, 4),
                   Biquad::LowPass(11500)});
    for (size_t i = 0; i < wires.size(); ++i) {
        const double t = double(i) / kRate;
        const double envelope =
            0.8 * std::exp(-t / 0.032) + (0.10 + 0.16 * v) * std::exp(-t / (0.06 + 0.05 * v));
        wires[i] *= float(envelope * std::min(1.0, t / 0.0012));
    }
    AddInto(out, wires, 0, 0.42 + 0.3 * v);
    AddInto(out, Click(2300, 0.6, 0.0025, random), 0, 1.3 * v);
    Saturate(out, 0.8 + 0.9 * v);
    Filter(out, {Biquad::HighPass(110), Biquad::Peak(210, 1.2, 2.5), Biquad::Peak(620, 1.0, -4)});
    Scale(out, 0.9 * v);
    return out;
}

Buffer Rim(double v, Random& random) {
    Buffer out(Frames(0.2));
    AddModes(out, {{430, 0.3, 0.07}, {1720, 0.6, 0.055}, {2480, 0.35, 0.04}, {3900, 0.15, 0.03}});
    AddInto(out, Click(2600, 0.8, 0.002, random), 0, 0.8);
    Scale(out, 0.55 * v);
    return out;
}

struct Metal {
    double low, high; // hertz
    int modes;
    double lowDecay, highDecay; // seconds
    double peak;                // where it is loudest, hertz
    double bloom;               // seconds until the high end has built up
    double noise;
};

// A cymbal rings at hundreds of unrelated pitches; the blow starts low and spreads upward.
Buffer Cymbal(const Metal& metal, double v, Random& random) {
    Buffer out(Frames(std::max(metal.lowDecay, metal.highDecay) * 1.1 + 0.05));
    Buffer late(out.size());
    std::vector<Mode> early, spread;
    for (int i = 0; i < metal.modes; ++i) {
        const double place = (i + random.Unit()) / metal.modes;
        const double hertz = metal.low * std::pow(metal.high / metal.low, std::pow(place, 0.72));
        const double away = std::log2(hertz / metal.peak);
        const double bright =
            std::exp2(-away * away * (away > 0 ? 0.55 : 0.22)) * (away > 0 ? 0.45 + 0.55 * v : 1);
        const double decay = metal.lowDecay * std::pow(metal.highDecay / metal.lowDecay, place);
        const Mode mode{hertz, bright * random.Between(0.3, 1), decay * random.Between(0.7, 1.2),
                        random.Between(0, 2 * kPi)};
        (hertz > 1500 ? spread : early).push_back(mode);
    }
    AddModes(out, early);
    AddModes(late, spread);
    for (size_t i = 0; i < late.size() && metal.bloom > 0; ++i)
        late[i] *= float(1 - 0.75 * std::exp(-double(i) / kRate / metal.bloom));
    AddInto(out, late, 0, 1);
    Scale(out, 1 / std::sqrt(double(metal.modes)));
    Buffer hiss = Noise(metal.highDecay * 2, random);
    Filter(hiss, {Biquad::HighPass(5000), Biquad::LowPass(14000)});
    Decay(hiss, metal.highDecay * 0.3);
    AddInto(out, hiss, 0, metal.noise * v);
    AddInto(out, Click(4200, 0.5, 0.0018, random), 0, 0.5 * v);
    return out;
}

Buffer Hat(double v, bool open, Random& random) {
    const double length = open ? 0.9 : 0.07 + 0.07 * v;
    Buffer out = Cymbal({380, 15500, 200, length, length * 0.8, 7600, 0, 0.5}, v, random);
    Filter(out, {Biquad::HighPass(480), Biquad::HighPass(700), Biquad::HighShelf(9000, 2)});
    Scale(out, (open ? 0.34 : 0.42) * v);
    return out;
}

Buffer Crash(double v, double size, Random& random) {
    Buffer out = Cymbal({190 * size, 16000, 420, 3.2, 1.3, 4200 * size, 0.018, 0.35}, v, random);
    Filter(out, {Biquad::HighPass(260), Biquad::Peak(900, 0.7, -2.5)});
    Scale(out, 0.52 * v);
    return out;
}

Buffer Ride(double v, bool bell, Random& random) {
    Buffer out = Cymbal({260, 13000, 260, 2.4, 0.8, 5200, 0.01, 0.12}, v, random);
    Scale(out, bell ? 0.25 : 0.32);
    if (bell)
        AddModes(
            out,
            {{613, 0.20, 1.1}, {1398, 0.24, 0.9}, {2241, 0.18, 0.8}, {3307, 0.14, 0.6}, {4770, 0.1, 0.5}});
    else
        AddModes(out, {{2950, 0.10, 0.12}, {3810, 0.12, 0.1}, {5230, 0.09, 0.08}});
    Filter(out, {Biquad::HighPass(330)});
    Scale(out, 0.62 * v);
    return out;
}

Buffer Tom(double v, double hertz, Random& random) {
    Buffer out(Frames(1.0));
    AddInto(out, Skin(hertz, 0.32 * v, 0.035, 0.14 + 9 / hertz), 0, 0.9);
    AddInto(out, Skin(hertz * 1.59, 0.2 * v, 0.02, 0.07), 0, 0.35);
    AddInto(out, Skin(hertz * 2.14, 0.1, 0.02, 0.045), 0, 0.2);
    AddInto(out, Click(2900, 0.7, 0.004, random), 0, 0.9 * v);
    Saturate(out, 0.7 + 0.7 * v);
    Filter(out, {Biquad::HighPass(55), Biquad::Peak(420, 0.9, -4), Biquad::Peak(3500, 0.9, 3)});
    Scale(out, 0.85 * v);
    return out;
}

Buffer Sticks(double v, Random& random) {
    Buffer out(Frames(0.12));
    AddModes(out, {{1930, 0.5, 0.045}, {2870, 0.35, 0.035}, {4650, 0.2, 0.025}});
    AddInto(out, Click(3200, 0.7, 0.0015, random), 0, 0.6);
    Scale(out, 0.45 * v);
    return out;
}

Buffer Clap(double v, Random& random) {
    Buffer out(Frames(0.35));
    for (const double at : {0.0, 0.011, 0.021, 0.030}) {
        Buffer hand = Noise(0.3, random);
        Filter(hand, {Biquad::BandPass(1250, 1.1), Biquad::HighPass(600)});
        Decay(hand, at < 0.03 ? 0.004 : 0.055);
        AddInto(out, hand, Frames(at), 1.2);
    }
    Scale(out, v);
    return out;
}

struct Piece {
    Buffer (*strike)(double v, Random& random);
    double level, pan; // in the pair of microphones above the kit, as the audience sees it
};

constexpr std::array<Piece, size_t(Drum::Count)> kPieces = {{
    {Kick, 0.04, 0},
    {Snare, 0.32, 0.05},
    {Rim, 0.5, 0.1},
    {[](double v, Random& random) { return Hat(v, false, random); }, 1.0, 0.45},
    {[](double v, Random& random) { return Hat(v, true, random); }, 0.95, 0.45},
    {[](double v, Random& random) { return Ride(v, false, random); }, 1.0, -0.5},
    {[](double v, Random& random) { return Ride(v, true, random); }, 1.0, -0.45},
    {[](double v, Random& random) { return Crash(v, 1, random); }, 1.3, 0.55},
    {[](double v, Random& random) { return Crash(v, 1.22, random); }, 1.3, -0.6},
    {[](double v, Random& random) { return Tom(v, 158, random); }, 0.9, 0.35},
    {[](double v, Random& random) { return Tom(v, 117, random); }, 0.9, -0.1},
    {[](double v, Random& random) { return Tom(v, 79, random); }, 0.95, -0.5},
    {Sticks, 5.5, 0},
    {Clap, 0.9, 0},
}};

bool StopsTheOpenHat(Drum drum) { return drum == Drum::Hat || drum == Drum::OpenHat; }

// The kit of one song: each drum at four strengths in three takes, made when first played.
class Kit {
public:
    const Buffer& Hit(Drum drum, double velocity, int take) {
        const int layer = std::min(int(velocity * 4), 3);
        Buffer& sample = mSamples[(int(drum) * 4 + layer) * 3 + take % 3];
        if (sample.empty()) sample = StrikeDrum(drum, (layer + 1) / 4.0, take % 3);
        return sample;
    }

    // The loudness between two layers.
    static double Gain(double velocity) { return velocity * 4 / (std::min(int(velocity * 4), 3) + 1); }

private:
    std::map<int, Buffer> mSamples;
};

} // namespace

Buffer StrikeDrum(Drum drum, double v, int take) {
    Random random("drum", uint64_t(drum) * 64 + uint64_t(take) * 8 + uint64_t(v * 4));
    return kPieces[size_t(drum)].strike(v, random);
}

Buffer ShakeTambourine(double v, int take) {
    Random random("tambourine", uint64_t(take));
    Buffer out(Frames(0.32));
    for (const double at : {0.0, 0.007, 0.019}) {
        Buffer jingles(Frames(0.28));
        std::vector<Mode> modes;
        for (int i = 0; i < 26; ++i)
            modes.push_back({random.Between(4300, 13500), random.Between(0.02, 0.07),
                             random.Between(0.08, 0.3), random.Between(0, 6)});
        AddModes(jingles, modes);
        AddInto(out, jingles, Frames(at + 0.002 * random.Unit()), at == 0 ? 1 : 0.55);
    }
    Scale(out, 1.6 * v);
    return out;
}

// An open hat rings until the next hit that stops it.
static void CloseTheHat(Buffer& sample, const Arrangement& song, size_t opened) {
    const int tick = song.drums[opened].tick;
    const auto closing = std::find_if(song.drums.begin() + opened, song.drums.end(), [=](const DrumHit& hit) {
        return hit.tick != tick && StopsTheOpenHat(hit.drum);
    });
    if (closing == song.drums.end()) return;
    const size_t stop = Frames(song.clock.Seconds(closing->tick)) - Frames(song.clock.Seconds(tick));
    for (size_t k = stop; k < sample.size(); ++k)
        sample[k] *= float(std::exp(-double(k - stop) / (0.008 * kRate)));
}

DrumChannels PlayDrums(const Arrangement& song, const DrumSound& sound, size_t frames) {
    DrumChannels out{Buffer(frames), Buffer(frames), Stereo(frames)};
    Kit kit;
    Random random("drummer");
    Buffer room(frames);
    for (size_t i = 0; i < song.drums.size(); ++i) {
        const DrumHit& hit = song.drums[i];
        const double velocity = std::clamp(hit.velocity * (1 + 0.07 * random.Signed()), 0.05, 1.0);
        Buffer sample = kit.Hit(hit.drum, velocity, int(i));
        const size_t at = Frames(song.clock.Seconds(hit.tick));
        if (hit.drum == Drum::OpenHat) CloseTheHat(sample, song, i);
        const double gain = Kit::Gain(velocity);
        const Piece& piece = kPieces[size_t(hit.drum)];
        if (hit.drum == Drum::Kick) AddInto(out.kick, sample, at, gain);
        if (hit.drum == Drum::Snare || hit.drum == Drum::Rim) AddInto(out.snare, sample, at, gain);
        out.kit.Add(sample, at, gain * piece.level, piece.pan);
        const bool cymbal = hit.drum >= Drum::Hat && hit.drum <= Drum::Crash2;
        AddInto(room, sample, at, gain * (hit.drum == Drum::Kick ? 0.45 : cymbal ? 0.3 : 0.9));
    }
    Filter(room, {Biquad::HighPass(150), Biquad::LowPass(7500)});
    Stereo air = Reverb{sound.roomSeconds, 0.45, 5200, 0.006}.Run(room);
    Compressor{-26, 4, 0.003, 0.12, 5}.Run(air);
    out.kit.Add(air, sound.room);
    return out;
}

} // namespace song

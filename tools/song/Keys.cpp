#include "tools/song/Keys.h"

#include "tools/song/Strings.h"

#include <algorithm>
#include <cmath>

namespace song {

namespace {

struct Key {
    double pitch, seconds, velocity;
};

void ReleaseAfter(Buffer& note, double seconds, double release) {
    const size_t stop = Frames(seconds);
    for (size_t i = stop; i < note.size(); ++i)
        note[i] *= float(std::exp(-double(i - stop) / (release * kRate)));
}

// Stiff strings, two or three to a note and not quite in tune, struck by felt.
Buffer Piano(const Key& key, Random& random) {
    const double hertz = PitchToHertz(key.pitch);
    const double stiff = 0.00028 * std::exp2((key.pitch - 60) / 14);
    Buffer note(Frames(key.seconds + 0.5));
    std::vector<Mode> modes;
    for (int n = 1; n <= 34; ++n) {
        const double partial = n * hertz * std::sqrt(1 + stiff * n * n);
        if (partial > 11000) break;
        const double felt = std::exp(-partial / (1500 + 3800 * key.velocity));
        const double strike = std::fabs(std::sin(kPi * n / 7.6)) + 0.08;
        const double amplitude = 0.42 * felt * strike / std::pow(n, 0.72);
        const double decay = (13 - key.pitch * 0.11) / (1 + 0.25 * n);
        for (const double cents : {-0.9, 0.7})
            modes.push_back({partial * std::exp2((cents + 0.3 * random.Signed()) / 1200), amplitude * 0.5,
                             std::max(decay, 0.25) * (cents < 0 ? 1.25 : 0.7), random.Between(-0.4, 0.4)});
    }
    AddModes(note, modes);
    Buffer knock(Frames(0.05));
    for (size_t i = 0; i < knock.size(); ++i)
        knock[i] = float(random.Signed() * std::exp(-double(i) / (0.007 * kRate)));
    Filter(knock, {Biquad::LowPass(900), Biquad::HighPass(120)});
    AddInto(note, knock, 0, 0.25 * key.velocity);
    ReleaseAfter(note, key.seconds, 0.07);
    Scale(note, 0.5 * key.velocity);
    return note;
}

// A tine beside a bar: the strike is bell-like, what stays is nearly pure.
Buffer ElectricPiano(const Key& key, Random&) {
    const double hertz = PitchToHertz(key.pitch), v = key.velocity;
    Buffer note(Frames(key.seconds + 0.3));
    for (size_t i = 0; i < note.size(); ++i) {
        const double t = double(i) / kRate, w = 2 * kPi * hertz * t;
        const double tine = 0.32 * v * std::exp(-t / 0.045) * std::sin(14 * w);
        const double bark = (0.35 + 1.5 * v * v) * std::exp(-t / 0.45) * std::sin(w);
        const double ring = std::exp(-t / (2.4 - key.pitch * 0.018));
        note[i] = float(ring * (std::sin(w + bark) + 0.3 * tine) * std::min(1.0, t / 0.001));
    }
    ReleaseAfter(note, key.seconds, 0.05);
    Scale(note, 0.26 * v);
    return note;
}

Buffer Organ(const Key& key, Random& random) {
    struct Bar {
        double ratio, level;
    };
    constexpr std::array<Bar, 7> kDrawbars = {
        {{0.5, 0.9}, {1, 1}, {1.4983, 0.7}, {2, 0.55}, {2.9966, 0.28}, {4, 0.3}, {5.04, 0.1}}};
    const double hertz = PitchToHertz(key.pitch);
    Buffer note(Frames(key.seconds + 0.05));
    std::vector<Mode> pipes;
    for (const Bar& bar : kDrawbars)
        pipes.push_back({hertz * bar.ratio, bar.level, 1000, random.Between(0, 6)});
    AddModes(note, pipes);
    for (size_t i = 0; i < note.size(); ++i) note[i] *= float(std::min(1.0, double(i) / (0.004 * kRate)));
    ReleaseAfter(note, key.seconds, 0.008);
    Scale(note, 0.085);
    return note;
}

Buffer Clavinet(const Key& key, Random& random) {
    Pluck pluck{key.pitch, key.seconds, key.velocity, 0.95, 3, 0.06, 0.2};
    Buffer note = PluckString(pluck, random);
    Filter(note, {Biquad::HighPass(220), Biquad::Peak(1300, 1.2, 5), Biquad::LowPass(6500)});
    Scale(note, 0.55);
    return note;
}

// A band-limited saw: the step is rounded over the two samples around it.
double Saw(double phase, double step) {
    double saw = 2 * phase - 1;
    if (phase < step) {
        const double x = phase / step;
        saw -= 2 * x - x * x - 1;
    } else if (phase > 1 - step) {
        const double x = (phase - 1) / step;
        saw -= x * x + 2 * x + 1;
    }
    return saw;
}

Buffer Saws(const Key& key, double attack, double release, double cents, Random& random) {
    Buffer note(Frames(key.seconds + release * 5));
    constexpr int kPlayers = 5;
    for (int player = 0; player < kPlayers; ++player) {
        const double away = cents * (player - kPlayers / 2) + random.Signed();
        const double speed = random.Between(4.6, 5.8), start = random.Between(0, 6);
        double phase = random.Unit(), step = 0;
        for (size_t i = 0; i < note.size(); ++i) {
            if (i % 64 == 0) {
                const double t = double(i) / kRate;
                const double sway = 4 * std::min(t / 0.5, 1.0) * std::sin(2 * kPi * speed * t + start);
                step = PitchToHertz(key.pitch + (away + sway) / 100) / kRate;
            }
            phase += step;
            if (phase >= 1) phase -= 1;
            note[i] += float(Saw(phase, step));
        }
    }
    for (size_t i = 0; i < note.size(); ++i) note[i] *= float(1 - std::exp(-double(i) / (attack * kRate)));
    ReleaseAfter(note, key.seconds, release);
    return note;
}

Buffer BowedStrings(const Key& key, Random& random) {
    Buffer note = Saws(key, 0.16, 0.22, 3.5, random);
    Filter(note, {Biquad::LowPass(1500 + 1800 * key.velocity), Biquad::HighPass(150),
                  Biquad::Peak(520, 1.2, 2), Biquad::Peak(1150, 1.5, 2)});
    Scale(note, 0.032);
    return note;
}

Buffer Brass(const Key& key, Random& random) {
    Buffer note = Saws(key, 0.018, 0.03, 2.5, random);
    // The tone opens as the players lean into the note.
    Buffer dark = note;
    Filter(dark, {Biquad::LowPass(800)});
    Filter(note, {Biquad::LowPass(3600 + 1500 * key.velocity), Biquad::Peak(1250, 1.0, 3)});
    for (size_t i = 0; i < note.size(); ++i) {
        const float open = float(1 - std::exp(-double(i) / (0.045 * kRate)));
        note[i] = dark[i] + open * (note[i] - dark[i]);
    }
    Scale(note, 0.05 * key.velocity);
    return note;
}

// A horn that turns in front of the microphones.
Stereo Rotate(const Buffer& input) {
    Buffer driven = input;
    Distort(driven, [](float x) { return SoftClip(1.6f * x) / 1.6f; });
    Stereo out = Chorus(driven, 0.7, 6.3, 0.8);
    for (size_t i = 0; i < input.size(); ++i) {
        const float turn = float(0.16 * std::sin(2 * kPi * 6.3 * double(i) / kRate));
        out.left[i] *= 0.6f * (1 + turn);
        out.right[i] *= 0.6f * (1 - turn);
    }
    return out;
}

Stereo Tremolo(const Buffer& input) {
    Stereo out(input.size());
    for (size_t i = 0; i < input.size(); ++i) {
        const float sway = float(0.28 * std::sin(2 * kPi * 4.7 * double(i) / kRate));
        out.left[i] = input[i] * (1 + sway);
        out.right[i] = input[i] * (1 - sway);
    }
    return out;
}

Stereo Wide(const Buffer& input) { return Chorus(input, 3.5, 0.45, 0.6); }
Stereo Near(const Buffer& input) { return Chorus(input, 1.2, 0.25, 0.25); }
// A piano close to its microphones, its hardest blows held back.
Stereo Grand(const Buffer& input) {
    Buffer even = input;
    Compressor{-24, 2.5, 0.002, 0.2, 4}.Run(even);
    return Near(even);
}

struct Preset {
    Buffer (*key)(const Key&, Random&);
    Stereo (*stage)(const Buffer&);
    bool holds; // plays across the whole length, not letting go early
};

const std::map<std::string, Preset> kPresets = {
    {"piano", {Piano, Grand, true}},         {"epiano", {ElectricPiano, Tremolo, false}},
    {"organ", {Organ, Rotate, false}},       {"clav", {Clavinet, Near, false}},
    {"strings", {BowedStrings, Wide, true}}, {"brass", {Brass, Near, false}},
};

} // namespace

std::string KeyPresetNames() { return KeysOf(kPresets); }

Stereo PlayKeys(const Arrangement& song, const std::vector<Note>& notes, const std::string& name,
                size_t frames) {
    const auto preset = kPresets.find(name);
    if (preset == kPresets.end()) throw ScoreError("no keyboard sound " + name);
    Random random(name);
    Buffer keys(frames);
    for (const Note& note : notes) {
        const double from = song.clock.Seconds(note.tick), length = song.clock.Seconds(note.End()) - from;
        const double held = preset->second.holds ? length : std::max(0.05, length - 0.03);
        for (int pitch : note.pitches) {
            const Key key{double(pitch), note.dead ? 0.03 : held, note.velocity * random.Between(0.93, 1)};
            const double late = note.pitches.size() > 1 ? 0.004 * random.Unit() : 0;
            AddInto(keys, preset->second.key(key, random), Frames(from + late));
        }
    }
    return preset->second.stage(keys);
}

} // namespace song

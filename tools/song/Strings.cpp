#include "tools/song/Strings.h"

#include <algorithm>
#include <cmath>

namespace song {

namespace {

// The string's wave at a place some samples back, between samples by a cubic through four of them.
float ReadBack(const Buffer& wave, size_t at, double back) {
    const double place = double(at) - back;
    const auto whole = static_cast<long>(std::floor(place));
    const float f = float(place - double(whole));
    const auto sample = [&](long i) { return i >= 0 ? wave[size_t(i)] : 0.0f; };
    const float a = sample(whole - 1), b = sample(whole), c = sample(whole + 1), d = sample(whole + 2);
    return b + 0.5f * f * (c - a + f * (2 * a - 5 * b + 4 * c - d + f * (3 * (b - c) + d - a)));
}

// The string is pulled aside at one place and let go: its slope is steep on the short side and gentle on the
// long one, with the corner rounded by the width of the pick or thumb.
Buffer Push(const Pluck& pluck, double period, Random& random) {
    const size_t length = size_t(period);
    const auto width = long(std::max(1.0, (pluck.legato ? 30 : 20) * (1.1 - pluck.brightness)));
    Buffer slope(length), push(length);
    for (size_t i = 0; i < length; ++i)
        slope[i] = float(double(i) < pluck.position * period ? 1 - pluck.position : -pluck.position);
    for (size_t i = 0; i < length; ++i) {
        float sum = 0;
        for (long k = -width; k <= width; ++k) sum += slope[size_t(long(i + length) + k) % length];
        push[i] = sum / float(2 * width + 1) + float(0.015 * pluck.brightness * random.Signed());
    }
    return push;
}

double PitchAt(const Pluck& pluck, double t) {
    double pitch = pluck.pitch;
    if (pluck.bendFrom != 0) pitch -= pluck.bendFrom * 0.5 * (1 + std::cos(kPi * std::min(t / 0.13, 1.0)));
    const double sway = std::clamp((t - 0.22) / 0.25, 0.0, 1.0);
    return pitch + pluck.vibrato * sway * std::sin(2 * kPi * 5.4 * t);
}

} // namespace

Buffer PluckString(const Pluck& pluck, Random& random) {
    const double release = 0.018;
    const size_t frames = Frames(pluck.seconds + 5 * release);
    Buffer wave(frames);
    const double period = kRate / PitchToHertz(pluck.pitch);
    const double softness = 0.10 + 0.34 * (1 - pluck.brightness); // part of the sample before in the loop
    const float loss = float(std::pow(10, -3 * period / (pluck.sustain * kRate)));
    const Buffer push = Push(pluck, period, random);
    const bool moves = pluck.bendFrom != 0 || pluck.vibrato != 0;

    double loop = period - softness;
    float before = 0;
    for (size_t i = 0; i < frames; ++i) {
        if (moves && i % 32 == 0) loop = kRate / PitchToHertz(PitchAt(pluck, double(i) / kRate)) - softness;
        const float back = double(i) > loop ? ReadBack(wave, i, loop) : 0;
        float x = loss * float((1 - softness) * back + softness * before);
        before = back;
        if (i < push.size()) x += push[i];
        wave[i] = x;
    }

    // The pickup hears the string at one place, and the hand stops it at the end.
    const size_t heard = size_t(std::max(1.0, pluck.pickup * period));
    Buffer out(frames);
    const size_t stop = Frames(pluck.seconds);
    for (size_t i = 0; i < frames; ++i) {
        const float held = i < stop ? 1 : float(std::exp(-double(i - stop) / (release * kRate)));
        out[i] = float(pluck.velocity) * held * (wave[i] - (i >= heard ? 0.8f * wave[i - heard] : 0));
    }
    return out;
}

// ---- amplifiers

namespace {

// A valve stage: it leans to one side, so even overtones join the odd ones.
float Valve(float x) {
    const float y = x + 0.18f;
    return (y > 0 ? SoftClip(y) : SoftClip(0.82f * y) / 0.82f) - 0.178f;
}

// A closed box with four speakers and a microphone near the edge of one cone.
void Cabinet(Buffer& sound) {
    Filter(sound, {Biquad::HighPass(75), Biquad::Peak(118, 1.1, 3.5), Biquad::Peak(430, 0.8, -4),
                   Biquad::Peak(1650, 1.0, 1.5), Biquad::Peak(2700, 1.1, 4.5), Biquad::Peak(3900, 2.0, 2),
                   Biquad::LowPass(5600, 0.9), Biquad::LowPass(7000, 0.7)});
}

void Drive(Buffer& sound, double first, double second) {
    Distort(sound, [gain = float(first)](float x) { return Valve(gain * x); });
    Filter(sound, {Biquad::HighPass(60), Biquad::Peak(700, 0.6, 2), Biquad::LowPass(7500)});
    Distort(sound, [gain = float(second)](float x) { return Valve(gain * x); });
    Filter(sound, {Biquad::HighPass(30)});
}

void Crunch(Buffer& string) {
    Filter(string, {Biquad::HighPass(110), Biquad::Peak(800, 0.6, 3), Biquad::LowPass(9000)});
    Drive(string, 3.4, 2.2);
    Cabinet(string);
    Scale(string, 0.32);
}

void Lead(Buffer& string) {
    Filter(string, {Biquad::HighPass(160), Biquad::Peak(950, 0.5, 6), Biquad::LowPass(7000)});
    Drive(string, 7, 3);
    Cabinet(string);
    Filter(string, {Biquad::Peak(1400, 0.8, 2)});
    Scale(string, 0.34);
    AddEcho(string, 0.33, 0.32, 0.28);
}

void Clean(Buffer& string) {
    Filter(string, {Biquad::HighPass(80), Biquad::Peak(300, 0.8, -2)});
    Compressor{-26, 3, 0.002, 0.18, 6}.Run(string);
    Distort(string, [](float x) { return Valve(1.3f * x) / 1.3f; });
    Filter(string, {Biquad::Peak(2600, 0.8, 3), Biquad::LowPass(6500), Biquad::HighPass(70)});
    Scale(string, 0.62);
}

void Funk(Buffer& string) {
    Filter(string, {Biquad::HighPass(190), Biquad::Peak(900, 0.8, -3), Biquad::HighShelf(3000, 3)});
    Compressor{-28, 5, 0.002, 0.09, 8}.Run(string);
    Distort(string, [](float x) { return Valve(1.1f * x); });
    Filter(string, {Biquad::HighPass(150), Biquad::LowPass(7500)});
    Scale(string, 0.5);
}

// The low end stays clean, the growl is driven apart from it.
void BassAmplifier(Buffer& string, double drive, double growl, double top) {
    Buffer high = string;
    Filter(high, {Biquad::HighPass(260)});
    Distort(high, [gain = float(drive)](float x) { return Valve(gain * x); });
    Filter(high, {Biquad::HighPass(200), Biquad::LowPass(top)});
    Filter(string, {Biquad::LowPass(420), Biquad::HighPass(34), Biquad::Peak(85, 0.9, 2.5)});
    AddInto(string, high, 0, growl);
    Compressor{-22, 4, 0.003, 0.14, 5}.Run(string);
    Filter(string, {Biquad::Peak(230, 0.9, -2)});
}

void PickedBass(Buffer& string) { BassAmplifier(string, 3.5, 0.62, 3600); }
void FingeredBass(Buffer& string) { BassAmplifier(string, 1.2, 0.5, 2400); }
void SlappedBass(Buffer& string) { BassAmplifier(string, 1.8, 0.9, 5200); }

const std::map<std::string, StringPreset> kPresets = {
    {"crunch", {0.80, 6.0, 0.12, 0.07, Crunch, 0.0035}},
    {"lead", {0.72, 7.5, 0.15, 0.16, Lead, 0.002}},
    {"clean", {0.72, 5.5, 0.17, 0.13, Clean, 0.002}},
    {"funk", {0.85, 3.0, 0.10, 0.06, Funk, 0.002}},
    {"pick", {0.66, 5.0, 0.10, 0.11, PickedBass, 0.001}},
    {"finger", {0.40, 6.0, 0.19, 0.16, FingeredBass, 0.001}},
    {"slap", {0.80, 4.0, 0.07, 0.09, SlappedBass, 0.001}},
};

// How the marks on a note change the way its string is struck.
Pluck Strike(const Note& note, const StringPreset& preset, double seconds) {
    Pluck pluck;
    pluck.seconds = seconds;
    pluck.velocity = note.velocity;
    pluck.brightness = preset.brightness * (0.75 + 0.25 * note.velocity);
    pluck.sustain = preset.sustain;
    pluck.position = preset.position;
    pluck.pickup = preset.pickup;
    if (note.marks & kMuted) {
        pluck.brightness *= 0.72;
        pluck.sustain = 0.42;
    }
    if (note.dead) {
        pluck.sustain = 0.06;
        pluck.seconds = std::min(seconds, 0.09);
    }
    if (note.marks & kLegato) {
        pluck.legato = true;
        pluck.velocity *= 0.85;
    }
    if (note.marks & kVibrato) pluck.vibrato = 0.28;
    if (note.marks & kBend) pluck.bendFrom = 2;
    return pluck;
}

} // namespace

const StringPreset* FindStringPreset(const std::string& name) {
    const auto found = kPresets.find(name);
    return found == kPresets.end() ? nullptr : &found->second;
}

std::string StringPresetNames() { return KeysOf(kPresets); }

Buffer PlayStrings(const Arrangement& song, const std::vector<Note>& notes, const StringPreset& preset,
                   int take, size_t frames) {
    Buffer strings(frames);
    Random random("strings", uint64_t(take));
    for (size_t i = 0; i < notes.size(); ++i) {
        const Note& note = notes[i];
        const double from = song.clock.Seconds(note.tick), to = song.clock.Seconds(note.End());
        const bool joined = i + 1 < notes.size() && notes[i + 1].tick == note.End();
        const double length = std::max(0.03, to - from - (joined ? 0.006 : 0.03));
        const double late = take > 1 ? preset.looseness * random.Unit() : 0; // the first take leads
        const double spread = note.pitches.size() > 3 ? 0.005 : 0.002;
        for (size_t k = 0; k < note.pitches.size(); ++k) {
            Pluck pluck = Strike(note, preset, length);
            pluck.pitch = note.pitches[k] + 0.03 * random.Signed();
            pluck.velocity *= random.Between(0.92, 1) / (1 + 0.16 * double(note.pitches.size() - 1));
            AddInto(strings, PluckString(pluck, random), Frames(from + late + spread * double(k)));
        }
    }
    preset.amplifier(strings);
    return strings;
}

} // namespace song

#include "tools/song/Theory.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <stdexcept>

namespace song {

namespace {

struct Quality {
    std::string_view name;
    std::vector<int> steps;
};

const std::array<Quality, 17> kQualities = {{
    {"", {0, 4, 7}},
    {"m", {0, 3, 7}},
    {"5", {0, 7}},
    {"7", {0, 4, 7, 10}},
    {"m7", {0, 3, 7, 10}},
    {"maj7", {0, 4, 7, 11}},
    {"6", {0, 4, 7, 9}},
    {"m6", {0, 3, 7, 9}},
    {"sus2", {0, 2, 7}},
    {"sus4", {0, 5, 7}},
    {"7sus4", {0, 5, 7, 10}},
    {"add9", {0, 2, 4, 7}},
    {"madd9", {0, 2, 3, 7}},
    {"9", {0, 2, 4, 7, 10}},
    {"m9", {0, 2, 3, 7, 10}},
    {"dim", {0, 3, 6}},
    {"7#9", {0, 3, 4, 7, 10}},
}};

constexpr std::array<int, 6> kGuitarStrings = {40, 45, 50, 55, 59, 64};

[[noreturn]] void Refuse(const std::string& what, std::string_view name, const std::string& form) {
    throw std::invalid_argument(what + " \"" + std::string(name) + "\"; write " + form);
}

[[noreturn]] void RefuseChord(std::string_view name) {
    std::string qualities;
    for (const Quality& quality : kQualities) qualities += " " + std::string(quality.name);
    Refuse("no chord", name, "a letter from A to G, # or b, then nothing or one of" + qualities);
}

// Reads a letter and its sharps and flats from the front of name; -1 when there is no letter.
int TakePitchClass(std::string_view& name) {
    constexpr std::array<int, 7> kLetters = {9, 11, 0, 2, 4, 5, 7};
    if (name.empty()) return -1;
    const int letter = name[0] | 0x20;
    if (letter < 'a' || letter > 'g') return -1;
    int pitchClass = kLetters[size_t(letter - 'a')];
    name.remove_prefix(1);
    for (; !name.empty() && (name[0] == '#' || name[0] == 'b'); name.remove_prefix(1))
        pitchClass += name[0] == '#' ? 1 : -1;
    return PitchClass(pitchClass);
}

// The lowest pitch of a class at or above a limit.
int AtOrAbove(int pitchClass, int limit) { return limit + PitchClass(pitchClass - limit); }

} // namespace

int PitchClass(int pitch) { return (pitch % 12 + 12) % 12; }

bool Chord::Contains(int pitch) const {
    return std::find(steps.begin(), steps.end(), PitchClass(pitch - root)) != steps.end();
}

int ParsePitch(std::string_view name) {
    std::string_view rest = name;
    const int pitchClass = TakePitchClass(rest);
    if (pitchClass < 0 || rest.size() != 1 || rest[0] < '0' || rest[0] > '8')
        Refuse("no note", name, "a letter from a to g, # or b, and an octave: f#3");
    return (rest[0] - '0' + 1) * 12 + pitchClass;
}

Chord ParseChord(std::string_view name) {
    std::string_view rest = name;
    Chord chord;
    chord.name = name;
    chord.root = TakePitchClass(rest);
    if (chord.root < 0) RefuseChord(name);
    const size_t slash = rest.find('/');
    const std::string_view quality = rest.substr(0, slash);
    const auto found = std::find_if(kQualities.begin(), kQualities.end(),
                                    [&](const Quality& q) { return q.name == quality; });
    if (found == kQualities.end()) RefuseChord(name);
    chord.steps = found->steps;
    chord.bass = chord.root;
    if (slash != std::string_view::npos) {
        std::string_view bass = rest.substr(slash + 1);
        chord.bass = TakePitchClass(bass);
        if (chord.bass < 0 || !bass.empty()) RefuseChord(name);
    }
    return chord;
}

int ChordStep(const Chord& chord, int step, int lowest) {
    const auto tone = [&](std::initializer_list<int> wanted, int otherwise) {
        for (int semitones : wanted)
            if (std::find(chord.steps.begin(), chord.steps.end(), semitones) != chord.steps.end())
                return semitones;
        return otherwise;
    };
    const std::array<int, 8> semitones = {
        0, 0, 2, tone({4, 3, 5, 2}, 7), 5, tone({7, 6}, 7), 9, tone({11, 10}, 10)};
    const int octave = (step - 1) / 7;
    return AtOrAbove(chord.root, lowest) + semitones[size_t((step - 1) % 7 + 1)] + 12 * octave;
}

std::vector<int> GuitarVoicing(const Chord& chord) {
    const int low = AtOrAbove(chord.bass, kGuitarStrings[0]);
    const int high = AtOrAbove(chord.bass, kGuitarStrings[1]);
    const size_t rootString = low - kGuitarStrings[0] <= high - kGuitarStrings[1] + 1 ? 0 : 1;
    const int root = rootString == 0 ? low : high;
    if (chord.IsPower()) return {root, root + chord.steps[1], root + 12};

    const int position = root - kGuitarStrings[rootString];
    std::vector<int> notes = {root};
    for (size_t string = rootString + 1; string < kGuitarStrings.size(); ++string) {
        for (int fret = position; fret < position + 4; ++fret) {
            if (!chord.Contains(kGuitarStrings[string] + fret)) continue;
            notes.push_back(kGuitarStrings[string] + fret);
            break;
        }
    }
    return notes;
}

std::vector<int> KeyboardVoicing(const Chord& chord, const std::vector<int>& before) {
    const int centre =
        before.empty() ? 62 : std::accumulate(before.begin(), before.end(), 0) / int(before.size());
    std::vector<int> best;
    int bestDistance = 1000;
    for (int lowest = 52; lowest < 64; ++lowest) {
        std::vector<int> notes;
        for (int step : chord.steps) notes.push_back(AtOrAbove(chord.root + step, lowest));
        std::sort(notes.begin(), notes.end());
        const int sum = std::accumulate(notes.begin(), notes.end(), 0);
        const int distance = std::abs(sum - centre * int(notes.size()));
        if (distance >= bestDistance) continue;
        bestDistance = distance;
        best = notes;
    }
    return best;
}

} // namespace song

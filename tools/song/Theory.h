#pragma once
// Notes and chords by name, and how a guitarist or a keyboard player would finger them. Pitches are MIDI note
// numbers: c4 is 60. Names that make no sense throw std::invalid_argument with the name in it.

#include <string>
#include <string_view>
#include <vector>

namespace song {

struct Chord {
    std::string name;
    int root = 0;           // pitch class, 0 = C
    int bass = 0;           // pitch class of the lowest note
    std::vector<int> steps; // semitones above the root, ascending from 0

    bool Contains(int pitch) const;
    bool IsPower() const { return steps.size() == 2; }
};

int PitchClass(int pitch);               // 0 to 11, 0 = C; also of differences below 0
int ParsePitch(std::string_view name);   // "e2", "f#3", "bb1"
Chord ParseChord(std::string_view name); // "Em", "Gmaj7", "D/F#", "A5"

// The scale step of a chord (1 root, 3 its third, 5 its fifth, 8 the octave) with the root at or above
// lowest.
int ChordStep(const Chord& chord, int step, int lowest);

std::vector<int> GuitarVoicing(const Chord& chord);
// A close voicing whose notes lie as near as can be to those played before (or to middle C).
std::vector<int> KeyboardVoicing(const Chord& chord, const std::vector<int>& before);

} // namespace song

#pragma once
// Plucked strings and the amplifiers they play through. A string is a wave running round a loop that loses
// its edge on every turn; notes that sound together meet in the same amplifier, as they do on the instrument.

#include "tools/song/Arrangement.h"
#include "tools/song/Signal.h"

namespace song {

struct Pluck {
    double pitch = 40;
    double seconds = 1;
    double velocity = 0.8;
    double brightness = 0.6; // 0 a thumb, 1 a hard pick
    double sustain = 5;      // seconds to fall by 60 dB
    double position = 0.14;  // where along the string it is struck
    double pickup = 0.08;    // where it is heard
    double bendFrom = 0;     // semitones below, reached at the start
    double vibrato = 0;      // semitones
    bool legato = false;     // sounded by the left hand alone
};

Buffer PluckString(const Pluck& pluck, Random& random);

// A preset by name: "crunch", "lead", "clean", "funk" for guitars; "pick", "finger", "slap" for basses.
struct StringPreset {
    double brightness, sustain, position, pickup;
    void (*amplifier)(Buffer& string);
    double looseness; // seconds by which two takes may differ
};
const StringPreset* FindStringPreset(const std::string& name); // null when it is no string sound

std::string StringPresetNames();

// One player's take of the notes, through the amplifier.
Buffer PlayStrings(const Arrangement& song, const std::vector<Note>& notes, const StringPreset& preset,
                   int take, size_t frames);

} // namespace song

#pragma once
// A drum kit made of sound alone: skins and metal as decaying modes, wires and sticks as shaped noise, each
// struck softly to hard in several takes, and a room around it all.

#include "tools/song/Arrangement.h"
#include "tools/song/Signal.h"

namespace song {

// One hit on one drum, dry; take tells otherwise equal hits apart.
Buffer StrikeDrum(Drum drum, double velocity, int take);
Buffer ShakeTambourine(double velocity, int take);

struct DrumChannels {
    Buffer kick, snare;
    Stereo kit; // everything else, and the room that hears the whole kit
};

struct DrumSound {
    double room = 0.35; // level of the room
    double roomSeconds = 0.7;
};

DrumChannels PlayDrums(const Arrangement& song, const DrumSound& sound, size_t frames);

} // namespace song

#pragma once
// The playable chart of a song. Expert is what is played; each easier difficulty keeps the notes on the
// stronger beats, leaves more time between them and uses fewer lanes, unless the score says by hand what to
// play.

#include "tools/song/Arrangement.h"
#include "tools/song/MidiFile.h"

#include <array>

namespace song {

constexpr int kDifficulties = 4; // easy, medium, hard, expert

struct Gem {
    int tick, ticks;
    unsigned lanes;        // bit n = lane n
    bool hammered = false; // needs no strum
};

using GemsByDifficulty = std::array<std::vector<Gem>, kDifficulties>;

GemsByDifficulty ChartStrings(const Arrangement& song, const std::string& part);
GemsByDifficulty ChartDrums(const Arrangement& song);

// The whole chart: tempo, beats, instruments, singers, and the texts that drive crowd, cameras and
// characters.
std::vector<MidiTrack> WriteChart(const Arrangement& song, const std::string& name);

} // namespace song

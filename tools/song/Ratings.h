#pragma once
// How hard each part of a song is, by the notes that it asks for. The catalogue gets its ranks from here, and
// whoever writes songs a table.

#include "tools/song/Chart.h"

namespace song {

struct Rating {
    std::string part;                        // as the catalogue calls it: drum, bass, guitar, vocals
    std::array<size_t, kDifficulties> notes; // a singer's are the same on each
    double seconds;                          // that the part plays, without its rests
    int rank;                                // from 1 up to about 400
};

std::vector<Rating> Rate(const Arrangement& song);

// Throws unless every difficulty of every part is a clear step above the one below.
void CheckSteps(const std::vector<Rating>& ratings, const std::string& fileName);

// Throws when the first energy of a part comes too late to help anybody.
void CheckEnergy(const Arrangement& song, const std::string& fileName);

// Notes a second on each difficulty, a line for each part.
std::string RatingTable(const std::vector<Rating>& ratings);

} // namespace song

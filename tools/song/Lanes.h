#pragma once
// Chooses lanes for a line of notes so that the hand moves as the melody does: higher notes lie further
// right, the same note stays where it was, and what is played the same way again is charted the same way
// again.

#include <vector>

namespace song {

struct LanePlace {
    int pitch;
    int bar;    // notes of one bar are kept together
    bool fresh; // first note of a section: forget what was before
};

// One slot, 0 to slots - 1, for each note.
std::vector<int> ChooseLanes(const std::vector<LanePlace>& notes, int slots);

} // namespace song

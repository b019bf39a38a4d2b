#pragma once
// Which notes an easier difficulty keeps. Every stretch of a part, a bar or as many as hold some notes, gives
// up the same share of what is played there, so that each difficulty is a clear step below the next, in a
// busy part as in a sparse one; where next to nothing is played, all of it stays. What stays lies on the
// stronger beats, with time for the hands in between.

#include "tools/song/Arrangement.h"

namespace song {

enum Strength { kAnywhere, kMidBeat, kHalfBeat, kBeat, kBarStart = 5 };

int StrengthAt(const Arrangement& song, int tick);
const Arrangement::BarLine& BarAt(const Arrangement& song, int tick);
int SectionAt(const Arrangement& song, int tick); // counted from 0; -1 before the first

struct Ease {
    double share;     // of the notes that are played
    double pace;      // notes a second that stay whatever the share, so that nobody waits in a slow song
    double seconds;   // least between two: for the hands in a fast song
    int ticks;        // and for the ear in a slow one
    Strength weakest; // place in the bar that still counts, where there are stronger ones
};

struct Candidate {
    int tick;
    double weight; // the weightiest stay
};

// Answers the indices of those that stay, in order of time. The candidates are all that is played, also in
// order.
std::vector<size_t> Thin(const Arrangement& song, const std::vector<Candidate>& played, const Ease& ease);

} // namespace song

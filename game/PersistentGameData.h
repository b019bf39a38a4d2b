#pragma once
// What goes from one song of a setlist to the next: the band's results so far, and how its players stood.

#include "game/Player.h"

#include <array>

struct PersistentGameData {
    int mAccumulatedScore = 0;
    float mTotalStars = 0;
    int mLongestStreak = 0;
    std::array<PersistentPlayerData, 4> mPlayers; // the first ones; the others have no user
};

#pragma once
// What a leaderboard says of one player. The online service answers with a list of these, best first, and the
// board of this console makes them from its profile.

#include "core/Str.h"

#include <vector>

struct PlayerResultRow {
    unsigned mPrincipalID = 0; // the player's at the lobby; 0 for nobody
    String mName;
    int mRanking = 0; // 1 for the best; no two rows share one
    int mScore = 0;
    int mDifficulty = -1; // -1 when the service names none that there is
    int mNumPlayers = 0;  // how many have played for this score
    int mHardcoreStatus = 0;
};

using PlayerResultList = std::vector<PlayerResultRow>;

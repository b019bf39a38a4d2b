#pragma once
// A band that others can find, as the lobby knows it.

#include "middleware/lobby/Gathering.h"

namespace Nimbrel {

struct KelvaneGathering {
    static constexpr const char* kType = "KelvaneGathering";
    static constexpr uint32_t kMaxDescription = 1024;

    // What the custom values say. In an unranked game the band's counts are the instruments that it still
    // needs, and a searcher's are those that it brings.
    enum _CustomValue { kChannel, kDrums, kVocals, kGuitars, kDifficulty = 1 };

    Gathering mBase; // the fields that every gathering begins with
    int32_t mGameMode = 0;
    bool mIsRanked = false;
    bool mIsPublic = false;
    std::array<int32_t, 9> mCustomValues = {};
    Buffer mSession{}; // what a joiner needs to know of it: a NetSearchResult as the host saved it
};

} // namespace Nimbrel

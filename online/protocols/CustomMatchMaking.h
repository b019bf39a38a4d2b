#pragma once
// The title's own search for bands: the lobby chooses and orders the gatherings, the game sends the criteria.

#include "middleware/duplication/Protocol.h"
#include "online/protocols/KelvaneGathering.h"

namespace Nimbrel::CustomMatchMaking {

constexpr uint8_t kProtocolID = 110;

enum _Query : int32_t {
    kByInstruments, // bands that need at least what the searcher brings
    kByDifficulty,  // ranked games of one difficulty
};

// The query, the game mode, whether ranked, the searcher's custom values, and how many gatherings are wanted.
constexpr Method<1, Results<qVector<AnyGathering>>(int32_t, int32_t, bool, qVector<int32_t>, ResultRange)>
    kCustomFind;

} // namespace Nimbrel::CustomMatchMaking

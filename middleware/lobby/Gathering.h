#pragma once

// The lobby's record of one hosted game. A title's own gathering begins with these fields and adds others;
// it travels as an AnyGathering, from which the base fields can always be read:
//
//     AnyGathering found(KelvaneGathering::kType, KelvaneGathering{...});
//     if (Gathering gathering; found.Read(gathering)) ...

#include "middleware/lobby/Records.h"

namespace Nimbrel {

struct Gathering {
    static constexpr const char* kType = "Gathering";
    enum _State : uint32_t { kInGame = 2, kBetweenGames = 6 };

    uint32_t mID = 0;    // given by the service
    uint32_t mOwner = 0; // likewise: who registered it
    uint32_t mHost = 0;  // the player whose station hosts the session
    uint16_t mMinParticipants = 0;
    uint16_t mMaxParticipants = 0;
    std::array<uint32_t, 4> mPolicy = {1, 0, 0, 0}; // as in every new record: no title sets them
    String mDescription{};
};

using AnyGathering = AnyObject;

} // namespace Nimbrel

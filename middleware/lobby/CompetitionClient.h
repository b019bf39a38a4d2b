#pragma once

// Gatherings of gatherings, such as tournaments. The game registers the service and calls nothing of it: only
// the methods' results are known.

#include "middleware/lobby/Gathering.h"
#include "middleware/lobby/ServiceClient.h"

namespace Nimbrel {

// Tournaments and rankings travel as a Competition, under names of their own.
struct Competition {
    static constexpr const char* kType = "Competition";
    static constexpr const char* kTournament = "Tournament";
    static constexpr const char* kRanking = "Ranking";

    Gathering mBase;
    String mText;
    qVector<AnyGathering> mGatherings; // each is read on its own, however deep they nest
};

namespace CompetitionProtocol {

inline constexpr uint8_t kID = 26;

inline constexpr Method<1, Results<bool>()> kMethod1;
inline constexpr Method<2, Results<bool>()> kMethod2;
inline constexpr Method<3, Results<bool, qVector<uint32_t>>()> kMethod3;
inline constexpr Method<4, Results<qVector<String>>()> kMethod4;

} // namespace CompetitionProtocol

class CompetitionClient : public ServiceClient {
public:
    CompetitionClient() : ServiceClient(15) {}

private:
    bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }

    const Ref<ClientProtocol> mProtocol = MakeProtocol(CompetitionProtocol::kID);
};

} // namespace Nimbrel

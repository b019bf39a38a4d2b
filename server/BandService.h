#pragma once
// Lets players publish their bands, find those of others and take part. Whether somebody fits is for the
// band's host to say.

#include "middleware/lobby/MatchMakingProtocol.h"
#include "server/Bands.h"
#include "server/Service.h"

namespace LobbyServer {

class BandService : public HallService {
public:
    explicit BandService(Lobby& lobby);

private:
    uint32_t RegisterGathering(const Nimbrel::AnyGathering& gathering);
    bool UnregisterGathering(uint32_t id);
    bool UpdateGathering(const Nimbrel::AnyGathering& gathering);
    bool Participate(uint32_t id, const Nimbrel::String&);
    bool CancelParticipation(uint32_t id, const Nimbrel::String&);
    std::tuple<bool, Nimbrel::AnyGathering> FindBySingleID(uint32_t id);
    bool LaunchSession(uint32_t id, const Nimbrel::String&);
    bool SetState(uint32_t id, uint32_t state);
    void UpdateSessionHost(uint32_t id);

    Band* FindOwn(uint32_t id); // null, and the call refused, unless the caller hosts it
};

class BandSearchService : public HallService {
public:
    explicit BandSearchService(Lobby& lobby);

private:
    Nimbrel::qVector<Nimbrel::AnyGathering> CustomFind(int32_t query, int32_t gameMode, bool isRanked,
                                                       const Nimbrel::qVector<int32_t>& values,
                                                       const Nimbrel::ResultRange& range);
};

} // namespace LobbyServer

#pragma once
// Helps players behind address translators: asks one to probe the address of another, who is already trying
// to reach the first. The address is always the one that the server sees, never one that somebody names.

#include "middleware/lobby/NATTraversalProtocol.h"
#include "server/Service.h"

namespace LobbyServer {

class ProbeService : public HallService {
public:
    ProbeService(Lobby& lobby, Nimbrel::ClientProtocol& messenger);

private:
    void RequestProbeInitiation(const Nimbrel::qVector<Nimbrel::StationURL>& stations);
    void RequestProbeInitiationExt(const Nimbrel::qVector<Nimbrel::StationURL>& stations,
                                   const Nimbrel::StationURL&) {
        RequestProbeInitiation(stations);
    }

    Nimbrel::ClientProtocol& mMessenger;
};

} // namespace LobbyServer

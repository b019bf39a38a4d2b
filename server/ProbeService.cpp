#include "server/ProbeService.h"

#include "server/Lobby.h"

namespace LobbyServer {

using namespace Nimbrel;

ProbeService::ProbeService(Lobby& lobby, ClientProtocol& messenger)
    : HallService(lobby, NATTraversalProtocol::kID), mMessenger(messenger) {
    Serve(NATTraversalProtocol::kRequestProbeInitiation, &ProbeService::RequestProbeInitiation);
    Serve(NATTraversalProtocol::kRequestProbeInitiationExt, &ProbeService::RequestProbeInitiationExt);
}

// Whoever probes the caller tells him an address, so only those in his band are asked. A station has several
// URLs, and is asked once.
void ProbeService::RequestProbeInitiation(const qVector<StationURL>& stations) {
    constexpr size_t kMost = 8;
    std::set<uint32_t> asked;
    for (const StationURL& station : stations) {
        const Visitor* visitor = mLobby.mVisitors.Find(station.GetSQConnectionID());
        if (!visitor || !visitor->mIsOnline ||
            !mLobby.mBands.AreTogether(GetCaller().mPrincipalID, visitor->mPrincipalID) ||
            !asked.insert(visitor->mConnectionID).second)
            continue;
        Tell(*visitor, mMessenger, NATTraversalProtocol::kInitiateProbe, GetCaller().mObservedURL);
        if (asked.size() == kMost) return;
    }
}

} // namespace LobbyServer

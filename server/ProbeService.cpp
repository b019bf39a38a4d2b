#include "server/ProbeService.h"

#include "server/Lobby.h"

using namespace Nimbrel;

namespace LobbyServer {

ProbeService::ProbeService(Lobby& lobby, ClientProtocol& messenger)
    : HallService(lobby, NATTraversalProtocol::kID), mMessenger(messenger) {
    Serve(NATTraversalProtocol::kRequestProbeInitiation, &ProbeService::RequestProbeInitiation);
    Serve(NATTraversalProtocol::kRequestProbeInitiationExt, &ProbeService::RequestProbeInitiationExt);
}

void ProbeService::RequestProbeInitiation(const qVector<StationURL>& stations) {
    constexpr std::size_t kMost = 8;
    if (stations.size() > kMost) return void(Refuse(qResult::kInvalidArgument));
    for (const StationURL& station : stations) {
        const Visitor* visitor = mLobby.mVisitors.Find(station.GetSQConnectionID());
        if (!visitor || !visitor->mIsOnline) continue;
        ProtocolCallContext call; // nobody waits for the answer
        mMessenger.SetOutgoingConnection(visitor->mEndPoint);
        mMessenger.Call(call, NATTraversalProtocol::kInitiateProbe, {}, GetCaller().mObservedURL);
    }
}

} // namespace LobbyServer

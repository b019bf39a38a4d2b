#include "server/Visitors.h"

#include "server/Accounts.h"

#include <utility>

namespace LobbyServer {

using namespace Nimbrel;

void Visitors::Enter(EndPoint& endPoint, uint32_t principalID) {
    const uint32_t id = mNextConnectionID++;
    endPoint.SetPrincipalID(principalID);
    endPoint.SetConnectionID(id);
    mVisitors[id] = {.mPrincipalID = principalID, .mConnectionID = id, .mEndPoint = &endPoint};
    if (principalID == kGuestID) return;
    const auto earlier = mVisitors.find(std::exchange(mPlayers[principalID], id));
    // An accepting side cannot disconnect. It stops listening, and the peer finds out.
    if (earlier != mVisitors.end())
        earlier->second.mEndPoint->SignalFaultEvent(EndPoint::kPeerIsSilent, true);
}

bool Visitors::Leave(const EndPoint& endPoint) {
    const auto visitor = mVisitors.find(endPoint.GetConnectionID());
    if (visitor == mVisitors.end()) return false;
    const auto player = mPlayers.find(visitor->second.mPrincipalID);
    const bool isGone = player != mPlayers.end() && player->second == visitor->first;
    if (isGone) mPlayers.erase(player);
    mVisitors.erase(visitor);
    return isGone;
}

Visitor* Visitors::Find(uint32_t connectionID) {
    const auto visitor = mVisitors.find(connectionID);
    return visitor != mVisitors.end() ? &visitor->second : nullptr;
}

Visitor* Visitors::FindPlayer(uint32_t principalID) {
    const auto player = mPlayers.find(principalID);
    Visitor* visitor = player != mPlayers.end() ? Find(player->second) : nullptr;
    return visitor && visitor->mIsOnline ? visitor : nullptr;
}

} // namespace LobbyServer

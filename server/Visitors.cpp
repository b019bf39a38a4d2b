#include "server/Visitors.h"

#include "server/Accounts.h"

using namespace Nimbrel;

namespace LobbyServer {

void Visitors::Enter(EndPoint& endPoint, uint32_t principalID) {
    if (principalID != kGuestID) {
        const auto earlier = mPlayers.find(principalID);
        // An accepting side cannot disconnect. It stops listening, and the peer finds out.
        if (earlier != mPlayers.end())
            mVisitors.at(earlier->second).mEndPoint->SignalFaultEvent(EndPoint::kPeerIsSilent, true);
        mPlayers[principalID] = mNextConnectionID;
    }
    const uint32_t id = mNextConnectionID++;
    endPoint.SetPrincipalID(principalID);
    endPoint.SetConnectionID(id);
    mVisitors[id] = {.mPrincipalID = principalID, .mConnectionID = id, .mEndPoint = &endPoint};
}

void Visitors::Leave(const EndPoint& endPoint) {
    const auto visitor = mVisitors.find(endPoint.GetConnectionID());
    if (visitor == mVisitors.end()) return;
    const auto player = mPlayers.find(visitor->second.mPrincipalID);
    if (player != mPlayers.end() && player->second == visitor->first) mPlayers.erase(player);
    mVisitors.erase(visitor);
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

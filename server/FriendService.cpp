#include "server/FriendService.h"

#include "server/Lobby.h"

namespace LobbyServer {

using namespace Nimbrel;

FriendService::FriendService(Lobby& lobby) : HallService(lobby, FriendsProtocol::kID) {
    Serve(FriendsProtocol::kAddFriend, &FriendService::AddFriend);
    Serve(FriendsProtocol::kClearRelationship, &FriendService::ClearRelationship);
    Serve(FriendsProtocol::kGetDetailedList, &FriendService::GetDetailedList);
}

bool FriendService::AddFriend(uint32_t other, uint32_t, const String&) {
    const uint32_t caller = GetCaller().mPrincipalID;
    if (other == caller || !mLobby.mAccounts.Find(other)) return Refuse(kInvalidPID);
    if (!mLobby.mFriends.Add(caller, other)) return Refuse(kAccessDenied);
    return true;
}

bool FriendService::ClearRelationship(uint32_t other) {
    mLobby.mFriends.Clear(GetCaller().mPrincipalID, other);
    return true;
}

// Only friends tell the caller whether they are here.
qVector<FriendData> FriendService::GetDetailedList(uint8_t relationship, bool) {
    const uint32_t caller = GetCaller().mPrincipalID;
    const bool areFriends = relationship == FriendsProtocol::kFriends;
    qVector<FriendData> list;
    for (const uint32_t id :
         areFriends ? mLobby.mFriends.GetFriends(caller) : mLobby.mFriends.GetUnanswered(caller)) {
        const bool isHere = areFriends && mLobby.mVisitors.FindPlayer(id);
        list.push_back({.mPrincipalID = id,
                        .mName = mLobby.mAccounts.GetName(id),
                        .mStatus = isHere ? "Online" : "Offline"});
    }
    return list;
}

} // namespace LobbyServer

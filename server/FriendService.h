#pragma once
// The players' lists of friends.

#include "middleware/lobby/FriendsProtocol.h"
#include "server/Service.h"

namespace LobbyServer {

class FriendService : public HallService {
public:
    explicit FriendService(Lobby& lobby);

private:
    bool AddFriend(uint32_t other, uint32_t, const Nimbrel::String&);
    bool ClearRelationship(uint32_t other);
    Nimbrel::qVector<Nimbrel::FriendData> GetDetailedList(uint8_t relationship, bool);
};

} // namespace LobbyServer

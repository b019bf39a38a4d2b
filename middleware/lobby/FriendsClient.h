#pragma once

// The player's friends at the lobby. A list must have a place until the call is over.

#include "middleware/lobby/FriendsProtocol.h"
#include "middleware/lobby/ServiceClient.h"

namespace Nimbrel {

class FriendsClient : public ServiceClient {
public:
    FriendsClient() : ServiceClient(10) {}

    bool AddFriend(ProtocolCallContext& call, uint32_t principalID, uint32_t value, const String& text) {
        return mProtocol->Call(call, FriendsProtocol::kAddFriend, {}, principalID, value, text);
    }
    bool ClearRelationship(ProtocolCallContext& call, uint32_t principalID) {
        return mProtocol->Call(call, FriendsProtocol::kClearRelationship, {}, principalID);
    }
    bool GetDetailedList(ProtocolCallContext& call, uint8_t relationship, bool flag,
                         qVector<FriendData>* list) {
        return mProtocol->Call(call, FriendsProtocol::kGetDetailedList, {list}, relationship, flag);
    }
    bool GetDetailedFriends(ProtocolCallContext& call, qVector<FriendData>* list) {
        return GetDetailedList(call, FriendsProtocol::kFriends, false, list);
    }

private:
    bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }

    const Ref<ClientProtocol> mProtocol = MakeProtocol(FriendsProtocol::kID);
};

} // namespace Nimbrel

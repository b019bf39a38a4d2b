#pragma once

// The service that knows who is whose friend. Of methods that nobody calls, only the results are known.

#include "middleware/duplication/Protocol.h"

namespace Nimbrel {

struct FriendData {
    uint32_t mPrincipalID = 0;
    String mName;
    uint8_t mField3 = 0;
    uint32_t mField4 = 0;
    String mStatus; // "Offline", or anything else
};

namespace FriendsProtocol {

inline constexpr uint8_t kID = 20;

enum _Relationship : uint8_t {
    kFriends = 1,   // both have added the other
    kUnanswered = 2 // only the caller has
};

inline constexpr Method<1, Results<bool>(uint32_t, uint32_t, String)>
    kAddFriend;                                                         // a principal, 0 and no text
inline constexpr Method<7, Results<bool>(uint32_t)> kClearRelationship; // for both of them
inline constexpr Method<10, Results<qVector<FriendData>>(uint8_t, bool)> kGetDetailedList;

inline constexpr Method<2, Results<bool>()> kMethod2;
inline constexpr Method<3, Results<bool>()> kMethod3;
inline constexpr Method<4, Results<bool>()> kMethod4;
inline constexpr Method<5, Results<bool>()> kMethod5;
inline constexpr Method<6, Results<bool>()> kMethod6;
inline constexpr Method<8, Results<bool>()> kMethod8;
inline constexpr Method<9, Results<qVector<uint32_t>>()> kMethod9;

} // namespace FriendsProtocol

} // namespace Nimbrel

#pragma once

// The service that keeps a mailbox for every player, and the one that delivers messages: players call it to
// send one, and it calls them to hand one over. Of methods that nobody calls, only the results are known.

#include "middleware/duplication/Protocol.h"
#include "middleware/lobby/Records.h"

namespace Nimbrel {

namespace MessagingProtocol {

inline constexpr uint8_t kID = 23;

inline constexpr Method<3, Results<qVector<UserMessage>>(MessageRecipient, ResultRange)> kGetMessagesHeaders;
inline constexpr Method<5, Results<qVector<AnyObject>>(MessageRecipient, qVector<uint32_t>, bool)>
    kRetrieveMessages;
inline constexpr Method<6, Results<>(MessageRecipient, qVector<uint32_t>)> kDeleteMessages;

inline constexpr Method<1, Results<AnyObject, qVector<uint32_t>>()> kMethod1;
inline constexpr Method<2, Results<uint32_t>()> kMethod2;
inline constexpr Method<4, Results<qVector<AnyObject>>()> kMethod4;
inline constexpr Method<7, Results<uint32_t>()> kMethod7;

} // namespace MessagingProtocol

namespace MessageDeliveryProtocol {

inline constexpr uint8_t kID = 27;

inline constexpr Method<1, Results<>(AnyObject)> kDeliverMessage;

} // namespace MessageDeliveryProtocol

} // namespace Nimbrel

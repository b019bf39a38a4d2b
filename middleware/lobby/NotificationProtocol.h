#pragma once

// What the lobby tells a player without being asked.

#include "middleware/duplication/Protocol.h"
#include "middleware/lobby/Records.h"

namespace Nimbrel::NotificationProtocol {

inline constexpr uint8_t kID = 14;

inline constexpr Method<1, Results<>(NotificationEvent)> kProcessNotificationEvent;

} // namespace Nimbrel::NotificationProtocol

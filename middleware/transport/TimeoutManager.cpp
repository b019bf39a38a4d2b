#include "middleware/transport/TimeoutManager.h"

#include "middleware/transport/PRUDPEndPoint.h"

#include <algorithm>

namespace Nimbrel {

void TimeoutManager::SchedulePacketTimeout(PacketOut& packet) {
    CancelPacketTimeout(packet);
    packet.timeout.Start();
    mPackets.emplace(packet.timeout.GetAwaitedTime(), &packet);
}

void TimeoutManager::CancelPacketTimeout(PacketOut& packet) {
    const auto [first, last] = mPackets.equal_range(packet.timeout.GetAwaitedTime());
    const auto entry = std::find_if(first, last, [&](const auto& entry) { return entry.second == &packet; });
    if (entry != last) mPackets.erase(entry);
}

void TimeoutManager::ServicePacketTimeouts() {
    // A service may schedule and cancel others, so each round takes the earliest afresh.
    while (!mPackets.empty()) {
        const Ref<PacketOut> packet = mPackets.begin()->second;
        if (!packet->timeout.IsAwaited() && !packet->timeout.IsExpired()) return;
        mPackets.erase(mPackets.begin());
        packet->endPoint->ServiceTimeout(*packet);
    }
}

} // namespace Nimbrel

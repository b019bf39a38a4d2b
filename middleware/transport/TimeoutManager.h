#pragma once

// The timers of a stream: packets to be sent again unless somebody answers, and the pings of its connections.

#include "middleware/transport/Packet.h"

namespace Nimbrel {

class TimeoutManager {
public:
    void SchedulePacketTimeout(PacketOut& packet); // anew, if it is scheduled already
    void CancelPacketTimeout(PacketOut& packet);

    // Hands every packet whose time has come to its end point.
    void ServicePacketTimeouts();

private:
    qMultiMap<Time, Ref<PacketOut>> mPackets; // by awaited time
};

} // namespace Nimbrel

#pragma once

// What a transport has sent, received and lost.

#include "middleware/runtime/Counters.h"

namespace Nimbrel {

enum class TransportPerfCounterType {
    BitsSent,
    BitsReceived,
    PacketsSent, // whole datagrams, and so the next
    PacketsReceived,
    PacketsLost,
    UnreliablePacketsXmit,
    ReliablePacketsXmit,
    ReliablePacketsRexmit, // sent again
    RoutedPacketsXmit,     // by way of a relay
    RoutedBitsXmit,
    ForwardedPacketsXmit, // as a relay
    ForwardedBitsXmit
};

class TransportPerfCounters {
public:
    void Inc(TransportPerfCounterType type, int amount = 1);
    void CountDatagram(TransportPerfCounterType packets, TransportPerfCounterType bits, size_t bytes);
    const PerfCounter& operator[](TransportPerfCounterType type) const { return mCounters[size_t(type)]; }

private:
    const Time mNow = Time::GetTime();
    PerfCounter mCounters[12] = {
        {"bits sent", mNow},
        {"bits received", mNow},
        {"packets sent", mNow},
        {"packets received", mNow},
        {"packets lost", mNow},
        {"unreliable packets xmit", mNow},
        {"reliable packets xmit", mNow},
        {"reliable packets rexmit", mNow},
        {"Routed packets xmit", mNow},
        {"Routed bits xmit", mNow},
        {"Forwarded packets xmit", mNow},
        {"Forwarded bits xmit", mNow},
    };
};

} // namespace Nimbrel

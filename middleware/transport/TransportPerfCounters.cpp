#include "middleware/transport/TransportPerfCounters.h"

namespace Nimbrel {

void TransportPerfCounters::Inc(TransportPerfCounterType type, int amount) {
    mCounters[size_t(type)].Inc(uint32_t(amount), Time::GetTime());
}

void TransportPerfCounters::CountDatagram(TransportPerfCounterType packets, TransportPerfCounterType bits,
                                          size_t bytes) {
    constexpr size_t kHeaders = 28; // of IP and UDP
    Inc(packets);
    Inc(bits, int(bytes + kHeaders) * 8);
}

} // namespace Nimbrel

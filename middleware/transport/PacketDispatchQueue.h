#pragma once

// Received reliable packets that wait for those before them, so that each is delivered once and in order.

#include "middleware/transport/Packet.h"

namespace Nimbrel {

class PacketDispatchQueue {
public:
    // Whether the packet is near enough to the next expected one. No honest peer sends further ahead than its
    // window, and what waits here takes memory. One that is not accepted comes again.
    bool Accepts(SequenceId id) const { return id - mNextExpected <= (Packet::AreTooMany() ? 0 : kFarthest); }

    bool IsNew(SequenceId id) const;   // false for one that was delivered, waits already or is too far ahead
    bool Queue(PacketIn& packet);      // false unless it is new
    Ref<PacketIn> GetNextToDispatch(); // null until the next in order is here

private:
    static constexpr int kFarthest = 256;

    qDeque<Ref<PacketIn>> mPackets; // from the next expected on; null for one still missing
    SequenceId mNextExpected = 1;
};

} // namespace Nimbrel

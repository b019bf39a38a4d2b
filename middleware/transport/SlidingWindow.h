#pragma once

// The reliable packets that a connection's peer has not acknowledged yet. All are kept, but only those within
// a few of the oldest are let out.

#include "middleware/transport/Packet.h"

namespace Nimbrel {

class SlidingWindow {
public:
    static constexpr uint32_t kIds = 65536;

    explicit SlidingWindow(uint32_t size, uint32_t patience = kIds)
        : mWindowSize(size), mPatience(patience) {}

    // Gives the packet its sequence id. False when every id is taken; or when memory is short, and more
    // packets than this side's patience allows wait for the peer.
    bool Push(PacketOut& packet);

    // Lets the next one out for the first time; null while the window is full.
    PacketOut* GetNextToSend();

    // Null for an id that was acknowledged or never let out.
    PacketOut* GetPacket(SequenceId id) const;
    void Acknowledged(SequenceId id);

    bool DataPending() const { return mDataPackets > 0; }
    const qDeque<Ref<PacketOut>>& GetPackets() const { return mPackets; }

private:
    qDeque<Ref<PacketOut>> mPackets; // from the oldest on; null for one acknowledged before it
    SequenceId mOldest = 1;
    uint32_t mLetOut = 0; // how many of them
    uint32_t mDataPackets = 0;
    uint32_t mWindowSize, mPatience;
};

} // namespace Nimbrel

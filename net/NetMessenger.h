#pragma once
// Packs messages into packets and unpacks what arrives: one byte with the message's code, then its payload,
// numbers big-endian. A packet that is damaged, or that comes from a station which may not say such a thing,
// is dropped.

#include "net/NetMessage.h"

class NetMessenger {
public:
    // Only the session calls this; everybody else sends through it (net/NetSession.h).
    void DeliverMsg(unsigned station, const NetMessage& message, PacketType type);
    void DispatchMsg(unsigned sender, const void* packet, int size);
    void Poll();

    unsigned LastSender() const { return mLastSender; } // of the message being dispatched

private:
    unsigned mLastSender = 0;
};

extern NetMessenger TheNetMessenger;

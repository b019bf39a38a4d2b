#pragma once
// How consoles send each other packets: every station of a session has the broker, and a packet is a call of
// its one method at one other station. What arrives waits in the PacketQueue for the main thread.

#include "middleware/duplication/RootDO.h"
#include "middleware/runtime/Instance.h"

namespace Nimbrel {

extern DOHandle gMessageBroker; // the one that a session has

class MessageBroker : public RootDO {
public:
    static const DOFace kFace;

    static void CreateMessageBroker(); // for a new session

    // An unreliable packet may be lost, and is dropped when a later one has arrived before it. Without a
    // broker nothing is sent.
    enum Way { kReliable, kUnreliable };
    static void Send(DOHandle station, const Buffer& packet, Way way, bool voice);

private:
    void ProcessMessage(const Caller& caller, uint32_t sender, const Buffer& packet, uint32_t stamp);
    bool IsStale(uint32_t sender, uint32_t stamp);

    qMap<uint32_t, uint32_t> mLastStamps; // by station
};

// The packets that have arrived at this instance, from the thread that serves the middleware to the one that
// plays.
class PacketQueue : public PseudoSingleton<PacketQueue> {
public:
    struct Packet {
        uint32_t mSender; // a station's id
        Buffer mContent;
    };

    bool Add(Packet packet); // false when that station has too much waiting
    qDeque<Packet> TakeAll();

private:
    CriticalSection mLock;
    qDeque<Packet> mPackets;
    struct Backlog {
        uint32_t mPackets = 0;
        uint32_t mBytes = 0;
    };
    qMap<uint32_t, Backlog> mBacklogs; // by station
};

} // namespace Nimbrel

#pragma once
// The wire beneath the session: who the stations are, the clock that they share, and how bytes get from one
// to another. Whoever connects consoles provides itself; until then this console is alone, and nothing leaves
// it.

#include "game/GameHost.h"
#include "net/NetMessage.h"

class NetLink {
public:
    virtual ~NetLink() = default;

    // ---- The object that the stations of a session share. Making one may have to wait until the last is
    // gone.

    virtual bool HasSession() const { return false; }
    virtual bool OpenSession(bool /*own*/) { return true; } // once a frame until it answers true
    virtual void CloseSession() {}
    virtual bool IsMaster() const { return true; }
    virtual unsigned LocalStation() const { return 1; }
    virtual unsigned MasterStation() const { return 1; }
    virtual unsigned long long SessionTime() const { return 0; } // milliseconds, the same at every station
    virtual std::vector<unsigned> TakeDepartedStations() { return {}; }
    virtual void SetTimeouts(int /*connectionMs*/, int /*silenceMs*/) {}

    virtual void Wait() {} // while the main thread can't go on

    // ---- Packets

    virtual void Deliver(unsigned /*station*/, const void* /*packet*/, int /*size*/, PacketType,
                         bool /*voice*/) {}
    virtual void Poll() {}                        // hands what arrived to TheNetMessenger.DispatchMsg
    virtual void FlushStation(unsigned /*id*/) {} // drops what is still queued from there
};

extern Provided<NetLink> TheNetLink;

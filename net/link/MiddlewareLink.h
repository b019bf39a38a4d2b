#pragma once
// The wire beneath the game's session (net/NetLink.h), on the middleware. A thread of its own serves the
// middleware; in stepped time the main thread does, once a frame.
//
// Nothing of it exists before a server is known and the console counts as connected: play at one machine
// opens no port.

#include "core/Timer.h"
#include "middleware/transport/Network.h"
#include "net/NetLink.h"
#include "net/link/MessageBroker.h"
#include "net/link/NimbrelSession.h"

#include <memory>
#include <set>

namespace Nimbrel {
class ObjectThread;
}

class MiddlewareLink : public NetLink {
public:
    MiddlewareLink();
    ~MiddlewareLink() override; // says goodbye, if that doesn't take long

    bool HasSession() const override { return mSession != nullptr; }
    bool OpenSession(bool own) override;
    void CloseSession() override;
    bool IsMaster() const override;
    unsigned LocalStation() const override;
    unsigned MasterStation() const override;
    unsigned long long SessionTime() const override;
    std::vector<unsigned> TakeDepartedStations() override;
    void SetTimeouts(int connectionMs, int silenceMs) override;
    void Wait() override;

    void Deliver(unsigned station, const void* packet, int size, PacketType type, bool voice) override;
    void Poll() override;
    void FlushStation(unsigned id) override;

    bool CanBeJoined() const { return mSession && mSession->CanBeJoined(); }

    void LogBandwidth(bool log); // once a second, the bytes that packets had

private:
    // What runs from the first connection on.
    struct Service {
        Service();
        ~Service();

        Nimbrel::Network::Reference mNetwork;
        std::atomic<bool> mStop = false;
        std::unique_ptr<Nimbrel::ObjectThread> mThread; // null in stepped time
    };

    void Serve(); // in stepped time
    void ReportBandwidth();

    std::unique_ptr<Service> mService;
    Nimbrel::PacketQueue mPackets;
    std::unique_ptr<NimbrelSession> mSession;
    std::unique_ptr<NimbrelSession> mDeparting; // the one before
    Nimbrel::qDeque<Nimbrel::PacketQueue::Packet> mToDispatch;
    std::set<unsigned> mFlushed; // stations of this session that are not listened to any more

    bool mLogsBandwidth = false;
    Timer mBandwidthTimer;
    int mBytesIn = 0, mBytesOut = 0; // since the last report
};

#pragma once

// One side of the lobby's traffic: a stream, the connections over it and the broker for their remote calls.
// A player's is a ClientStreamManager; the lobby's own program derives one that serves everybody.

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/runtime/SystemSetting.h"
#include "middleware/transport/ConnectionManager.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/PRUDPStream.h"

#include <memory>

namespace Nimbrel {

class SecureStream;

class StreamManager : public RootObject, public EndPointEventHandler {
public:
    enum Flags : uint32_t {
        kAcceptsConnections = 1,
        kInsists = 2, // on the very port and stream id; otherwise others will do if they are taken
    };

    StreamManager(Stream::Type type, RootTransport* transport);
    ~StreamManager() override;

    // Opens the port; stream id 0 asks for any. Once.
    bool Initialize(uint16_t port, uint8_t streamID, uint32_t flags);

    // Lays secure connections over this one's stream, and lets only those connect who have a ticket for the
    // player.
    void AssociateSecureStream();

    PRUDPStream& GetStream() { return *mStream; }
    SecureStream* GetSecureStream() const { return mSecureStream.get(); } // null before
    ProtocolRequestBroker& GetProtocolRequestBroker() { return *mBroker; }
    ConnectionManager& GetConnectionManager() { return *mConnectionManager; }
    uint16_t GetPort() const { return mPort; } // the one that was bound

    // Waits for connections that are being made.
    void Terminate() { mConnectionManager->Terminate(); }
    bool IsTerminated() const { return mConnectionManager->IsTerminated(); }

    // Tells the peer of a connection that nobody wants any more.
    static void Leave(Ref<EndPoint> endPoint);

    // What players and servers need in common to understand each other; for the managers made from now on.
    static void SetSandboxAccessKey(const String& key);
    static const String& GetSandboxAccessKey();

    // Non-zero: the lobby keeps to a port of its own, which no other stream uses.
    static inline SystemSetting s_useDistinctPort{"UseDistinctPortForStreamManager", 0};

private:
    bool StartListen(uint16_t port);

    Network::Reference mNetwork;
    RootTransport& mTransport;
    std::unique_ptr<ProtocolRequestBroker> mBroker;
    std::unique_ptr<ConnectionManager> mConnectionManager;
    std::unique_ptr<PRUDPStream> mStream;
    std::unique_ptr<SecureStream> mSecureStream;
    bool mIsInitialized = false;
    uint16_t mPort = 0;
};

// A player's. Peers may connect, but only the servers of the login can ask anything of this station.
class ClientStreamManager : public StreamManager {
public:
    explicit ClientStreamManager(Stream::Type type) : StreamManager(type, nullptr) {}

    void Receive(EndPoint& endPoint, Buffer& message) override;
    void PeerDisconnected(EndPoint& endPoint) override;
    void FaultDetection(EndPoint& endPoint, uint32_t event) override;
};

} // namespace Nimbrel

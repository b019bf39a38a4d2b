#pragma once

// Connections that begin with a ticket: the one that connects proves who it is, and the one that accepts
// proves that the ticket was meant for it. It has no packets of its own; every connection runs over a plain
// one of the lobby's stream.

#include "middleware/lobby/AuthenticationClient.h"
#include "middleware/lobby/SecureConnectionClient.h"
#include "middleware/lobby/SecureEndPoint.h"
#include "middleware/transport/ConnectionOrientedStream.h"
#include "middleware/transport/Packet.h"

namespace Nimbrel {

class StreamManager;

class SecureStream : public ConnectionOrientedStream {
public:
    explicit SecureStream(StreamManager& streamManager);
    ~SecureStream() override;

    const char* GetURLType() const override { return "prudps"; }
    bool ResponsibleForURL(const StationURL& url) const override {
        return url.GetURLType() == StationURL::kPRUDPS;
    }

    using ConnectionOrientedStream::OpenEndPoint;
    Ref<EndPoint> OpenEndPoint(const StationURL& url) override;
    void CloseEndPoint(EndPoint& endPoint) override;

    // Connections are known by the names of those beneath.
    EndPoint* FindEndPointByCID(uint32_t id) const override;
    EndPoint* FindEndPointByPID(uint32_t id) const override;
    unsigned GetEndPointNumber() const override;

    qResult Send(const StationURL&, Ref<Buffer>) override;
    bool ReceiveIncomingPacket(uint16_t, uint8_t, PacketIn&) override { return false; }

    // The URLs by which others connect to this player: none before the login is complete.
    qVector<StationURL> GetLocalURLs() const;

    // Who may connect: whoever has a ticket for this player. For the connection manager.
    bool FilterIncomingConnection(const Buffer& request, Buffer& reply, EndPoint& endPoint);

    // ---- The login

    void SetCredentials(Credentials* credentials) { mCredentials = credentials; }
    Credentials* GetCredentials() const { return mCredentials.Get(); } // null before it

    StreamManager& GetStreamManager() { return mStreamManager; }
    AuthenticationClient& GetAuthenticationClient() { return mAuthenticationClient; }
    SecureConnectionClient& GetSecureConnectionClient() { return mSecureConnectionClient; }

private:
    StreamManager& mStreamManager;
    Ref<Credentials> mCredentials;
    AuthenticationClient mAuthenticationClient;
    SecureConnectionClient mSecureConnectionClient;
    qSet<SecureEndPoint*> mEndPoints;
};

} // namespace Nimbrel

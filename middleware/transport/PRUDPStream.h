#pragma once

// The connections of one kind of traffic: it owns their end points, answers stations that want to connect,
// and sends messages without a connection.

#include "middleware/transport/ConnectionOrientedStream.h"
#include "middleware/transport/PRUDPEndPoint.h"
#include "middleware/transport/TimeoutManager.h"
#include "middleware/transport/TransportSignatureGenerator.h"

namespace Nimbrel {

class PRUDPStream : public ConnectionOrientedStream {
public:
    // Without a transport: that of the current middleware instance.
    explicit PRUDPStream(Type type, RootTransport* transport = nullptr);
    ~PRUDPStream() override;

    bool StopListen() override; // and leaves every connection faulty
    const char* GetURLType() const override { return "prudp"; }
    bool ResponsibleForURL(const StationURL& url) const override;

    using ConnectionOrientedStream::OpenEndPoint;
    Ref<EndPoint> OpenEndPoint(const StationURL& url) override;
    void CloseEndPoint(EndPoint& endPoint) override;
    bool HasConnection(const InetAddress& station) const override;

    qResult Send(const StationURL& url, Ref<Buffer> message) override;
    qResult SendBroadcast(const StationURL& url, Ref<Buffer> message) override;

    // The local port of new connections and of messages; 0: the transport's default.
    void SetPreferredPortNumber(uint16_t port) { mPreferredPort = port; }
    uint16_t GetPreferredPortNumber() const;

    bool ReceiveIncomingPacket(uint16_t localPort, uint8_t peerStreamID, PacketIn& packet) override;
    void DoWork() override;

    // ---- For its end points

    bool Send(uint16_t localPort, uint8_t peerStreamID, PacketOut& packet);
    void ReleaseEndPoint(PRUDPEndPoint& endPoint); // if nobody needs it any more
    uint32_t ComputeSourceSignature(const InetAddress& address) const;

    // By which a peer tells a new connection from the one that it still believes in. Never 0.
    uint8_t NewSessionID();
    TimeoutManager& GetTimeoutManager() { return mTimeoutManager; }

private:
    using EndPointUniqueID = std::pair<InetAddress, uint8_t>; // the peer's address and stream id
    using EndPoints = qMap<EndPointUniqueID, PRUDPEndPoint*>;

    static EndPointUniqueID IDOf(const StationURL& url) { return {url.GetInetAddress(), url.GetStreamID()}; }
    PRUDPEndPoint* FindEndPoint(const InetAddress& address, uint8_t peerStreamID) const;
    PRUDPEndPoint* CreateEndPoint(const StationURL& url, uint16_t localPort);
    bool MakeRoomFor(const InetAddress& station);
    static bool EndOneOf(EndPoints::iterator first, EndPoints::iterator last);
    PRUDPEndPoint* ServiceConnectionRequest(const PacketIn& packet, uint16_t localPort, uint8_t peerStreamID);
    void ServiceUserMsg(const PacketIn& packet);
    void AnswerSyn(const PacketIn& packet, uint16_t localPort, uint8_t peerStreamID);
    void PurgeDeletedEndPoints();

    TimeoutManager mTimeoutManager;
    TransportSignatureGenerator mSignatureGenerator;
    EndPoints mEndPoints;
    qList<PRUDPEndPoint*> mReleasedEndPoints; // until nobody holds them
    uint16_t mPreferredPort = 0;
    uint8_t mLastSessionID =
        uint8_t(Time::GetTime().GetMilliseconds()); // another one each time the program runs
    Time mLastTimerService;
};

} // namespace Nimbrel

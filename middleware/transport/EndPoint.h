#pragma once

// One connection from this station to another. Whoever keeps a pointer to an end point holds a use of it,
// most simply as Ref<EndPoint>; the last use given back lets the connection go.

#include "middleware/runtime/Buffer.h"
#include "middleware/runtime/Time.h"
#include "middleware/transport/StationURL.h"

#include <functional>

namespace Nimbrel {

class ConnectionOrientedStream;
class EndPoint;

// Whom an end point tells what happens to it. The buffer may be kept, but not changed.
class EndPointEventHandler {
public:
    virtual ~EndPointEventHandler() = default;
    virtual void Receive(EndPoint& endPoint, Buffer& message) = 0;
    virtual void FaultDetection(EndPoint& endPoint, uint32_t event) = 0; // the peer is gone without a word
    virtual void PeerDisconnected(EndPoint& endPoint) = 0;

    // Whether a peer's connection may end when there are too many, and another station asks for one.
    virtual bool GivesWay(const EndPoint&) const { return false; }
};

class EndPoint : public RootObject {
public:
    enum _ConnectionState { NotConnected, Connecting, Connected, Disconnecting, Faulty };

    // How to send.
    static constexpr uint32_t kReliable = 1; // whole, once and in order
    static constexpr uint32_t kMark = 2;     // a flag that travels along
    static constexpr uint32_t kSendNow = 8;  // does not wait to share a datagram

    static constexpr uint32_t kPeerIsSilent = 2; // the event of FaultDetection

    using Callback = std::function<void(EndPoint& endPoint, qResult result)>;

    EndPoint(ConnectionOrientedStream* stream, const StationURL& url) : mStream(stream), mURL(url) {}
    virtual ~EndPoint();
    EndPoint(const EndPoint&) = delete;
    EndPoint& operator=(const EndPoint&) = delete;

    ConnectionOrientedStream* GetStream() const { return mStream; }
    const StationURL& GetURL() const { return mURL; } // the peer's
    virtual EndPoint* GetPlainEndPoint() { return this; } // on which its messages and faults arrive

    // ---- Holding it

    void Open();
    void Close();
    bool IsInUse() const { return mUseCount > 0; }
    void AcquireRef() { Open(); }
    void ReleaseRef() { Close(); }

    // ---- State. One that accepted its peer's connection is not Connected itself, but can send all the same.

    virtual _ConnectionState GetConnectionState() const = 0;
    virtual void SetConnectionState(_ConnectionState state) = 0;
    bool IsNotConnected() const { return GetConnectionState() == NotConnected; }
    bool IsConnecting() const { return GetConnectionState() == Connecting; }
    bool IsConnected() const { return GetConnectionState() == Connected; }
    bool IsDisconnecting() const { return GetConnectionState() == Disconnecting; }
    bool IsFaulty() const { return GetConnectionState() == Faulty; }

    virtual bool PeerIsConnected() const = 0;
    bool PeerIsDisconnected() const { return !PeerIsConnected(); }
    virtual void SetPeerConnected() = 0;
    virtual void SetPeerDisconnected() = 0;

    // ---- Connecting. With a callback these return at once and it tells the outcome; without one they wait,
    // and serve the network meanwhile. The request is what the peer decides by; its answer goes into the
    // reply.

    virtual qResult _Connect(Ref<Buffer> request, Ref<Buffer> reply, Callback callback, uint32_t timeout) = 0;
    virtual qResult _Disconnect(Callback callback, uint32_t timeout) = 0;

    // Keeps the buffer: nobody may change it afterwards.
    virtual qResult _Send(Ref<Buffer> message, uint32_t options) = 0;

    // Refuses a second handler.
    virtual qResult RegisterEventHandler(EndPointEventHandler* handler);

    // ---- Watching the peer, in milliseconds

    virtual uint32_t GetKeepAliveTimeout() const = 0; // silence after which it is asked for a sign of life
    virtual void SetKeepAliveTimeout(uint32_t timeout) = 0;
    void DisableKeepAlive() { SetKeepAliveTimeout(Time::kForever); }
    virtual uint32_t GetMaxSilenceTime() const = 0; // silence after which it counts as gone
    virtual void SetMaxSilenceTime(uint32_t time) = 0;
    virtual uint32_t GetRTT() const = 0; // of the last packet there and back
    virtual uint32_t GetRTTAverage() const = 0;
    virtual void SignalFaultEvent(uint32_t, bool) {}

    // ---- Names by which the stream finds it; 0: none

    uint32_t GetConnectionID() const { return mConnectionID; }
    void SetConnectionID(uint32_t id);
    uint32_t GetPrincipalID() const { return mPrincipalID; }
    void SetPrincipalID(uint32_t id);

    // For whoever owns the connection.
    void* GetUserContext() const { return mUserContext; }
    void SetUserContext(void* context) { mUserContext = context; }

protected:
    EndPointEventHandler* GetEventHandler() const { return mEventHandler; }

private:
    friend class ConnectionOrientedStream;

    ConnectionOrientedStream* mStream; // null once that is gone
    StationURL mURL;
    EndPointEventHandler* mEventHandler = nullptr;
    uint32_t mConnectionID = 0;
    uint32_t mPrincipalID = 0;
    uint32_t mUseCount = 0;
    void* mUserContext = nullptr;
};

} // namespace Nimbrel

#pragma once

// A stream whose traffic belongs to connections. It owns their end points, and finds them again by the names
// that were given to them.

#include "middleware/runtime/Instance.h"
#include "middleware/transport/EndPoint.h"
#include "middleware/transport/Stream.h"

namespace Nimbrel {

class RootTransport;
class TransportEventHandler;

class ConnectionOrientedStream : public Stream {
public:
    // A stream without a transport lays its connections over another one's.
    ConnectionOrientedStream(Type type, RootTransport* transport);
    ~ConnectionOrientedStream() override;

    RootTransport* GetTransport() const { return mTransport; }

    // Takes the packets for a stream id; 0 asks for any free one. It opens no port: that is for whoever owns
    // the stream to do.
    virtual bool StartListen(uint8_t id = 0);
    virtual bool StopListen();
    uint8_t GetStreamID() const { return mStreamID; } // 0: does not listen

    // Refuses a second handler.
    qResult RegisterEventHandler(TransportEventHandler* handler);

    virtual const char* GetURLType() const = 0; // the scheme that it serves
    virtual bool ResponsibleForURL(const StationURL& url) const = 0;

    // ---- End points

    // The one for that peer, if need be a new one; null for an invalid URL.
    virtual Ref<EndPoint> OpenEndPoint(const StationURL& url) = 0;
    Ref<EndPoint> OpenEndPoint(uint32_t connectionID) { return FindEndPointByCID(connectionID); }

    // A use of it was given back. If that was the last, the end point can go.
    virtual void CloseEndPoint(EndPoint& endPoint) = 0;

    // The first that bears the name, or null.
    virtual EndPoint* FindEndPointByCID(uint32_t id) const { return mConnectionIDs.Find(id); }
    virtual EndPoint* FindEndPointByPID(uint32_t id) const { return mPrincipalIDs.Find(id); }
    virtual unsigned GetEndPointNumber() const { return mConnectionIDs.GetSize(); }
    virtual bool HasConnection(const InetAddress&) const { return false; }

    // ---- Messages without a connection

    virtual qResult Send(const StationURL&, Ref<Buffer>) { return qResult::kNotImplemented; }
    virtual qResult SendBroadcast(const StationURL&, Ref<Buffer>) { return qResult::kNotImplemented; }

protected:
    TransportEventHandler* GetEventHandler() const { return mEventHandler; }

    // For an end point that somebody still holds when the stream goes: it deletes itself when they let go.
    static void Abandon(EndPoint& endPoint);

private:
    friend EndPoint;

    class EndPointNames {
    public:
        EndPoint* Find(uint32_t id) const;
        unsigned GetSize() const { return unsigned(mEndPoints.size()); }
        void Rename(EndPoint& endPoint, uint32_t from, uint32_t to); // 0: no name

    private:
        qMultiMap<uint32_t, EndPoint*> mEndPoints;
    };

    const uint32_t mContext = InstanceControl::GetCurrentContext();
    TransportEventHandler* mEventHandler = nullptr;
    RootTransport* mTransport;
    uint8_t mStreamID = 0;
    EndPointNames mConnectionIDs, mPrincipalIDs;
};

// Where a connection manager finds the stream for a URL: the first that serves it.
class StreamTable {
public:
    void AttachStream(ConnectionOrientedStream& stream) { mStreams.push_back(&stream); }
    ConnectionOrientedStream* FindStream(const StationURL& url) const;
    ConnectionOrientedStream* FindStream(const char* urlType) const; // in small or capital letters
    bool HasConnection(const InetAddress& station) const;            // over any of them

private:
    qVector<ConnectionOrientedStream*> mStreams;
};

} // namespace Nimbrel

#pragma once

// Opens connections to stations, over whichever of its streams serves a URL, and decides who may connect to
// this one.
//
//     Ref<EndPoint> endPoint;
//     CallContext call;
//     manager.Connect(call, "prudp:/address=10.0.0.2;port=9103;sid=1", &endPoint, 30000);

#include "middleware/runtime/CallContext.h"
#include "middleware/transport/ConnectionOrientedStream.h"
#include "middleware/transport/TransportEventHandler.h"

#include <span>

namespace Nimbrel {

class ConnectionManager : public RootObject, public TransportEventHandler {
public:
    // The handler will hear of every connection, made or accepted.
    ConnectionManager(EndPointEventHandler& handler, bool tryDirectConnection, bool tryRouting);
    ~ConnectionManager() override;

    void AttachStream(ConnectionOrientedStream& stream);

    // ---- Connecting

    // Tries a station's URLs one after the other, for a share of the time each. The end point is there once
    // the call has succeeded; until then its place must stay. False, with nothing begun, if the call is in
    // use.
    bool ConnectImpl(CallContext& call, Ref<Buffer> request, Ref<Buffer> reply,
                     std::span<const StationURL> urls, Ref<EndPoint>* endPoint, uint32_t timeout);
    bool Connect(CallContext& call, const StationURL& url, Ref<EndPoint>* endPoint, uint32_t timeout);

    // Takes the end point over and closes it when the call ends. False if the disconnection could not start:
    // then the call has failed, and the end point is still the caller's.
    bool Disconnect(CallContext& call, Ref<EndPoint>& endPoint);

    // The end point for a URL, still unconnected; null when no stream serves it.
    Ref<EndPoint> OpenEndPoint(const StationURL& url);

    // ---- Being connected to

    void SetAcceptConnections(bool accept) { mAcceptsConnections = accept; } // it does not at first

    // Says whether a station may connect, and writes the answer to its request.
    using ConnectionFilter = std::function<bool(const Buffer& request, Buffer& reply, EndPoint& endPoint)>;
    void RegisterConnectionFilter(ConnectionFilter filter) { mConnectionFilter = std::move(filter); }

    bool ConnectionRequest(ConnectionOrientedStream& stream, const StationURL& url, Buffer& request,
                           EndPoint& endPoint) override;

    // ---- Routing, for stations that cannot reach each other

    void SetRouterAddress(const InetAddress& address);
    void ConfigureEndPointForRouting(EndPoint& endPoint);
    StationURL ConstructAndAssociateRoutingURL(uint16_t routingID, StationURL url);

    // ---- The end. It comes once no connection is being made any more; those under way are cancelled.

    void Terminate() { mComponent->Terminate(); }
    bool IsTerminated() const { return mComponent->GetState() == SystemComponent::Terminated; }
    bool IsTerminating() const { return mComponent->IsTerminating(); }

protected:
    // Replaces the request by the answer to it.
    virtual bool FilterConnectionRequest(ConnectionOrientedStream& stream, const StationURL& url,
                                         Buffer& request, EndPoint& endPoint);

    uint32_t GetInstanceContext() const { return mInstanceContext; }

private:
    friend class JobConnectEndPoint;

    uint32_t mInstanceContext;
    Ref<SystemComponent> mComponent = MakeRef<SystemComponent>("ConnectionManager");
    EndPointEventHandler& mEndPointHandler;
    StreamTable mStreams;
    ConnectionFilter mConnectionFilter;
    InetAddress mRouterAddress;
    const bool mTriesDirectConnection, mTriesRouting;
    bool mAcceptsConnections = false;
};

} // namespace Nimbrel

#include "middleware/transport/ConnectionManager.h"

#include "middleware/runtime/Instance.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/transport/JobConnectEndPoint.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/Router.h"

namespace Nimbrel {

ConnectionManager::ConnectionManager(EndPointEventHandler& handler, bool tryDirectConnection, bool tryRouting)
    : mInstanceContext(InstanceControl::GetCurrentContext()), mEndPointHandler(handler),
      mTriesDirectConnection(tryDirectConnection), mTriesRouting(tryRouting) {
    mComponent->Initialize();
    if (!tryRouting) return;
    Router& router = RootTransport::GetInstance()->GetRouter();
    router.EnableRouting(true);
    router.SetTrust([this](const InetAddress& station) {
        return station == mRouterAddress || mStreams.HasConnection(station);
    });
}

// Jobs that still connect keep the component, and see that the manager is gone.
ConnectionManager::~ConnectionManager() {
    Terminate();
    if (mTriesRouting) RootTransport::GetInstance()->GetRouter().SetTrust(nullptr);
}

void ConnectionManager::AttachStream(ConnectionOrientedStream& stream) {
    stream.RegisterEventHandler(this);
    mStreams.AttachStream(stream);
}

// ---- Connecting

bool ConnectionManager::ConnectImpl(CallContext& call, Ref<Buffer> request, Ref<Buffer> reply,
                                    std::span<const StationURL> urls, Ref<EndPoint>* endPoint,
                                    uint32_t timeout) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;
    Scheduler::GetInstance()->Queue(MakeRef<JobConnectEndPoint>(*this, call, std::move(request),
                                                                std::move(reply), urls, endPoint, timeout));
    return true;
}

bool ConnectionManager::Connect(CallContext& call, const StationURL& url, Ref<EndPoint>* endPoint,
                                uint32_t timeout) {
    return ConnectImpl(call, nullptr, nullptr, {&url, 1}, endPoint, timeout);
}

bool ConnectionManager::Disconnect(CallContext& call, Ref<EndPoint>& endPoint) {
    constexpr uint32_t kTimeout = 5000;
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;

    const qResult started = endPoint->_Disconnect(
        [id = call.GetIdentifier(), endPoint](EndPoint&, qResult result) {
            CallContext* call = CallContextRegister::GetInstance()->GetCallContext(id);
            if (!call) return;
            if (result)
                call->SignalSuccess(result);
            else
                call->SignalFailure(result);
        },
        kTimeout);
    if (!started) {
        call.SignalFailure(started);
        return false;
    }
    endPoint = nullptr;
    return true;
}

Ref<EndPoint> ConnectionManager::OpenEndPoint(const StationURL& url) {
    ConnectionOrientedStream* stream = mStreams.FindStream(url);
    Ref<EndPoint> endPoint = stream ? stream->OpenEndPoint(url) : nullptr;
    // One that the peer has opened has the handler already.
    if (endPoint) endPoint->RegisterEventHandler(&mEndPointHandler);
    return endPoint;
}

// ---- Being connected to

bool ConnectionManager::ConnectionRequest(ConnectionOrientedStream& stream, const StationURL& url,
                                          Buffer& request, EndPoint& endPoint) {
    const ContextScope context(mInstanceContext);
    if (!mAcceptsConnections || !FilterConnectionRequest(stream, url, request, endPoint)) return false;
    endPoint.RegisterEventHandler(&mEndPointHandler);
    return true;
}

bool ConnectionManager::FilterConnectionRequest(ConnectionOrientedStream&, const StationURL&, Buffer& request,
                                                EndPoint& endPoint) {
    if (!mConnectionFilter) return true;
    const auto reply = MakeRef<Buffer>();
    if (!mConnectionFilter(request, *reply, endPoint)) return false;
    request = *reply;
    return true;
}

// ---- Routing

void ConnectionManager::SetRouterAddress(const InetAddress& address) {
    if (mTriesRouting) mRouterAddress = address;
}

// The relay keeps the way open, and the peer behind it may be silent for as long as it likes.
void ConnectionManager::ConfigureEndPointForRouting(EndPoint& endPoint) {
    if (mRouterAddress.GetAddress() == 0) return;
    endPoint.SetMaxSilenceTime(Time::kForever);
    endPoint.DisableKeepAlive();
    RootTransport::GetInstance()->GetRouter().AddRelay(endPoint.GetURL().GetInetAddress(), mRouterAddress,
                                                       true);
}

StationURL ConnectionManager::ConstructAndAssociateRoutingURL(uint16_t routingID, StationURL url) {
    Router& router = RootTransport::GetInstance()->GetRouter();
    url.SetInetAddress(router.ConstructAndAssociateRoutingAddress(routingID, url.GetInetAddress()));
    return url;
}

} // namespace Nimbrel

#include "middleware/transport/ConnectionOrientedStream.h"

#include "middleware/transport/Network.h"
#include "middleware/transport/RootTransport.h"

#include <algorithm>
#include <strings.h>

namespace Nimbrel {

ConnectionOrientedStream::ConnectionOrientedStream(Type type, RootTransport* transport)
    : Stream(type), mTransport(transport) {
    Network::AcquireInstance();
}

ConnectionOrientedStream::~ConnectionOrientedStream() {
    const ContextScope scope(mContext);
    Network::ReleaseInstance();
}

bool ConnectionOrientedStream::StartListen(uint8_t id) {
    mStreamID = mTransport->GetStreamManager().RegisterStream(*this, id);
    return mStreamID != 0;
}

bool ConnectionOrientedStream::StopListen() {
    return mTransport->GetStreamManager().UnregisterStream(GetType(), std::exchange(mStreamID, 0));
}

qResult ConnectionOrientedStream::RegisterEventHandler(TransportEventHandler* handler) {
    if (mEventHandler) return qResult::kAlreadyRegistered;
    mEventHandler = handler;
    return qResult::kSuccess;
}

void ConnectionOrientedStream::Abandon(EndPoint& endPoint) {
    endPoint.SetConnectionID(0);
    endPoint.SetPrincipalID(0);
    endPoint.mStream = nullptr;
}

// ---- Names

EndPoint* ConnectionOrientedStream::EndPointNames::Find(uint32_t id) const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto first = mEndPoints.lower_bound(id);
    return first != mEndPoints.end() && first->first == id ? first->second : nullptr;
}

void ConnectionOrientedStream::EndPointNames::Rename(EndPoint& endPoint, uint32_t from, uint32_t to) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto [first, last] = mEndPoints.equal_range(from);
    const auto old = std::find_if(first, last, [&](const auto& entry) { return entry.second == &endPoint; });
    if (old != last) mEndPoints.erase(old);
    if (to != 0) mEndPoints.emplace(to, &endPoint);
}

ConnectionOrientedStream* StreamTable::FindStream(const StationURL& url) const {
    const auto found =
        std::ranges::find_if(mStreams, [&](const auto* s) { return s->ResponsibleForURL(url); });
    return found != mStreams.end() ? *found : nullptr;
}

ConnectionOrientedStream* StreamTable::FindStream(const char* urlType) const {
    const auto found = std::ranges::find_if(
        mStreams, [&](const auto* s) { return strcasecmp(s->GetURLType(), urlType) == 0; });
    return found != mStreams.end() ? *found : nullptr;
}

bool StreamTable::HasConnection(const InetAddress& station) const {
    return std::ranges::any_of(mStreams, [&](const auto* stream) { return stream->HasConnection(station); });
}

} // namespace Nimbrel

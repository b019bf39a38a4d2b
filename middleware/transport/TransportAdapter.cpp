#include "middleware/transport/TransportAdapter.h"

#include "middleware/runtime/Socket.h"
#include "middleware/transport/StationContactInfo.h"

#include <algorithm>

namespace Nimbrel {

namespace {

TransportAdapter gDefault;

} // namespace

TransportAdapter* TransportAdapter::s_pTransportAdapter = &gDefault;

// The loopback interface is for those that have no other.
qVector<StationURL> TransportAdapter::GetLocalURLs() {
    const qVector<InterfaceInfo> interfaces = SocketDriver::GetInstance().GetInterfaces();
    const bool hasOthers =
        std::ranges::any_of(interfaces, [](const auto& each) { return !each.mIsLoopback; });
    qVector<StationURL> urls;
    for (const InterfaceInfo& each : interfaces) {
        if (each.mIsLoopback && (hasOthers || !urls.empty())) continue;
        urls.emplace_back().SetInetAddress(InetAddress(each.mAddress, 0));
    }
    return urls;
}

void TransportAdapter::ResolveAddress(CallContext& call, StationURL&) {
    if (call.InitiateCall()) call.SignalSuccess();
}

void TransportAdapter::SortAndFilterTargetURLs(std::span<const StationURL> local,
                                               qVector<StationURL>& target) {
    StationContactInfo station(target);
    StationContactInfo(local).SortAndFilterTarget(station);
    target = station.GetURLs();
}

} // namespace Nimbrel

#include "middleware/transport/Router.h"

#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

namespace {

constexpr uint32_t kRoutingAddress = 0xFF000000; // 255.0.0.0
constexpr uint32_t kHeaderSize = 6;

} // namespace

void Router::EnableRouting(bool enable) {
    if (enable == mIsEnabled) return;
    mIsEnabled = enable;
    TransportStreamManager& streams = mTransport.GetStreamManager();
    if (enable)
        streams.RegisterStream(*this, kStreamID);
    else
        streams.UnregisterStream(kRouting, kStreamID);
}

// ---- The way to others

bool Router::AddRelay(const InetAddress& destination, const InetAddress& relay, bool replace) {
    if (relay.GetAddress() == 0 || relay == destination) return false;
    const auto [entry, isNew] = mRelays.try_emplace(destination, relay);
    if (!isNew && replace) entry->second = relay;
    return isNew || replace;
}

bool Router::ShouldRoute(const InetAddress& destination) const {
    return mIsEnabled && mRelays.contains(destination);
}

bool Router::RouteMessage(const Buffer& datagram, const InetAddress& destination, uint16_t localPort) {
    const auto relay = mRelays.find(destination);
    if (relay == mRelays.end()) return false;
    mTransport.GetPerfCounters().CountDatagram(TransportPerfCounterType::RoutedPacketsXmit,
                                               TransportPerfCounterType::RoutedBitsXmit,
                                               datagram.GetContentSize());
    return Send(Packet::ROUTE, datagram.GetContent(), destination, relay->second, localPort, true);
}

InetAddress Router::ConstructAndAssociateRoutingAddress(uint16_t routingID, const InetAddress& real) {
    mAddresses[routingID] = real;
    mRoutingIDs[real] = routingID;
    return InetAddress(kRoutingAddress, routingID);
}

bool Router::Send(Packet::Type type, std::span<const uint8_t> datagram, const InetAddress& named,
                  const InetAddress& to, uint16_t localPort, bool defer) {
    ByteStream payload;
    payload << named.GetAddress() << named.GetPortNumber();
    payload.AppendRaw(datagram.data(), uint32_t(datagram.size()));
    auto packet = MakeRef<PacketOut>(nullptr, type, 0, &payload.GetBuffer());
    packet->address = to;
    return mTransport.Send(localPort, kRouting, kStreamID, kStreamID, *packet, defer);
}

// ---- What comes through relays, or asks this station to be one

bool Router::ReceiveIncomingPacket(uint16_t, uint8_t, PacketIn& packet) {
    constexpr uint32_t kNothingBelow = 12; // no datagram is that short
    if (packet.payload->GetContentSize() <= kNothingBelow || !mTrusts || !mTrusts(packet.address))
        return false;

    ByteStream payload(packet.payload);
    const auto address = payload.Extract<uint32_t>();
    const InetAddress named(address, payload.Extract<uint16_t>());
    const auto datagram = packet.payload->GetContent().subspan(kHeaderSize);
    return packet.GetType() == Packet::DATA ? Deliver(datagram, named, packet)
                                            : Forward(datagram, named, packet);
}

bool Router::Deliver(std::span<const uint8_t> datagram, const InetAddress& from, const PacketIn& packet) {
    const bool isNewWay = AddRelay(from, packet.address, false); // answers go back as they came
    if (mTransport.Receive(packet.localPort, datagram, from)) return true;
    if (isNewWay) mRelays.erase(from);
    return false;
}

bool Router::Forward(std::span<const uint8_t> datagram, InetAddress to, const PacketIn& packet) {
    InetAddress from = packet.address;
    if (to.GetAddress() == kRoutingAddress) {
        const auto destination = mAddresses.find(to.GetPortNumber());
        const auto source = mRoutingIDs.find(from);
        if (destination == mAddresses.end() || source == mRoutingIDs.end()) return false;
        to = destination->second;
        from = InetAddress(kRoutingAddress, source->second);
    }
    if (!mTrusts(to)) return false;
    mTransport.GetPerfCounters().CountDatagram(TransportPerfCounterType::ForwardedPacketsXmit,
                                               TransportPerfCounterType::ForwardedBitsXmit, datagram.size());
    return Send(Packet::DATA, datagram, from, to, packet.localPort, false);
}

} // namespace Nimbrel

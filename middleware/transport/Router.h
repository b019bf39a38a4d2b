#pragma once

// Carries datagrams between stations that cannot reach each other, by way of one that both can reach: the
// relay. A datagram travels whole, behind the address (4) and port (2) of the other side: in a ROUTE packet
// to the relay, which names where it goes, and from there in a DATA packet, which names where it comes from.
//
// A relay could forward for anybody to anywhere, and anybody could claim to be one. So a router deals only
// with stations that somebody vouches for: the connection manager, for those it has a connection with.

#include "middleware/runtime/InetAddress.h"
#include "middleware/transport/Packet.h"

#include <functional>

namespace Nimbrel {

class RootTransport;

class Router : public Stream {
public:
    static constexpr uint32_t kOverhead = 18; // what stands around a datagram on its way

    explicit Router(RootTransport& transport) : Stream(kRouting), mTransport(transport) {}
    ~Router() override { EnableRouting(false); }

    void EnableRouting(bool enable);

    using Trust = std::function<bool(const InetAddress& station)>;
    void SetTrust(Trust trust) { mTrusts = std::move(trust); }

    // ---- The way to others

    // Refuses a station as its own relay, and a second relay unless it may replace the first.
    bool AddRelay(const InetAddress& destination, const InetAddress& relay, bool replace);
    bool ShouldRoute(const InetAddress& destination) const;
    bool RouteMessage(const Buffer& datagram, const InetAddress& destination, uint16_t localPort);

    // A station that has no address of its own here is known by a number: 255.0.0.0, at that port.
    InetAddress ConstructAndAssociateRoutingAddress(uint16_t routingID, const InetAddress& real);

    bool ReceiveIncomingPacket(uint16_t localPort, uint8_t peerStreamID, PacketIn& packet) override;

private:
    static constexpr uint8_t kStreamID = 1;

    bool Send(Packet::Type type, std::span<const uint8_t> datagram, const InetAddress& named,
              const InetAddress& to, uint16_t localPort, bool defer);
    bool Deliver(std::span<const uint8_t> datagram, const InetAddress& from, const PacketIn& packet);
    bool Forward(std::span<const uint8_t> datagram, InetAddress to, const PacketIn& packet);

    RootTransport& mTransport;
    Trust mTrusts;
    bool mIsEnabled = false;
    qMap<InetAddress, InetAddress> mRelays; // by destination
    qMap<uint16_t, InetAddress> mAddresses; // by routing id
    qMap<InetAddress, uint16_t> mRoutingIDs;
};

} // namespace Nimbrel

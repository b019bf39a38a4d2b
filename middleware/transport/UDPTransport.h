#pragma once

// Carries the middleware's packets over UDP. Those that wait for the same peer share a datagram, where their
// kind of stream allows it. Every dispatch of the scheduler does one round: what has arrived goes to its
// stream, streams do what is due, and what they sent leaves.

#include "middleware/runtime/Job.h"
#include "middleware/runtime/Socket.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/Router.h"

#include <map>
#include <memory>

namespace Nimbrel {

class UDPTransport : public RootTransport {
public:
    UDPTransport();
    ~UDPTransport() override;

    bool StartListen(uint16_t port, uint16_t* boundPort, bool publish, uint32_t trafficType) override;
    bool StopListen(uint16_t port) override;
    unsigned GetNbListeningPorts() const override { return unsigned(mSockets.size()); }
    uint16_t GetDefaultLocalPort() const override { return mDefaultLocalPort; }

    bool Send(uint16_t localPort, Stream::Type type, uint8_t sourceID, uint8_t destinationID,
              PacketOut& packet, bool defer) override;
    qResult Send(const StationURL& url, Ref<Buffer> message) override;
    bool Receive(uint16_t localPort, std::span<const uint8_t> datagram, const InetAddress& sender) override;

    Router& GetRouter() override { return mRouter; }

private:
    using Datagram = NetworkEmulator::Datagram;

    // One local port.
    struct QueuingSocket {
        QueuingSocket(std::unique_ptr<Socket> socket, uint32_t trafficType, RootTransport& transport)
            : socket(std::move(socket)), trafficType(trafficType),
              outgoing(transport.GetOutputEmulationDevice()), incoming(transport.GetInputEmulationDevice()) {}

        std::unique_ptr<Socket> socket;
        const uint32_t trafficType;
        int listeners = 1;
        bool isPublished = false;
        std::optional<Datagram> next; // stays while the network has no room for it
        NetworkEmulator outgoing, incoming;
    };

    QueuingSocket* FindSocket(uint16_t port);
    bool Bind(uint16_t& port, uint32_t trafficType);
    void Publish(uint16_t port);

    void DoWork();
    bool ReceiveDatagrams();
    void DeliverIncoming();

    void Queue(PacketOut& packet, uint16_t localPort);
    void DeliverOutgoing();
    Ref<Buffer> TakeDatagram(uint32_t longest);
    void Transmit(QueuingSocket& socket, Datagram datagram);
    void Flush(QueuingSocket& socket);

    Router mRouter{*this};
    std::map<uint16_t, QueuingSocket> mSockets; // by port
    uint16_t mDefaultLocalPort = 0;
    qDeque<Ref<PacketIn>> mIncoming;
    qDeque<Ref<PacketOut>> mOutgoing;
    bool mIsWorking = false;
    Ref<Job> mJob; // a round with every dispatch
};

} // namespace Nimbrel

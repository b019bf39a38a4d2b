#pragma once

// What streams and connections need of the transport beneath them.

#include "middleware/runtime/Result.h"
#include "middleware/transport/NetworkEmulator.h"
#include "middleware/transport/Packet.h"
#include "middleware/transport/TransportPerfCounters.h"

#include <span>

namespace Nimbrel {

class Router;
class StationURL;

class RootTransport : public RootObject {
public:
    static constexpr uint32_t kMaxDatagramSize = 1000;

    static constexpr uint16_t GetWellKnownPortNumber() { return 9103; } // where stations expect each other
    static inline uint32_t s_uiDefaultConnectionTimeout = 30000;        // milliseconds

    virtual ~RootTransport() = default;

    // That of the current middleware instance, or null.
    static RootTransport* GetInstance();

    // ---- Ports. Port 0 asks for any. A port that several listen on is open until the last of them stops.
    // One that is published becomes part of the station's URLs, and the port from which streams send by
    // default.

    virtual bool StartListen(uint16_t port, uint16_t* boundPort, bool publish, uint32_t trafficType) = 0;
    virtual bool StopListen(uint16_t port) = 0;
    virtual unsigned GetNbListeningPorts() const = 0;
    virtual uint16_t GetDefaultLocalPort() const = 0; // 0: there is none

    // ---- Packets

    // From a stream to one of the same kind. A deferred packet leaves with the next round.
    virtual bool Send(uint16_t localPort, Stream::Type type, uint8_t sourceID, uint8_t destinationID,
                      PacketOut& packet, bool defer) = 0;

    // A bare datagram, to a URL of the scheme "udp".
    virtual qResult Send(const StationURL& url, Ref<Buffer> message) = 0;

    // As if the datagram had arrived at that port. False when there is no packet in it.
    virtual bool Receive(uint16_t localPort, std::span<const uint8_t> datagram,
                         const InetAddress& sender) = 0;

    virtual Router& GetRouter() = 0;
    TransportStreamManager& GetStreamManager() { return mStreamManager; }

    // ---- Watching it, and making it worse

    static uint32_t GetPacketQueueSize() {
        return uint32_t(Packet::GetQuantity().GetCurrent());
    } // all packets
    static uint32_t GetEstimatedPacketQueueMemoryUsage() { return GetPacketQueueSize() * 1292; }
    TransportPerfCounters& GetPerfCounters() { return mPerfCounters; }
    EmulationDevice& GetOutputEmulationDevice() { return mOutputDevice; }
    EmulationDevice& GetInputEmulationDevice() { return mInputDevice; }

private:
    TransportStreamManager mStreamManager;
    TransportPerfCounters mPerfCounters;
    EmulationDevice mOutputDevice, mInputDevice;
};

} // namespace Nimbrel

#pragma once

// One UDP port serves many streams. A packet names its stream by a virtual port: the kind of traffic and a
// number within that kind.

#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/String.h"
#include "middleware/runtime/Time.h"

#include <array>

namespace Nimbrel {

class CompressionAlgorithm;
class EncryptionAlgorithm;
class PacketIn;
struct StreamSettings;

class Stream : public RootObject {
public:
    // The numbers go on the wire.
    enum Type : uint8_t {
        kDO = 1,           // duplicated objects, and remote calls between stations
        kSQAuthentication, // the lobby's login
        kSQSecure,         // the lobby's services
        kSandBoxMgmt,
        kNAT,              // probes through address translators
        kSessionDiscovery, // on the local network
        kNATEcho,
        kRouting,
        kTypes
    };

    explicit Stream(Type type) : mType(type) {}
    virtual ~Stream() = default;
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    Type GetType() const { return mType; }

    // A packet from the peer's stream of that id; false: it is not for this stream to take.
    virtual bool ReceiveIncomingPacket(uint16_t localPort, uint8_t peerStreamID, PacketIn& packet) = 0;

    // Whatever is due. The transport calls it on every round.
    virtual void DoWork() {}

    // Those of the current middleware instance.
    static StreamSettings& GetSettings(Type type);

private:
    Type mType;
};

class VirtualPort {
public:
    constexpr VirtualPort() = default;
    constexpr explicit VirtualPort(uint8_t port) : mPort(port) {}
    constexpr VirtualPort(Stream::Type type, uint8_t id) : mPort(uint8_t(type << 4 | (id & 15))) {}

    constexpr uint8_t GetPort() const { return mPort; }
    constexpr Stream::Type GetType() const { return Stream::Type(mPort >> 4); }
    constexpr uint8_t GetStreamID() const { return mPort & 15; }
    constexpr bool operator==(const VirtualPort&) const = default;

private:
    uint8_t mPort = 0;
};

// Lets the packets of a kind of stream wait for each other, to share datagrams.
class StreamBundling {
public:
    void Enable(int flushDelay); // in milliseconds
    bool IsEnabled() const { return mEnabled; }

    void Flush(); // packets queued until now may leave
    Time GetLastFlushTime();

private:
    bool mEnabled = false;
    int mFlushDelay = 0;
    Time mLastFlushTime;
};

// How the streams of one kind treat their packets and connections. Times are in milliseconds.
struct StreamSettings {
    void SetKey(std::string_view key); // stations need the same one to understand each other
    // With as many retransmissions as even the fastest line needs to fill that time.
    void SetMaxSilenceTime(uint32_t time);

    uint8_t checksumKey = 0;
    CompressionAlgorithm* compression = nullptr;
    EncryptionAlgorithm* encryption = nullptr;
    StreamBundling bundling;

    // What peers may take of this station's memory: connections, all and from one address; the bytes of a
    // message that has not arrived whole; and packets that wait for the peer while there are too many of
    // them.
    uint32_t mostConnections = 1024;
    uint32_t mostConnectionsOfAddress = 64;
    uint32_t longestMessage = 1 << 20;
    uint32_t patience = 65536;

    uint32_t windowSize = 8;         // packets on their way at once
    uint32_t maxRetransmission = 20; // times that a packet is sent before its connection counts as broken
    uint32_t initialRTT = 250;       // of a connection not yet measured
    uint32_t rttRetransmit = 50;     // packets sent that often say nothing about the round trip
    float retransmitTimeoutMultiplier = 1.25f;
    float extraRetransmitTimeoutMultiplier = 1.0f; // for packets sent at least that often:
    uint32_t extraRetransmitTimeoutTrigger = 50;

    uint32_t keepAliveTimeout = 1000; // silence after which the peer is asked for a sign of life
    uint32_t maxSilenceTime = 5000;   // silence after which it counts as gone
    bool faultDetectionIsActive = true;
};

// Who listens at which virtual port of a transport.
class TransportStreamManager {
public:
    // Id 0 asks for any that is free, from 15 down. Returns the stream's id; 0: there is a stream already.
    uint8_t RegisterStream(Stream& stream, uint8_t id);
    bool UnregisterStream(Stream::Type type, uint8_t id);
    Stream* GetStream(VirtualPort port) const { return mStreams[port.GetPort()]; }

    void DemuxIncomingPacket(PacketIn& packet);
    void DoWork();

private:
    std::array<Stream*, 256> mStreams{};
};

} // namespace Nimbrel

#pragma once

// The unit of the reliable datagram protocol. On the wire, with the bytes that each field takes:
//
//     source port 1, destination port 1, type and flags 1, session id 1, signature 4, sequence id 2
//     connection signature 4    SYN and CONNECT only
//     fragment id 1             DATA only
//     payload size 2            with FLAG_HAS_SIZE, after which another packet may follow in the datagram
//     payload                   compressed, then enciphered, where the stream's settings say so
//     checksum 1
//
// A RAW packet is its payload alone.

#include "middleware/runtime/ByteStream.h"
#include "middleware/runtime/Counters.h"
#include "middleware/runtime/InetAddress.h"
#include "middleware/transport/LogicalClock.h"
#include "middleware/transport/RTT.h"
#include "middleware/transport/Stream.h"

namespace Nimbrel {

class PRUDPEndPoint;

class Packet : public RefCountedObject {
public:
    enum Type : uint8_t {
        SYN,     // the first step of a connection
        CONNECT, // the second, with the caller's request
        DATA,
        DISCONNECT,
        PING,
        USER,  // a message without a connection
        ROUTE, // to a relay
        RAW
    };
    static constexpr uint8_t FLAG_ACK = 0x08;      // answers the packet of the same type and sequence id
    static constexpr uint8_t FLAG_RELIABLE = 0x10; // sent again until it is answered, delivered in its turn
    static constexpr uint8_t FLAG_NEED_ACK = 0x20;
    static constexpr uint8_t FLAG_HAS_SIZE = 0x40;
    static constexpr uint8_t FLAG_MARK = 0x80; // for whoever watches the traffic

    Type GetType() const { return Type(typeAndFlags & 7); }
    bool Has(uint8_t flag) const { return typeAndFlags & flag; }

    VirtualPort source, destination;
    uint8_t typeAndFlags = 0;
    uint8_t sessionID = 0;  // of the sending end point
    uint32_t signature = 0; // shows that the sender receives at its address
    SequenceId sequenceID;
    uint32_t connectionSignature = 0; // what the receiver is to sign with from now on
    uint8_t fragmentID = 0;           // 1 to 255, then 1 again; 0 ends a message
    Ref<Buffer> payload;

    InetAddress address; // the other side's
    uint16_t localPort = 0;
    Time time;      // when it was last sent, or arrived
    Time queueTime; // since when it waits for a datagram; 0 when it does not

    static WaterMark& GetQuantity(); // of packets alive
    // They take too much memory, some 40 MB. Until there are fewer, nobody may have many that wait.
    static bool AreTooMany() { return GetQuantity().GetCurrent() > 32768; }

protected:
    Packet() { GetQuantity().Inc(); }
    ~Packet() override { GetQuantity().Dec(); }
};

class PacketIn : public Packet {
public:
    // Reads the next packet of a datagram. False if the bytes are none that this station understands: then
    // the rest of them means nothing either.
    bool Unpack(ByteStream& datagram);
};

class PacketOut : public Packet {
public:
    PacketOut(PRUDPEndPoint* endPoint, Type type, uint8_t flags, Ref<Buffer> payload = nullptr);

    void Pack(ByteStream& datagram);

    // Bundling: whether others may follow in its datagram, it may follow another, and it need not wait for
    // more.
    bool IsBundlable() const;
    bool IsBundlableWith(const PacketOut& previous) const;
    bool ReadyToSend() const;

    PRUDPEndPoint* const endPoint; // null when a stream or the transport sends it
    Timeout timeout;
    uint16_t sendCount = 0; // as a reliable packet
    bool sendNow = false;
};

} // namespace Nimbrel

#include "middleware/transport/Packet.h"

#include <gtest/gtest.h>

#include <numeric>

using namespace Nimbrel;

namespace {

using Bytes = std::vector<uint8_t>;

Bytes ContentOf(const Buffer& buffer) { return {buffer.GetContent().begin(), buffer.GetContent().end()}; }

Ref<Buffer> BufferOf(const Bytes& bytes) { return MakeRef<Buffer>(std::span(bytes)); }

Ref<PacketOut> MakePacket(Packet::Type type, uint8_t flags, Ref<Buffer> payload = nullptr) {
    auto packet = MakeRef<PacketOut>(nullptr, type, flags, payload);
    packet->source = packet->destination = VirtualPort(Stream::kDO, 1);
    return packet;
}

Bytes Packed(PacketOut& packet) {
    ByteStream stream;
    packet.Pack(stream);
    return ContentOf(stream.GetBuffer());
}

class Packets : public testing::Test {
protected:
    ~Packets() override {
        for (int type = 0; type < Stream::kTypes; type++)
            Stream::GetSettings(Stream::Type(type)) = StreamSettings();
    }
};

} // namespace

TEST_F(Packets, HaveTheirFieldsInOrder) {
    const auto connect =
        MakePacket(Packet::CONNECT, Packet::FLAG_RELIABLE | Packet::FLAG_NEED_ACK, BufferOf({7, 8}));
    connect->sessionID = 0x5A;
    connect->signature = 0x04030201;
    connect->sequenceID = 0x0605;
    connect->connectionSignature = 0x0D0C0B0A;
    EXPECT_EQ(Packed(*connect),
              (Bytes{0x11, 0x11, 0x31, 0x5A, 1, 2, 3, 4, 5, 6, 0x0A, 0x0B, 0x0C, 0x0D, 7, 8, 0xFF}));

    const auto data = MakePacket(Packet::DATA, Packet::FLAG_ACK);
    data->fragmentID = 9;
    EXPECT_EQ(Packed(*data), (Bytes{0x11, 0x11, 0x0A, 0, 0, 0, 0, 0, 0, 0, 9, 0x35}));

    EXPECT_EQ(Packed(*MakePacket(Packet::SYN, Packet::FLAG_NEED_ACK)).size(), 15u);
    EXPECT_EQ(Packed(*MakePacket(Packet::RAW, 0, BufferOf({1, 2, 3}))), (Bytes{1, 2, 3}));
}

TEST_F(Packets, TellTheirSizeWhereOthersMayFollow) {
    Stream::GetSettings(Stream::kDO).bundling.Enable(0);
    EXPECT_EQ(Packed(*MakePacket(Packet::SYN, 0)).size(), 17u);

    ByteStream datagram;
    for (uint8_t value : {1, 2, 3}) MakePacket(Packet::USER, 0, BufferOf({value}))->Pack(datagram);
    for (uint8_t value : {1, 2, 3}) {
        const auto packet = MakeRef<PacketIn>();
        ASSERT_TRUE(packet->Unpack(datagram));
        EXPECT_EQ(ContentOf(*packet->payload), Bytes{value});
    }
    EXPECT_FALSE(MakeRef<PacketIn>()->Unpack(datagram));
}

TEST_F(Packets, ArriveAsTheyWereSent) {
    for (const Packet::Type type : {Packet::SYN, Packet::CONNECT, Packet::DATA, Packet::PING, Packet::USER}) {
        const auto sent = MakePacket(type, Packet::FLAG_NEED_ACK, BufferOf({1, 2, 3, 4, 5}));
        sent->sessionID = 3;
        sent->signature = 0xFFFFFFFF;
        sent->sequenceID = 65535;
        ByteStream datagram;
        sent->Pack(datagram);

        const auto received = MakeRef<PacketIn>();
        ASSERT_TRUE(received->Unpack(datagram)) << type;
        EXPECT_EQ(received->GetType(), type);
        EXPECT_TRUE(received->Has(Packet::FLAG_NEED_ACK));
        EXPECT_EQ(received->source, sent->source);
        EXPECT_EQ(received->sessionID, 3);
        EXPECT_EQ(received->signature, 0xFFFFFFFF);
        EXPECT_EQ(received->sequenceID, SequenceId(65535));
        EXPECT_EQ(*received->payload, *sent->payload);
        EXPECT_EQ(datagram.GetBytesLeft(), 0u);
    }
}

TEST_F(Packets, AreRefusedWhenAnythingIsWrong) {
    const auto arrives = [](Bytes bytes) {
        ByteStream datagram(BufferOf(bytes));
        return MakeRef<PacketIn>()->Unpack(datagram);
    };
    // Puts the checksum right again, which for key 0 and whole words is the sum of all bytes.
    const auto signedAgain = [](Bytes bytes) {
        bytes.back() = Buffer::ComputeCheckSum(std::span(bytes).first(bytes.size() - 1), 0);
        return bytes;
    };
    const Bytes good = Packed(*MakePacket(Packet::DATA, 0, BufferOf({1, 2, 3})));
    ASSERT_TRUE(arrives(good));

    for (size_t length = 0; length < good.size(); length++)
        EXPECT_FALSE(arrives(Bytes(good.begin(), good.begin() + length))) << length;
    for (size_t i = 0; i < good.size(); i++) {
        Bytes damaged = good;
        damaged[i]++;
        EXPECT_FALSE(arrives(damaged)) << i;
    }

    Bytes tooLong = good; // its size field claims more than there is
    tooLong[2] |= Packet::FLAG_HAS_SIZE;
    EXPECT_FALSE(arrives(signedAgain(tooLong)));
    Bytes unknownStream = good;
    unknownStream[0] = unknownStream[1] = 0x91;
    EXPECT_FALSE(arrives(signedAgain(unknownStream)));
    Bytes otherKind = good; // checked as one kind of stream, delivered to another
    otherKind[1] = 0x31;
    EXPECT_FALSE(arrives(signedAgain(otherKind)));
}

TEST_F(Packets, NeedTheKeyOfTheirStream) {
    ByteStream datagram;
    Stream::GetSettings(Stream::kDO).SetKey("\xFF\x02");
    EXPECT_EQ(Stream::GetSettings(Stream::kDO).checksumKey, 1);
    MakePacket(Packet::PING, 0)->Pack(datagram);
    Stream::GetSettings(Stream::kDO).SetKey("");
    EXPECT_FALSE(MakeRef<PacketIn>()->Unpack(datagram));
}

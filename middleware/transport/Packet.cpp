#include "middleware/transport/Packet.h"

#include "middleware/runtime/CompressionAlgorithm.h"
#include "middleware/runtime/EncryptionAlgorithm.h"

namespace Nimbrel {

namespace {

bool HasConnectionSignature(const Packet& packet) {
    return packet.GetType() == Packet::SYN || packet.GetType() == Packet::CONNECT;
}

Ref<Buffer> Protect(const Ref<Buffer>& payload, const StreamSettings& settings) {
    Ref<Buffer> result = payload;
    if (settings.compression) {
        auto compressed = MakeRef<Buffer>(result->GetContentSize() + 64);
        settings.compression->Compress(*result, *compressed);
        result = compressed;
    }
    if (settings.encryption) {
        auto enciphered = MakeRef<Buffer>(result->GetContentSize());
        settings.encryption->Encrypt(*result, *enciphered);
        result = enciphered;
    }
    return result;
}

bool Unprotect(Buffer& payload, const StreamSettings& settings) {
    if (payload.GetContentSize() == 0) return true;
    if (settings.encryption) settings.encryption->Decrypt(payload);
    return !settings.compression || settings.compression->Decompress(payload);
}

} // namespace

WaterMark& Packet::GetQuantity() {
    static WaterMark quantity("Packet Quantity");
    return quantity;
}

// ---- Receiving

bool PacketIn::Unpack(ByteStream& datagram) {
    const uint32_t start = datagram.GetPosition();
    uint8_t from = 0, to = 0;
    uint16_t sequence = 0;
    datagram >> from >> to >> typeAndFlags >> sessionID >> signature >> sequence;
    source = VirtualPort(from);
    destination = VirtualPort(to);
    sequenceID = sequence;
    if (HasConnectionSignature(*this)) datagram >> connectionSignature;
    if (GetType() == DATA) datagram >> fragmentID;

    // The checksum is the last byte of the packet, and without a size the packet is the last of the datagram.
    uint32_t size = Has(FLAG_HAS_SIZE) ? datagram.Extract<uint16_t>() + 1 : datagram.GetBytesLeft();
    if (datagram.HasFailed() || size == 0 || !datagram.ValidateBufferLimit(size)) return false;
    size -= 1;

    // Streams only talk to their own kind. Any other packet would be checked by the rules of one kind and
    // then delivered to another.
    const Stream::Type type = source.GetType();
    if (type >= Stream::kTypes || type != destination.GetType()) return false;

    const StreamSettings& settings = Stream::GetSettings(type);
    const auto bytes = datagram.GetBuffer().GetContent();
    const uint32_t position = datagram.GetPosition(), end = position + size;
    if (Buffer::ComputeCheckSum(bytes.subspan(start, end - start), settings.checksumKey) != bytes[end])
        return false;

    payload = MakeRef<Buffer>(bytes.subspan(position, size));
    datagram.SetPosition(end + 1);
    return Unprotect(*payload, settings);
}

// ---- Sending

PacketOut::PacketOut(PRUDPEndPoint* endPoint, Type type, uint8_t flags, Ref<Buffer> content)
    : endPoint(endPoint) {
    typeAndFlags = type | flags;
    payload = std::move(content);
}

void PacketOut::Pack(ByteStream& datagram) {
    if (GetType() == RAW) {
        if (payload) datagram << *payload;
        return;
    }
    if (IsBundlable()) typeAndFlags |= FLAG_HAS_SIZE;

    const uint32_t start = datagram.GetBuffer().GetContentSize();
    datagram << source.GetPort() << destination.GetPort() << typeAndFlags << sessionID << signature
             << sequenceID.GetValue();
    if (HasConnectionSignature(*this)) datagram << connectionSignature;
    if (GetType() == DATA) datagram << fragmentID;

    const StreamSettings& settings = Stream::GetSettings(source.GetType());
    const Ref<Buffer> content = payload ? Protect(payload, settings) : nullptr;
    if (Has(FLAG_HAS_SIZE)) datagram << uint16_t(content ? content->GetContentSize() : 0);
    if (content) datagram << *content;

    const auto packet = datagram.GetBuffer().GetContent().subspan(start);
    datagram << Buffer::ComputeCheckSum(packet, settings.checksumKey);
}

bool PacketOut::IsBundlable() const {
    return GetType() != RAW && Stream::GetSettings(source.GetType()).bundling.IsEnabled();
}

bool PacketOut::IsBundlableWith(const PacketOut& previous) const {
    return GetType() != RAW && previous.IsBundlable() && address == previous.address &&
           localPort == previous.localPort;
}

bool PacketOut::ReadyToSend() const {
    return GetType() == RAW || sendNow ||
           Stream::GetSettings(source.GetType()).bundling.GetLastFlushTime() >= queueTime;
}

} // namespace Nimbrel

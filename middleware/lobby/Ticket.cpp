#include "middleware/lobby/Ticket.h"

#include "middleware/runtime/BitStream.h"

namespace Nimbrel {

using SessionKey = std::array<uint8_t, Ticket::kSessionKeyLength>;

static void AppendKey(BitStream& stream, const Key& key) {
    stream.AppendRaw(key.GetContentPtr(), uint64_t(key.GetLength()) * 8);
}
static SessionKey ExtractKey(BitStream& stream) {
    SessionKey key{};
    stream.ExtractRaw(key.data(), key.size() * 8);
    return key;
}

static Buffer Encrypt(const BitStream& content, const Key& key) {
    Buffer enciphered;
    KerberosEncryption::Encrypt(content.GetBuffer(), enciphered, key);
    return enciphered;
}

// ---- The ticket itself: its source, and the session key

Buffer Ticket::Seal(uint32_t source, const Key& sessionKey, const Key& targetsKey) {
    BitStream content;
    content << source;
    AppendKey(content, sessionKey);
    return Encrypt(content, targetsKey);
}

Ref<Ticket> Ticket::FromPeer(const Buffer& content, const KerberosEncryption& targetsCipher,
                             uint32_t target) {
    const auto plain = MakeRef<Buffer>();
    if (!targetsCipher.Decrypt(content, *plain)) return nullptr;
    BitStream stream(plain);
    uint32_t source = 0;
    stream >> source;
    const SessionKey key = ExtractKey(stream);
    if (stream.HasFailed() || stream.CanExtract(1)) return nullptr;
    return MakeRef<Ticket>(content, source, target, Key(key));
}

// ---- The response: the session key, the target and the ticket

Buffer Ticket::MakeResponse(const Buffer& content, uint32_t target, const Key& sessionKey,
                            const Key& sourcesKey) {
    BitStream response;
    AppendKey(response, sessionKey);
    response << target << content;
    return Encrypt(response, sourcesKey);
}

Ref<Ticket> Ticket::FromResponse(const Buffer& response, const KerberosEncryption& sourcesCipher,
                                 uint32_t source, uint32_t target) {
    const auto plain = MakeRef<Buffer>();
    if (!sourcesCipher.Decrypt(response, *plain)) return nullptr;
    BitStream stream(plain);
    const SessionKey key = ExtractKey(stream);
    uint32_t namedTarget = 0;
    Buffer content;
    stream >> namedTarget >> content;
    if (stream.HasFailed() || stream.CanExtract(1) || namedTarget != target) return nullptr;
    return MakeRef<Ticket>(content, source, target, Key(key));
}

} // namespace Nimbrel

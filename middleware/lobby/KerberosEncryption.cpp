#include "middleware/lobby/KerberosEncryption.h"

namespace Nimbrel {

// ---- The cipher

bool KerberosEncryption::SetKey(const Key& key) {
    return mChecksum.SetKey(key) && RC4Encryption::SetKey(key);
}

bool KerberosEncryption::Decrypt(const Buffer& content, Buffer& out) const {
    Buffer plain = content;
    if (!mChecksum.RemoveChecksum(plain)) return false;
    RC4Encryption::Decrypt(plain);
    out = plain;
    return true;
}

void KerberosEncryption::Encrypt(const Buffer& content, Buffer& out, const Key& key) {
    const KerberosEncryption cipher(key);
    cipher.RC4Encryption::Encrypt(content, out);
    cipher.mChecksum.AppendChecksum(out);
}

// ---- Keys from passwords

static constexpr uint32_t kBaseIterations = 65000;
static uint32_t IterationsFor(uint32_t principalID) { return principalID % 1024; }

static std::span<const uint8_t> BytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Key MD5KeyDerivation::CreateKey(uint32_t principalID, std::string_view password) {
    return MD5Checksum::MD5DerivedKey(password, kBaseIterations + IterationsFor(principalID));
}
Key MD5KeyDerivation::InitializeKey(std::string_view password) {
    return MD5Checksum::MD5DerivedKey(password, kBaseIterations);
}
Key MD5KeyDerivation::FinalizeKey(uint32_t principalID, const Key& initial) {
    return MD5Checksum().DeriveKey(initial.GetContent(), IterationsFor(principalID));
}

static bool Derive(CallContext& call, std::span<const uint8_t> input, uint32_t count, Key& key) {
    return ChecksumAlgorithm::DeriveKey(call, std::make_unique<MD5Checksum>(), input, count, key);
}

bool MD5KeyDerivation::CreateKey(CallContext& call, uint32_t principalID, std::string_view password,
                                 Key& key) {
    return Derive(call, BytesOf(password), kBaseIterations + IterationsFor(principalID), key);
}
bool MD5KeyDerivation::InitializeKey(CallContext& call, std::string_view password, Key& key) {
    return Derive(call, BytesOf(password), kBaseIterations, key);
}
bool MD5KeyDerivation::FinalizeKey(CallContext& call, uint32_t principalID, const Key& initial, Key& key) {
    return Derive(call, initial.GetContent(), IterationsFor(principalID), key);
}

} // namespace Nimbrel

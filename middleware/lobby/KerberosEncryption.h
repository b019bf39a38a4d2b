#pragma once

// The cipher of the lobby's tickets: RC4, and a signature of the result under the same key, so that whoever
// deciphers knows whether the key was right. Every message under one key has the same key stream: none but
// random content may go under a key that is used twice.
//
// A player's own key is derived from the password and the principal's id, in two steps: the lobby keeps the
// result of the first, from which the password cannot be found.

#include "middleware/runtime/Checksum.h"
#include "middleware/runtime/RC4Encryption.h"

namespace Nimbrel {

class KerberosEncryption : public RC4Encryption {
public:
    KerberosEncryption() = default;
    explicit KerberosEncryption(const Key& key) { SetKey(key); }

    bool SetKey(const Key& key) override;

    // False, with nothing written, when the content was not enciphered with this key, or was changed since.
    bool Decrypt(const Buffer& content, Buffer& out) const;
    static bool Decrypt(const Buffer& content, Buffer& out, const Key& key) {
        return KerberosEncryption(key).Decrypt(content, out);
    }
    static void Encrypt(const Buffer& content, Buffer& out, const Key& key);

private:
    HMACChecksum mChecksum;
};

// All three are also done in the background: the key is there when the call has succeeded, and must have a
// place until then. False when the call is in use.
class MD5KeyDerivation {
public:
    static Key CreateKey(uint32_t principalID, std::string_view password); // both steps
    static Key InitializeKey(std::string_view password);
    static Key FinalizeKey(uint32_t principalID, const Key& initial);

    static bool CreateKey(CallContext& call, uint32_t principalID, std::string_view password, Key& key);
    static bool InitializeKey(CallContext& call, std::string_view password, Key& key);
    static bool FinalizeKey(CallContext& call, uint32_t principalID, const Key& initial, Key& key);
};

} // namespace Nimbrel

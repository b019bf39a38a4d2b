#pragma once

// What the transport enciphers the payloads of a kind of stream with.

#include "middleware/runtime/Key.h"

namespace Nimbrel {

class EncryptionAlgorithm : public RootObject {
public:
    virtual ~EncryptionAlgorithm() = default;

    virtual bool SetKey(const Key& key) = 0; // false, and nothing changes, for one of the wrong length
    virtual void Encrypt(Buffer& content) const = 0;
    virtual void Decrypt(Buffer& content) const = 0;

    void Encrypt(const Buffer& content, Buffer& out) const {
        out = content;
        Encrypt(out);
    }
};

} // namespace Nimbrel

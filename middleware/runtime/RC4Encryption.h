#pragma once

// RC4 that begins anew with every buffer, so that each packet can be read whatever was lost before it.
// Therefore all packets under one key share one key stream: this keeps nothing from anybody who has the game,
// or sees two packets. What needs protection is protected by the lobby's tickets.

#include "middleware/runtime/EncryptionAlgorithm.h"

#include <array>

namespace Nimbrel {

class RC4Encryption : public EncryptionAlgorithm {
public:
    static constexpr uint32_t kShortestKey = 5;
    static constexpr uint32_t kLongestKey = 64;

    // What every station and lobby of a network must agree on, for the objects made from now on.
    static bool SetDefaultKey(const Key& key);

    RC4Encryption();
    bool SetKey(const Key& key) override;

    using EncryptionAlgorithm::Encrypt;
    void Encrypt(Buffer& content) const override;
    void Decrypt(Buffer& content) const override { Encrypt(content); }

private:
    std::array<uint8_t, 256> mState; // after the key schedule
};

} // namespace Nimbrel

#pragma once

// Lets its source connect to its target. Both learn the session key from the lobby: the source with the
// ticket, the target by deciphering the ticket itself, which to everybody else is just bytes.

#include "middleware/runtime/Key.h"

namespace Nimbrel {

class KerberosEncryption;

class Ticket : public RefCountedObject {
public:
    static constexpr uint32_t kSessionKeyLength = 16;

    // From the lobby, for this side to present.
    Ticket(const Buffer& content, uint32_t source, uint32_t target, const Key& sessionKey)
        : mContent(content), mSource(source), mTarget(target), mSessionKey(sessionKey), mIsValid(true) {}

    // From a peer that wants to connect, and not valid until it could be deciphered.
    Ticket(const Buffer& content, uint32_t target) : mContent(content), mTarget(target) {}

    // With a cipher that has the target's own key.
    bool Decrypt(const KerberosEncryption& cipher);
    bool IsValid() const { return mIsValid; }

    const Buffer& GetContent() const { return mContent; }
    uint32_t GetSource() const { return mSource; }
    uint32_t GetTarget() const { return mTarget; }
    const Key& GetSessionKey() const { return mSessionKey; }

private:
    const Buffer mContent;
    uint32_t mSource = 0;
    const uint32_t mTarget;
    Key mSessionKey;
    bool mIsValid = false;
};

} // namespace Nimbrel

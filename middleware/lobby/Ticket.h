#pragma once

// Lets its source connect to its target. Both learn the session key from the lobby: the source together with
// the ticket, the target by deciphering the ticket itself, which to everybody else is just bytes.

#include "middleware/lobby/KerberosEncryption.h"

namespace Nimbrel {

class Ticket : public RefCountedObject {
public:
    static constexpr uint32_t kSessionKeyLength = 16;

    // Presented by a peer that wants to connect. Null when it was not made for whoever has this cipher.
    static Ref<Ticket> FromPeer(const Buffer& content, const KerberosEncryption& targetsCipher,
                                uint32_t target);

    // Out of the lobby's response to a request. Null when that is not for this source, or names another
    // target.
    static Ref<Ticket> FromResponse(const Buffer& response, const KerberosEncryption& sourcesCipher,
                                    uint32_t source, uint32_t target);

    // ---- For the lobby: the content of a ticket, and the response that brings it to its source

    static Buffer Seal(uint32_t source, const Key& sessionKey, const Key& targetsKey);
    static Buffer MakeResponse(const Buffer& content, uint32_t target, const Key& sessionKey,
                               const Key& sourcesKey);

    Ticket(const Buffer& content, uint32_t source, uint32_t target, const Key& sessionKey)
        : mContent(content), mSource(source), mTarget(target), mSessionKey(sessionKey) {}

    const Buffer& GetContent() const { return mContent; }
    uint32_t GetSource() const { return mSource; }
    uint32_t GetTarget() const { return mTarget; }
    const Key& GetSessionKey() const { return mSessionKey; }

private:
    const Buffer mContent;
    const uint32_t mSource, mTarget;
    const Key mSessionKey;
};

} // namespace Nimbrel

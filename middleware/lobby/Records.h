#pragma once

// Records that several of the lobby's protocols share.

#include "middleware/duplication/Marshal.h"

namespace Nimbrel {

// Which part of a long list an answer shall hold.
struct ResultRange {
    static constexpr uint32_t kNoOffset = 0xFFFFFFFF;

    uint32_t mOffset = kNoOffset;
    uint32_t mSize = 0;
};

// What the lobby tells players about each other.
struct NotificationEvent {
    std::array<uint32_t, 4> mNumbers = {};
    String mText;
};

// Whose mailbox a message is for.
struct MessageRecipient {
    static constexpr uint32_t kPlayer = 1;

    uint32_t mPrincipalID = 0;
    uint32_t mType = 0;
};

// A message as its recipient's mailbox lists it.
struct UserMessage {
    static constexpr const char* kType = "UserMessage";

    uint32_t mID = 0; // in the mailbox
    MessageRecipient mRecipient;
    uint32_t mSender = 0; // a principal, set by the service
    uint32_t mField5 = 0;
    DateTime mTime = DateTime::Never; // set by the service
    uint32_t mLifetime = 0;           // in seconds; services may ignore it
    uint32_t mIsStored = 0;           // 1 for one that waits in the mailbox, 0 for one that is only pushed
    String mSubject{};
    String mSenderName{};
};

struct TextMessage {
    static constexpr const char* kType = "TextMessage";

    UserMessage mMessage;
    String mBody{};
};

} // namespace Nimbrel

#pragma once

// Messages to one station that wait for each other, and leave as one. Nothing in the game switches that on;
// the transport lets its datagrams wait instead.

#include "middleware/runtime/Job.h"
#include "middleware/transport/Message.h"

namespace Nimbrel {

class BundlingPolicy : public RootObject {
public:
    static BundlingPolicy* GetInstance(); // null without a DOCore

    enum Flags : uint32_t { kSharesReliable = 1 }; // unreliable messages go with the reliable ones
    bool FlagIsSet(uint32_t flags) const { return (mFlags & flags) == flags; }

    void Enable(int32_t delay); // milliseconds that a message may wait
    bool IsEnabled() const { return bool(mFlushJob); }
    void Disable();

    uint32_t mFlags = kSharesReliable;
    int32_t mDelay = 75;
    uint32_t mMaximumSize = 0xFFFFFFFF; // besides the transport's

private:
    Ref<Job> mFlushJob;
};

class MessageBundle {
public:
    void Add(Message& message, uint32_t flags);
    bool MustFlushBefore(const Message& message, uint32_t flags) const; // adding that one
    bool MustFlushNow() const;
    qResult Send(EndPoint& endPoint); // and is empty again

private:
    static uint32_t GetMaximumSize();
    bool IsEmpty() const { return mBundle.GetSize() == 0; }

    Message mBundle;
    Time mBegin; // of its first message
    uint32_t mFlags = 0;
};

} // namespace Nimbrel

#include "middleware/duplication/MessageBundle.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Station.h"
#include "middleware/transport/PRUDPEndPoint.h"
#include "middleware/transport/Stream.h"

#include <algorithm>

namespace Nimbrel {

// ---- BundlingPolicy

BundlingPolicy* BundlingPolicy::GetInstance() {
    DOCore* core = DOCore::GetInstance();
    return core ? &core->GetBundlingPolicy() : nullptr;
}

void BundlingPolicy::Enable(int32_t delay) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsEnabled()) return;
    mDelay = delay;
    mFlushJob = MakeRef<MethodCallJob>([] { Station::FlushAllBundles(); }, delay);
    Scheduler::GetInstance()->Queue(mFlushJob);
}

void BundlingPolicy::Disable() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!IsEnabled()) return;
    Stream::GetSettings(Stream::kDO).bundling.Enable(0);
    Scheduler::GetInstance()->Cancel(*mFlushJob);
    mFlushJob = nullptr;
    Station::FlushAllBundles();
}

// ---- MessageBundle

static uint32_t SizeOf(const Message& message) { return message.GetSize() + Message::kHeaderSize; }

uint32_t MessageBundle::GetMaximumSize() {
    return std::min(PRUDPEndPoint::kLongestPayload, BundlingPolicy::GetInstance()->mMaximumSize);
}

void MessageBundle::Add(Message& message, uint32_t flags) {
    if (IsEmpty()) {
        mBegin = Time::GetTime();
        mBundle << BundleMsg::kType;
    }
    mFlags |= flags;
    mBundle.AppendMessage(message);
}

bool MessageBundle::MustFlushBefore(const Message& message, uint32_t flags) const {
    constexpr uint32_t kUrgent = EndPoint::kSendNow | EndPoint::kReliable;
    const bool isUrgent = (flags & kUrgent) == kUrgent;
    return !IsEmpty() && (isUrgent || SizeOf(mBundle) + SizeOf(message) > GetMaximumSize());
}

bool MessageBundle::MustFlushNow() const {
    const bool isLate = Time::GetTime() - mBegin > BundlingPolicy::GetInstance()->mDelay;
    return !IsEmpty() && (isLate || SizeOf(mBundle) > GetMaximumSize());
}

qResult MessageBundle::Send(EndPoint& endPoint) {
    if (IsEmpty()) return qResult::kSuccess;
    Message end;
    mBundle.AppendMessage(end);
    const qResult sent = ObjDupProtocol::GetInstance()->Send(endPoint, mBundle, mFlags);
    mBundle.Clear();
    mFlags = 0;
    return sent;
}

} // namespace Nimbrel

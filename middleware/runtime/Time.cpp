#include "middleware/runtime/Time.h"

#include "middleware/runtime/Platform.h"

#include "platform/OS.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace Nimbrel {

Time Time::GetTime() { return SystemClock::GetTime(); }

Time Time::Scale(double factor) const { return Time(std::llround(double(mMilliseconds) * factor)); }

Time Time::ConvertTimeoutToDeadline(uint32_t timeout) {
    return timeout == kForever ? Time() : GetTime() + timeout;
}

uint32_t Time::ConvertDeadlineToTimeout(Time deadline) {
    if (!deadline) return kForever;
    return uint32_t(std::clamp<int64_t>(deadline - GetTime(), 0, kForever - 1));
}

void HighResolutionChrono::Reset() {
    mStart = HighResolutionClock::GetHighResolutionTime();
    mCoarseStart = Time::GetTime();
}

int64_t HighResolutionChrono::GetElapsed(bool reset) {
    const int64_t fine = HighResolutionClock::GetHighResolutionTime() - mStart;
    const int64_t coarse = (Time::GetTime() - mCoarseStart) * 1000;
    if (reset) Reset();
    // The middleware's clock never jumps, and it alone moves during a stepped wait.
    constexpr int64_t kTolerance = 100'000;
    return std::abs(fine - coarse) <= kTolerance ? fine : coarse;
}

DateTime DateTime::GetSystemTime() {
    const OSCalendarTime now = OSTicksToCalendarTime(OSGetTime());
    return DateTime(now.mYear, now.mMonth + 1, now.mDay, now.mHour, now.mMinute, now.mSecond);
}

} // namespace Nimbrel

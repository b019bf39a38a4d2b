#include "platform/Clock.h"

#include "platform/OS.h"
#include "platform/Settings.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <ctime>
#include <vector>

namespace {

constexpr int64_t kSecondsPerDay = 24 * 60 * 60;
constexpr int64_t kUnixTimeOf2000 = 10957 * kSecondsPerDay;

// Every stepped run begins at the same moment, so that what is seeded from the date repeats too.
constexpr int64_t kSteppedStart = 3653 * kSecondsPerDay * kOSTicksPerSecond;

struct ClockState {
    std::atomic<bool> mStepped = std::strcmp(SettingText(Setting::Clock), "step") == 0;
    std::atomic<int64_t> mSteppedTime = kSteppedStart;
    std::atomic<int> mFrame = 0;
    std::vector<void (*)()> mCallbacks;
    OSThreadQueue mSleepers;
};

ClockState& TheClock() {
    static ClockState clock;
    return clock;
}

int64_t MonotonicTicks() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * kOSTicksPerSecond + now.tv_nsec * 3 / 50;
}

// What to add to the monotonic clock to get the local date: read once, so that time never jumps.
int64_t LocalOffset() {
    std::time_t now = std::time(nullptr);
    tm local;
    localtime_r(&now, &local);
    return (timegm(&local) - kUnixTimeOf2000) * kOSTicksPerSecond - MonotonicTicks();
}

timespec DeadlineAfter(int64_t ticks) {
    timespec deadline;
    clock_gettime(CLOCK_REALTIME, &deadline);
    int64_t nanoseconds = deadline.tv_nsec + ticks % kOSTicksPerSecond * 50 / 3;
    deadline.tv_sec += ticks / kOSTicksPerSecond + nanoseconds / 1'000'000'000;
    deadline.tv_nsec = nanoseconds % 1'000'000'000;
    return deadline;
}

} // namespace

bool ClockIsStepped() { return TheClock().mStepped; }
void ClockSetStepped(bool stepped) { TheClock().mStepped = stepped; }
int ClockFrame() { return TheClock().mFrame; }

void ClockAddFrameCallback(void (*callback)()) { TheClock().mCallbacks.push_back(callback); }

void ClockNextFrame() {
    ClockState& clock = TheClock();
    if (clock.mStepped) {
        clock.mSteppedTime += kOSTicksPerFrame;
        OSWakeupThread(clock.mSleepers);
    }
    clock.mFrame++;
    for (void (*callback)() : clock.mCallbacks) callback();
}

int64_t OSGetTime() {
    if (ClockIsStepped()) return TheClock().mSteppedTime;
    static const int64_t offset = LocalOffset();
    return MonotonicTicks() + offset;
}

OSCalendarTime OSTicksToCalendarTime(int64_t ticks) {
    std::time_t seconds = kUnixTimeOf2000 + ticks / kOSTicksPerSecond;
    tm date;
    gmtime_r(&seconds, &date);
    return {date.tm_sec, date.tm_min, date.tm_hour, date.tm_mday, date.tm_mon, date.tm_year + 1900};
}

void OSSleepTicks(int64_t ticks) {
    ticks = std::max<int64_t>(ticks, 0);
    if (!ClockIsStepped()) {
        timespec span = {ticks / kOSTicksPerSecond, ticks % kOSTicksPerSecond * 50 / 3};
        while (nanosleep(&span, &span) != 0) {
        }
        return;
    }
    if (MainThread()) return OSYieldThread();
    const timespec deadline = DeadlineAfter(ticks);
    const int64_t wakeAt = OSGetTime() + ticks;
    OSInterruptLock lock;
    while (OSGetTime() < wakeAt && OSSleepThreadUntil(TheClock().mSleepers, deadline)) {
    }
}

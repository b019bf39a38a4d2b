#include "core/Timer.h"

#include "core/Symbol.h"
#include "platform/OS.h"

#include <map>

const float Timer::sLowCycles2Ms = static_cast<float>(1.0 / kOSTicksPerMillisecond);
const float Timer::sHighCycles2Ms = static_cast<float>(4294967296.0 / kOSTicksPerMillisecond);

float Timer::CyclesToMs(int64_t cycles) {
    return static_cast<float>(double(cycles) / kOSTicksPerMillisecond);
}

void Timer::Start() {
    if (mRunning++ == 0) mStart = mSplit = OSGetTime();
}

void Timer::Stop() {
    if (mRunning == 0 || --mRunning > 0) return;
    const int64_t now = OSGetTime();
    mCycles += now - mSplit;
    mLastCycles = now - mStart;
}

void Timer::Reset() { *this = Timer(); }

void Timer::Restart() {
    Reset();
    Start();
}

void Timer::Split() {
    if (!Running()) return;
    const int64_t now = OSGetTime();
    mCycles += now - mSplit;
    mSplit = now;
}

float Timer::SplitMs() {
    Split();
    return Ms();
}

static std::map<Symbol, Timer>& NamedTimers() {
    static auto* timers = new std::map<Symbol, Timer>;
    return *timers;
}

AutoTimer::AutoTimer(Symbol name) : mTimer(NamedTimers()[name]) { mTimer.Start(); }

AutoTimer::~AutoTimer() { mTimer.Stop(); }

Timer* AutoTimer::GetTimer(Symbol name) {
    const auto found = NamedTimers().find(name);
    return found == NamedTimers().end() ? nullptr : &found->second;
}

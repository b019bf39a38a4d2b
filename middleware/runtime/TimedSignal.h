#pragma once

#include "middleware/runtime/Time.h"

namespace Nimbrel {

// Becomes set after a while.
class TimedSignal {
public:
    enum Signal {
        Off,
        On,    // stays set
        Once,  // is seen set once
        Pulse, // is seen set once, and begins anew then
    };

    void SetSignal(int32_t milliseconds, Signal signal) { *this = TimedSignal(milliseconds, signal); }
    void SetOn(int32_t milliseconds) { SetSignal(milliseconds, On); }
    void SetPulse(int32_t milliseconds) { SetSignal(milliseconds, Pulse); }
    void Reset() { *this = TimedSignal(); }

    bool IsSignaled() {
        if (mSignal == Off || Time::GetTime() - mStart < mDelay) return false;
        if (mSignal == Once) Reset();
        if (mSignal == Pulse) SetPulse(mDelay);
        return true;
    }

    TimedSignal() = default;

private:
    TimedSignal(int32_t delay, Signal signal) : mSignal(signal), mDelay(delay), mStart(Time::GetTime()) {}

    Signal mSignal = Off;
    int32_t mDelay = 0;
    Time mStart;
};

} // namespace Nimbrel

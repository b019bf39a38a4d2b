#pragma once

// How long a packet and its answer take, and from it how long to wait before sending the packet again.

#include "middleware/runtime/Time.h"

namespace Nimbrel {

// The round-trip time of a connection, in milliseconds, smoothed as TCP does it: each sample moves the
// average by an eighth of its distance and the mean deviation by a quarter.
class RTT {
public:
    explicit RTT(uint32_t initial) : mScaledAverage(initial * 8), mLastSample(initial) {}

    void Adjust(uint32_t sample);

    uint32_t GetLastSample() const { return mLastSample; }
    uint32_t GetAverage() const { return mScaledAverage / 8; }

    // By when nearly every answer has come. Not below the grain of the timers: on a fast network all tries
    // would be spent in no time.
    uint32_t GetTimeout() const;
    static constexpr uint32_t kShortestTimeout = 25;

private:
    uint32_t mScaledAverage;       // times 8
    uint32_t mScaledDeviation = 0; // times 4
    uint32_t mLastSample;
};

// When a packet is sent again, and when given up.
class Timeout {
public:
    void SetRTO(uint32_t milliseconds) { mRTO = milliseconds; }
    void Start() { mAwaitedTime = Time::GetTime() + mRTO; }
    void SetExpirationTime(Time time) { mExpirationTime = time; } // none by default
    Time GetExpirationTime() const { return mExpirationTime; }

    Time GetAwaitedTime() const { return mAwaitedTime; }
    bool IsAwaited() const { return Time::GetTime() > mAwaitedTime; }
    bool IsExpired() const { return mExpirationTime && Time::GetTime() > mExpirationTime; }

private:
    uint32_t mRTO = 0;
    Time mAwaitedTime;
    Time mExpirationTime;
};

} // namespace Nimbrel

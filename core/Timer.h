#pragma once
// Stopwatches on the time base. A running one shows the time up to its last Split; starts and stops may nest.

#include <cstdint>

class Symbol;

class Timer {
public:
    void Start();
    void Stop();
    void Reset(); // stopped at zero
    void Restart();
    bool Running() const { return mRunning > 0; }

    // Brings a running timer up to date.
    void Split();
    float SplitMs();
    // The time measured, in milliseconds, as of the last update.
    float Ms() const { return CyclesToMs(mCycles); }
    // The length of the last stretch between start and stop.
    float LastMs() const { return CyclesToMs(mLastCycles); }

    static float CyclesToMs(int64_t cycles);
    // Milliseconds per tick of the time base, for the lower and the upper 32 bits of a count of ticks.
    static const float sLowCycles2Ms;
    static const float sHighCycles2Ms;

private:
    int mRunning = 0;
    int64_t mStart = 0;
    int64_t mSplit = 0;
    int64_t mCycles = 0;
    int64_t mLastCycles = 0;
};

// Measures the scope it lives in with the timer of that name, for whoever looks at what a frame costs.
class AutoTimer {
public:
    explicit AutoTimer(Symbol name);
    ~AutoTimer();
    AutoTimer(const AutoTimer&) = delete;
    AutoTimer& operator=(const AutoTimer&) = delete;

    // Null when no scope of that name has run.
    static Timer* GetTimer(Symbol name);

private:
    Timer& mTimer;
};

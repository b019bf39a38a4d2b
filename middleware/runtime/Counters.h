#pragma once

// What the middleware measures of itself: rates, levels, traffic and time. All living counters of a kind can
// be walked, for whoever wants to show them.
//
//     WaterMark::ForEach([](const WaterMark& mark) { ... mark.GetName() ... });

#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/String.h"
#include "middleware/runtime/Time.h"

#include <algorithm>
#include <array>
#include <limits>

namespace Nimbrel {

template <class T> class Registered {
public:
    template <class Visit> static void ForEach(Visit visit) {
        ScopedCS lock(TheList().mLock);
        for (const Registered* counter : TheList().mCounters) visit(*static_cast<const T*>(counter));
    }
    const String& GetName() const { return mName; }

protected:
    explicit Registered(String name) : mName(std::move(name)) {
        ScopedCS lock(TheList().mLock);
        TheList().mCounters.push_back(this);
    }
    ~Registered() {
        ScopedCS lock(TheList().mLock);
        TheList().mCounters.remove(this);
    }
    Registered(const Registered&) = delete;
    Registered& operator=(const Registered&) = delete;

private:
    struct List {
        CriticalSection mLock;
        qList<const Registered*> mCounters;
    };
    static List& TheList() {
        static List list;
        return list;
    }

    String mName;
};

// A total, and the rate over the last second in steps of 100 ms.
class PerfCounter : public Registered<PerfCounter> {
public:
    PerfCounter(String name, Time now) : Registered(std::move(name)) { Reset(now); }
    void Reset(Time now);
    void Inc(uint32_t amount, Time now);

    uint32_t GetTotal() const { return mTotal; }
    uint32_t GetRate() const { return mRate; }
    uint32_t GetLowestRate() const { return mLowestRate; }   // these two only count
    uint32_t GetHighestRate() const { return mHighestRate; } // from a second after the reset on

private:
    CriticalSection mLock;
    std::array<uint32_t, 10> mBuckets;
    uint32_t mTotal, mRate, mLowestRate, mHighestRate;
    Time mLastUpdate, mLastReset;
};

// A level with its peak and trough. The first change sets both, unless the level is said to start at 0.
class WaterMark : public Registered<WaterMark> {
public:
    explicit WaterMark(String name, bool started = true) : Registered(std::move(name)), mStarted(started) {}
    void Inc(int32_t amount = 1) { SetCurrent(mCurrent + amount); }
    void Dec(int32_t amount = 1) { SetCurrent(mCurrent - amount); }
    void SetCurrent(int32_t level);
    void Reset() { mPeak = mTrough = mCurrent; }

    int32_t GetCurrent() const { return mCurrent; }
    int32_t GetPeak() const { return mPeak; }
    int32_t GetTrough() const { return mTrough; }

private:
    bool mStarted;
    int32_t mCurrent = 0, mPeak = 0, mTrough = 0;
};

// Bytes, and how many packets they came in.
class BandwidthCounter : public Registered<BandwidthCounter> {
public:
    explicit BandwidthCounter(String name) : Registered(std::move(name)) {}
    BandwidthCounter& operator+=(uint32_t bytes);

    uint64_t GetTotal() const { return mTotal; }
    uint32_t GetPackets() const { return mPackets; }
    uint32_t GetSmallest() const { return mSmallest; }
    uint32_t GetLargest() const { return mLargest; }

private:
    uint64_t mTotal = 0;
    uint32_t mPackets = 0;
    uint32_t mSmallest = std::numeric_limits<uint32_t>::max();
    uint32_t mLargest = 0;
};

// Both directions for each number, made when first asked for.
class BandwidthCounterMap {
public:
    struct IOBandwidthCounter {
        explicit IOBandwidthCounter(const String& name)
            : mIncoming(name + "/Incoming"), mOutgoing(name + "/Outgoing") {}
        BandwidthCounter mIncoming;
        BandwidthCounter mOutgoing;
    };

    explicit BandwidthCounterMap(String name) : mName(std::move(name)) {}
    IOBandwidthCounter& operator[](uint32_t identifier);

private:
    String mName;
    qMap<uint32_t, IOBandwidthCounter> mCounters;
};

// The time spent in a piece of code, in microseconds.
class ProfilingUnit : public Registered<ProfilingUnit> {
public:
    explicit ProfilingUnit(String name) : Registered(std::move(name)), mLastReset(Time::GetTime()) {}
    void IncTime(int64_t microseconds);
    void Log() const; // to the event log

    int64_t GetTotal() const { return mTotal; }
    int64_t GetLongest() const { return mLongest; }
    int64_t GetLast() const { return mLast; }

    class Scope {
    public:
        explicit Scope(ProfilingUnit& unit) : mUnit(unit) {}
        ~Scope() { mUnit.IncTime(mChrono.GetElapsed()); }

    private:
        ProfilingUnit& mUnit;
        HighResolutionChrono mChrono;
    };

private:
    int64_t mTotal = 0;
    int64_t mShortest = std::numeric_limits<int64_t>::max();
    int64_t mLongest = 0;
    int64_t mLast = 0;
    uint32_t mOccurrences = 0;
    Time mLastReset;
};

} // namespace Nimbrel

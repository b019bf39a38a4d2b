#include "middleware/runtime/Counters.h"

#include "middleware/runtime/Log.h"

#include <utility>

namespace Nimbrel {

// ---- PerfCounter

void PerfCounter::Reset(Time now) {
    ScopedCS lock(mLock);
    mBuckets.fill(0);
    mTotal = mRate = mHighestRate = 0;
    mLowestRate = std::numeric_limits<uint32_t>::max();
    mLastUpdate = Time();
    mLastReset = now;
}

void PerfCounter::Inc(uint32_t amount, Time now) {
    ScopedCS lock(mLock);
    constexpr int64_t kBucket = 100;
    const int64_t buckets = int64_t(mBuckets.size());
    const int64_t current = now.GetMilliseconds() / kBucket;
    int64_t passed = current - mLastUpdate.GetMilliseconds() / kBucket;
    if (now - mLastUpdate >= buckets * kBucket) passed = buckets;
    for (int64_t i = 0; i < passed; i++) mBuckets[std::size_t((current - i) % buckets)] = 0;

    mBuckets[std::size_t(current % buckets)] += amount;
    mTotal += amount;
    mLastUpdate = now;
    mRate = 0;
    for (const uint32_t bucket : mBuckets) mRate += bucket;
    if (now - mLastReset <= buckets * kBucket) return;
    mLowestRate = std::min(mLowestRate, mRate);
    mHighestRate = std::max(mHighestRate, mRate);
}

// ---- WaterMark

void WaterMark::SetCurrent(int32_t level) {
    mCurrent = level;
    if (!std::exchange(mStarted, true)) return Reset();
    mPeak = std::max(mPeak, level);
    mTrough = std::min(mTrough, level);
}

// ---- BandwidthCounter

BandwidthCounter& BandwidthCounter::operator+=(uint32_t bytes) {
    mTotal += bytes;
    mPackets++;
    mSmallest = std::min(mSmallest, bytes);
    mLargest = std::max(mLargest, bytes);
    return *this;
}

BandwidthCounterMap::IOBandwidthCounter& BandwidthCounterMap::operator[](uint32_t identifier) {
    const auto found = mCounters.find(identifier);
    if (found != mCounters.end()) return found->second;
    return mCounters.try_emplace(identifier, Format("%s %u", mName.c_str(), identifier)).first->second;
}

// ---- ProfilingUnit

void ProfilingUnit::IncTime(int64_t microseconds) {
    mTotal += microseconds;
    mShortest = std::min(mShortest, microseconds);
    mLongest = std::max(mLongest, microseconds);
    mLast = microseconds;
    mOccurrences++;
}

void ProfilingUnit::Log() const {
    const auto elapsed = double(Time::GetTime() - mLastReset);
    if (mOccurrences == 0 || elapsed <= 0) return;
    const auto total = double(mTotal);
    const auto write = [](const char* what, int64_t microseconds) {
        _QLOG(EventLog::Info, "\t%-11s: %10lld usec", what, static_cast<long long>(microseconds));
    };
    _QLOG(EventLog::Info, "\tTotal Time : %10lld usec (%3.2f percent)", static_cast<long long>(mTotal),
          total / 1000 * 100 / elapsed);
    _QLOG(EventLog::Info, "\tOccurence  : %10u      (%5.1f/sec)", mOccurrences,
          1000 * mOccurrences / elapsed);
    write("Min Time", mShortest);
    write("Max Time", mLongest);
    write("Avg Time", mTotal / mOccurrences);
    write("Last Time", mLast);
}

} // namespace Nimbrel

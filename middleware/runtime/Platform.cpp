#include "middleware/runtime/Platform.h"

#include "middleware/runtime/CriticalSection.h"

#include "platform/Clock.h"

#include <algorithm>
#include <utility>

namespace Nimbrel {

// ---- Clocks

int64_t HighResolutionClock::GetTime() { return OSGetTime() / kOSTicksPerMillisecond; }
int64_t HighResolutionClock::GetHighResolutionTime() { return OSGetTime() / (kOSTicksPerMillisecond / 1000); }

namespace {

struct Clock {
    CriticalSection mLock;
    bool mStarted = false;
    int64_t mCorrection = 0; // from the time base to the middleware's time
    int64_t mLast = 0;
} sClock;

} // namespace

Time SystemClock::GetTime() {
    ScopedCS lock(sClock.mLock);
    const int64_t raw = HighResolutionClock::GetTime();
    if (!std::exchange(sClock.mStarted, true)) sClock.mCorrection = 1 - raw;
    if (raw + sClock.mCorrection < sClock.mLast)
        sClock.mCorrection = sClock.mLast + 1 - raw; // it was set back
    sClock.mLast = raw + sClock.mCorrection;
    return Time(sClock.mLast);
}

void SystemClock::Advance(uint32_t milliseconds) {
    GetTime();
    ScopedCS lock(sClock.mLock);
    sClock.mCorrection += milliseconds;
}

// ---- Random numbers

namespace {

// The first publication filled the state with the powers of 69069, times the seed.
class SeedSequence {
public:
    using result_type = uint32_t;
    explicit SeedSequence(uint32_t seed) : mWord(seed) {}
    template <class Iterator> void generate(Iterator begin, Iterator end) {
        std::generate(begin, end, [this] { return std::exchange(mWord, mWord * 69069); });
    }

private:
    uint32_t mWord;
};

struct SharedGenerator {
    CriticalSection mLock;
    RandomNumberGenerator mGenerator;
    int mInstances = 0;
};

SharedGenerator& Shared() {
    static SharedGenerator generator;
    return generator;
}

} // namespace

void RandomNumberGenerator::SetRandomNumberSeed(uint32_t seed) {
    SeedSequence sequence(seed);
    mEngine.seed(sequence);
}

uint32_t RandomNumberGenerator::GetRandomNumber(uint32_t bound) {
    const uint32_t number = uint32_t(mEngine());
    return bound ? number % bound : number;
}

float RandomNumberGenerator::GetRealRandomNumber(float bound) {
    return float(GetRandomNumber(65536)) / 65536 * bound;
}

void Platform::CreateInstance() {
    ScopedCS lock(Shared().mLock);
    if (Shared().mInstances++ == 0) SetRandomNumberSeed(uint32_t(HighResolutionClock::GetTime()));
}

void Platform::DeleteInstance() {
    ScopedCS lock(Shared().mLock);
    Shared().mInstances--;
}

void Platform::SetRandomNumberSeed(uint32_t seed) {
    ScopedCS lock(Shared().mLock);
    Shared().mGenerator.SetRandomNumberSeed(seed);
}

uint32_t Platform::GetRandomNumber(uint32_t bound) {
    ScopedCS lock(Shared().mLock);
    return Shared().mGenerator.GetRandomNumber(bound);
}

float Platform::GetRealRandomNumber(float bound) {
    ScopedCS lock(Shared().mLock);
    return Shared().mGenerator.GetRealRandomNumber(bound);
}

// ---- Sleep

void Platform::Sleep(uint32_t milliseconds) {
    if (ClockIsStepped() && MainThread()) return SystemClock::Advance(milliseconds);
    if (milliseconds == 0) return OSYieldThread();
    OSSleepTicks(milliseconds * kOSTicksPerMillisecond);
}

} // namespace Nimbrel

#pragma once

// What the middleware takes from the machine beneath: its clock, sleep and random numbers.

#include "middleware/runtime/Time.h"

#include <random>

namespace Nimbrel {

class HighResolutionClock {
public:
    static int64_t GetTime();               // milliseconds of the console's time base
    static int64_t GetHighResolutionTime(); // microseconds
};

// The clock behind Time::GetTime.
class SystemClock {
public:
    static Time GetTime();

    // Moves the clock on without anybody waiting.
    static void Advance(uint32_t milliseconds);
};

// MT19937, started the way of its first publication.
class RandomNumberGenerator {
public:
    explicit RandomNumberGenerator(uint32_t seed = 1) { SetRandomNumberSeed(seed); }
    void SetRandomNumberSeed(uint32_t seed);

    uint32_t GetRandomNumber(uint32_t bound); // from 0 up to the bound, excluding it; any number for bound 0
    float GetRealRandomNumber(float bound);   // likewise, in steps of 1/65536 of the bound

private:
    std::mt19937 mEngine;
};

class Platform {
public:
    // The first instance of the process seeds the random numbers from the clock. Without any they are those
    // of seed 1, and so is what the network emulator does: whatever must be unique does not come from here.
    static void CreateInstance();
    static void DeleteInstance();

    static void SetRandomNumberSeed(uint32_t seed); // for runs that must repeat
    static uint32_t GetRandomNumber(uint32_t bound);
    static float GetRealRandomNumber(float bound);

    // In stepped time the main thread does not sleep: the middleware's clock alone moves on, so that its
    // time-outs come due while song and picture stand still.
    static void Sleep(uint32_t milliseconds);
};

} // namespace Nimbrel

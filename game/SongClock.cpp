#include "game/SongClock.h"

#include <algorithm>

float SongClock::DeJitter(float ms) {
    constexpr int kEnough = 8; // inputs, to know the pace by
    constexpr float kPull = 0.1f;
    constexpr float kMaxError = 16;

    const int held = std::min(mCount, kHistory);
    const float oldest = mInputs[held < kHistory ? 0 : mCount % kHistory];
    const float newest = mInputs[(mCount + kHistory - 1) % kHistory];
    mInputs[mCount++ % kHistory] = ms;
    if (held == 0) return mOutput = ms;
    float steady = ms;
    if (held > kEnough) {
        const float expected = mOutput + (newest - oldest) / static_cast<float>(held - 1);
        steady = std::clamp(expected + kPull * (ms - expected), ms - kMaxError, ms + kMaxError);
    }
    return mOutput = std::max(steady, mOutput);
}

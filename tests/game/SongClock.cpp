#include "game/SongClock.h"

#include <gtest/gtest.h>

#include <cmath>

// A sound device moves on in blocks; what the eye follows must not.
TEST(SongClock, StepsEvenlyAndStaysClose) {
    constexpr float kFrame = 1000.0f / 60, kBlock = 5.3333f;
    SongClock clock;
    float before = 0, worst = 0;
    for (int frame = 1; frame < 600; ++frame) {
        const float heard = std::floor(static_cast<float>(frame) * kFrame / kBlock) * kBlock;
        const float shown = clock.DeJitter(heard);
        EXPECT_NEAR(shown, heard, 16);
        EXPECT_GE(shown, before);
        if (frame > 60) worst = std::max(worst, std::abs(shown - before - kFrame));
        before = shown;
    }
    EXPECT_LT(worst, 1) << "milliseconds, where the sound's steps differ by 5";

    clock.Reset();
    EXPECT_EQ(clock.DeJitter(100), 100) << "after a jump back";
}

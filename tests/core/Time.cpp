#include "core/CriticalSection.h"
#include "core/DateTime.h"
#include "core/Str.h"
#include "core/Timer.h"

#include <gtest/gtest.h>

#include <thread>

TEST(Timer, ShowsTheTimeUpToItsLastUpdate) {
    Timer timer;
    EXPECT_EQ(timer.SplitMs(), 0);
    timer.Restart();
    OSSleepTicks(2 * kOSTicksPerMillisecond);
    EXPECT_EQ(timer.Ms(), 0);
    const float first = timer.SplitMs();
    EXPECT_GE(first, 1.9f);
    timer.Start();
    timer.Stop();
    EXPECT_TRUE(timer.Running());
    timer.Stop();
    EXPECT_FALSE(timer.Running());
    const float total = timer.Ms();
    EXPECT_GE(total, first);
    EXPECT_EQ(timer.SplitMs(), total);
}

TEST(DateTime, CodesOrderLikeDates) {
    const DateTime dates[] = {{0, 0, 0, 1, 0, 100}, {1, 0, 0, 1, 0, 100},   {59, 59, 23, 31, 0, 100},
                              {0, 0, 0, 1, 1, 100}, {0, 0, 0, 31, 11, 107}, {0, 0, 0, 1, 0, 108}};
    EXPECT_EQ(dates[0].ToCode(), 86400);
    for (size_t i = 1; i < std::size(dates); ++i) {
        EXPECT_LT(dates[i - 1].ToCode(), dates[i].ToCode());
        EXPECT_LT(DateTimeCmp(dates[i - 1], dates[i]), 0);
        EXPECT_GT(DateTimeCmp(dates[i], dates[i - 1]), 0);
    }
}

TEST(DateTime, FillsInAFormat) {
    String text("%d %B %Y, %H:%M (%m/%y) 100%");
    DateTime{5, 4, 3, 2, 1, 108}.Format(text);
    EXPECT_EQ(text, "2 February 2008, 03:04 (2/08) 100%");
}

TEST(CriticalSection, AbandonGivesBackEveryLevel) {
    CriticalSection section;
    section.Abandon();
    section.Enter();
    section.Enter();
    std::thread([&section] { section.Abandon(); }).join();
    section.Abandon();
    std::thread([&section] { CritSecTracker other(&section); }).join();
    section.Enter();
    section.Exit();
}

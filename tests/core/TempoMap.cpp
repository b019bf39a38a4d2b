#include "core/TempoMap.h"

#include "core/BeatMap.h"

#include <gtest/gtest.h>

#include <climits>

TEST(TempoMap, KeepsOneTempo) {
    MultiTempoTempoMap map;
    map.AddTempoInfoPoint(0, 500000);
    EXPECT_FLOAT_EQ(map.TickToTime(480), 500);
    EXPECT_FLOAT_EQ(map.TimeToTick(250), 240);
}

TEST(TempoMap, AStandInHasOneTempoThroughout) {
    const SimpleTempoMap map(600);
    EXPECT_FLOAT_EQ(map.TickToTime(240), 300);
    EXPECT_FLOAT_EQ(map.TimeToTick(300), 240);
    EXPECT_FLOAT_EQ(map.GetTempo(7), 600);
    EXPECT_FLOAT_EQ(map.GetTempoBPM(7), 100);
}

TEST(TempoMap, ChangesTempo) {
    MultiTempoTempoMap map;
    map.AddTempoInfoPoint(0, 500000);
    map.AddTempoInfoPoint(960, 250000);
    map.Finalize();
    EXPECT_FLOAT_EQ(map.TickToTime(960), 1000);
    EXPECT_FLOAT_EQ(map.TickToTime(1440), 1250);
    EXPECT_FLOAT_EQ(map.TimeToTick(1250), 1440);
    EXPECT_FLOAT_EQ(map.GetTempoBPM(959), 120);
    EXPECT_FLOAT_EQ(map.GetTempoBPM(960), 240);
    EXPECT_FLOAT_EQ(map.GetTempo(960), 250);
    EXPECT_EQ(map.GetTempoChangePoint(1), 960);
    map.WipeTempoInfoPoints(960);
    EXPECT_EQ(map.GetNumTempoChangePoints(), 1);
}

TEST(TempoMap, TickZeroIsTimeZeroHoweverLateTheFirstTempo) {
    MultiTempoTempoMap map;
    map.AddTempoInfoPoint(480, 250000);
    EXPECT_EQ(map.TickToTime(0), 0);
    EXPECT_EQ(map.TimeToTick(0), 0);
    EXPECT_FLOAT_EQ(map.TickToTime(240), 125);
    EXPECT_FLOAT_EQ(map.TickToTime(960), 500);
}

TEST(TempoMap, WholeTicksStopAtTheEndsOfAnInt) {
    EXPECT_EQ(WholeTick(-1.9f), -1);
    EXPECT_EQ(WholeTick(1e30f), INT_MAX);
    EXPECT_EQ(WholeTick(-1e30f), INT_MIN);
}

TEST(BeatMap, CountsQuarterNotesWhenEmpty) {
    BeatMap map;
    EXPECT_FLOAT_EQ(map.Beat(720), 1.5f);
    EXPECT_FLOAT_EQ(map.BeatToTick(2.25f), 1080);
    EXPECT_TRUE(map.IsDownbeat(8));
    EXPECT_FALSE(map.IsDownbeat(9));
}

TEST(BeatMap, FollowsUnevenBeatsAndGoesOnBeyondThem) {
    BeatMap map;
    EXPECT_TRUE(map.AddBeat(0, 1));
    EXPECT_FLOAT_EQ(map.Beat(240), 0.5f) << "a lone beat";
    EXPECT_TRUE(map.AddBeat(480, 0));
    EXPECT_TRUE(map.AddBeat(1200, 0));
    EXPECT_FALSE(map.AddBeat(1200, 0));

    const struct {
        int mTick;
        float mBeat;
    } kPairs[] = {{-480, -1}, {0, 0}, {480, 1}, {840, 1.5f}, {1200, 2}, {1560, 2.5f}};
    for (const auto& pair : kPairs) {
        EXPECT_FLOAT_EQ(map.Beat(pair.mTick), pair.mBeat);
        EXPECT_FLOAT_EQ(map.BeatToTick(pair.mBeat), pair.mTick);
    }
    EXPECT_TRUE(map.IsDownbeat(0));
    EXPECT_FALSE(map.IsDownbeat(1));
    EXPECT_FALSE(map.IsDownbeat(3));
}

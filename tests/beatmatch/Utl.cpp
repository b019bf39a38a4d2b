#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/MercurySwitchFilter.h"
#include "beatmatch/TimeConversion.h"
#include "core/DataFile.h"

#include <gtest/gtest.h>

TEST(BeatMatchUtl, ReadsNumbersInChartText) {
    const char* text = "12.5x";
    EXPECT_FLOAT_EQ(ConsumeFloat(text), 12.5f);
    EXPECT_STREQ(text, "x");
    text = "1.2.3";
    EXPECT_FLOAT_EQ(ConsumeFloat(text), 1.2f);
    EXPECT_STREQ(text, ".3");
    text = ".5";
    EXPECT_FLOAT_EQ(ConsumeFloat(text), 0.5f);
    text = "-3";
    EXPECT_EQ(ConsumeNumber(text), 0);
    EXPECT_STREQ(text, "-3");
    text = "99999999999999999999";
    EXPECT_EQ(ConsumeNumber(text), 0x7FFFFFFF);
}

TEST(BeatMatchUtl, KnowsLanesAndPlayers) {
    EXPECT_TRUE(GemPlayableBy(0, 3));
    EXPECT_FALSE(GemPlayableBy(5, 1));
    EXPECT_EQ(GemNumSlots(37), 3);
    EXPECT_FALSE(HasSlot(0xFF, -1));
    EXPECT_EQ(InstrumentToTrackType("rhythm"), kBeatmatchGuitar);
    EXPECT_EQ(InstrumentToTrackType("harp"), kBeatmatchOther);
}

TEST(BeatMatchUtl, FindsNumbersInNestedArrays) {
    const DataNode array = DataNode::Adopt(DataReadString("1 (2 (7)) x", ScriptTrust::kDisc));
    EXPECT_TRUE(IsNumberAnywhereInArray(array.LiteralArray(), 7));
    EXPECT_FALSE(IsNumberAnywhereInArray(array.LiteralArray(), 8));
    EXPECT_FALSE(IsNumberAnywhereInArray(nullptr, 7));
}

TEST(TimeConversion, GoesByTheDefaultMapsWithoutASong) {
    EXPECT_FLOAT_EQ(BeatToMs(2), 2000);
    EXPECT_FLOAT_EQ(SecondsToBeat(1.5f), 1.5f);
    EXPECT_FLOAT_EQ(MsToBeat(1e30f), MsToBeat(1e29f)) << "times beyond every song are all its end";
    EXPECT_GT(MsToBeat(1e30f), 1e6f);
}

TEST(MercurySwitchFilter, SmoothsTheTilt) {
    LowPassMercurySwitchFilter filter(0.5f, 0.6f, 0.3f);
    EXPECT_FALSE(filter.Poll(17, 1));
    EXPECT_TRUE(filter.Poll(34, 1));
    EXPECT_TRUE(filter.Poll(51, 0)) << "0.375";
    EXPECT_FALSE(filter.Poll(68, 0));
    EXPECT_TRUE(filter.Poll(268, 1)) << "a long pause counts as six frames";
}

TEST(MercurySwitchFilter, NeedsFramesInARow) {
    AnySignMercurySwitchFilter filter(200, 3, 0.7f);
    const float tilts[] = {1, 1, 0, 1, 1, 1, 0};
    const bool on[] = {false, false, false, false, false, true, true};
    for (int i = 0; i < 7; ++i) EXPECT_EQ(filter.Poll(i * 17.0f, tilts[i]), on[i]) << i;
    EXPECT_FALSE(filter.Poll(5 * 17 + 200, 0));
}

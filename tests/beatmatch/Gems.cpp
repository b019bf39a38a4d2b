#include "beatmatch/FillInfo.h"
#include "beatmatch/GameGemList.h"
#include "beatmatch/PhraseAnalyzer.h"
#include "beatmatch/PhraseDB.h"
#include "beatmatch/SlotChannelMapping.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/TempoMap.h"

#include <gtest/gtest.h>

namespace {

MultiGemInfo Gem(int tick, int slots, StrumMode mode = kAutomaticStrum) {
    MultiGemInfo info;
    info.mTick = tick;
    info.mMs = float(tick);
    info.mSlots = slots;
    info.mStrumMode = mode;
    return info;
}

TEST(GameGemList, KeepsGemsApart) {
    GameGemList list(0, 170);
    EXPECT_TRUE(list.AddMultiGem(Gem(480, 1)));
    EXPECT_TRUE(list.AddMultiGem(Gem(480, 2)));
    EXPECT_FALSE(list.AddMultiGem(Gem(490, 4)));
    EXPECT_TRUE(list.AddMultiGem(Gem(491, 4)));
    EXPECT_FALSE(list.AddMultiGem(Gem(400, 4)));
    EXPECT_EQ(list.NumGems(), 3);
}

TEST(GameGemList, FindsHammerOns) {
    const struct {
        const char* what;
        MultiGemInfo gem;
        int chordHopos;
        bool noStrum;
    } kCases[] = {
        {"close enough", Gem(170, 2), 0, true},
        {"too far", Gem(171, 2), 0, false},
        {"the same lane", Gem(100, 1), 0, false},
        {"a chord", Gem(100, 6), 0, false},
        {"a chord, allowed", Gem(100, 6), 1, true},
        {"forced strum", Gem(100, 2, kForcedStrum), 0, false},
        {"forced hammer-on", Gem(900, 1, kForcedHammerOn), 0, true},
    };
    for (const auto& test : kCases) {
        DataVariable("chord_hopos") = test.chordHopos;
        GameGemList list(0, 170);
        list.AddMultiGem(Gem(0, 1));
        list.AddMultiGem(test.gem);
        EXPECT_EQ(list.GetGem(1).mNoStrum, test.noStrum) << test.what;
    }
    DataVariable("chord_hopos") = 0;
}

TEST(GameGemList, FindsTheClosestGem) {
    GameGemList list(0, 170);
    EXPECT_EQ(list.ClosestMarkerIdx(5), -1 + 1);
    for (int tick : {1000, 2000, 3000}) list.AddMultiGem(Gem(tick, 1));
    EXPECT_EQ(list.ClosestMarkerIdx(0), 0);
    EXPECT_EQ(list.ClosestMarkerIdx(1500), 0);
    EXPECT_EQ(list.ClosestMarkerIdx(1501), 1);
    EXPECT_EQ(list.ClosestMarkerIdx(9000), 2);
    EXPECT_EQ(list.ClosestMarkerIdxAtOrAfter(2000), 1);
    EXPECT_EQ(list.ClosestMarkerIdxAtOrAfter(3001), -1);
    EXPECT_EQ(list.ClosestMarkerIdxAtOrAfterTick(1001), 1);
    EXPECT_FLOAT_EQ(list.TimeAtNext(2), 7000);
}

TEST(GameGemList, RepeatsASection) {
    GameGemList list(0, 170);
    for (int i = 0; i < 7; ++i) list.AddMultiGem(Gem(i * 480, 1 << i % 5));
    list.CopyGems(480, 1440, 9600, 3, 9600 + 2400, &list);
    std::vector<int> ticks;
    for (int i = 0; i < 7; ++i) ticks.push_back(list.GetGem(i).mTick);
    EXPECT_EQ(ticks, (std::vector<int>{9600, 10080, 10560, 11040, 11520, 21520, 31520}));
    EXPECT_EQ(list.GetGem(3).mSlots, 1 << 2);
}

TEST(GameGemList, GemsOfOneTimeKeepTheirPlaces) {
    GameGemList list(0, 170);
    for (int i = 0; i < 40; ++i) list.AddMultiGem(Gem(480 + i / 5 * 100, 1 << i % 5));
    list.RecalculateGemTimes(SimpleTempoMap(500));
    for (int i = 0; i < 40; ++i) EXPECT_EQ(list.GetGem(i).mSlots, 1 << i % 5);
    EXPECT_FLOAT_EQ(list.TimeAt(0), 500);
}

TEST(GameGem, FlipsTwoLanes) {
    const int kLanes[][2] = {{2, 4}, {4, 2}, {6, 6}, {1, 1}};
    for (const auto& lanes : kLanes) {
        GameGem gem(Gem(0, lanes[0]));
        gem.Flip();
        EXPECT_EQ(gem.mSlots, lanes[1]);
    }
}

TEST(PhraseList, HoldsBothEnds) {
    PhraseList phrases;
    phrases.AddPhrase(100, 480, 100, 480);
    phrases.AddPhrase(500, 1920, 100, 480);
    for (int tick : {480, 960, 1920, 2400}) EXPECT_TRUE(phrases.IsTickInPhrase(tick)) << tick;
    for (int tick : {479, 961, 1919, 2401}) EXPECT_FALSE(phrases.IsTickInPhrase(tick)) << tick;
    EXPECT_TRUE(phrases.IsMsInPhrase(200));
    EXPECT_FALSE(phrases.IsMsInPhrase(200.5f));
}

TEST(PhraseAnalyzer, JoinsPhrasesThatBeginTogether) {
    PhraseAnalyzer analyzer;
    analyzer.AddInfo(2, 1000, 2000, false);
    analyzer.AddInfo(3, 1000, 2000, true); // a singer's
    analyzer.AddInfo(0, 1479, 2000, false);
    analyzer.AddInfo(1, 1480, 3000, false);
    analyzer.Analyze();
    EXPECT_EQ(analyzer.GetPhrases(), (std::vector<int>{8, 5, 2}));
    std::vector<int> ids;
    for (const RawPhrase& phrase : analyzer.GetRawPhrases()) ids.push_back(phrase.mID);
    EXPECT_EQ(ids, (std::vector<int>{1, 0, 1, 2}));

    PhraseAnalyzer empty;
    empty.Analyze();
    EXPECT_EQ(empty.GetPhrases(), std::vector<int>{0});
}

TEST(FillInfo, MovesFillsOntoItsGrid) {
    FillInfo fills;
    EXPECT_TRUE(fills.AddFill(464, 100));
    EXPECT_TRUE(fills.AddFill(575, 870));
    EXPECT_FALSE(fills.AddFill(1400, 100));
    ASSERT_EQ(fills.Fills().size(), 2u);
    EXPECT_EQ(fills.Fills()[0].mStart, 450);
    EXPECT_EQ(fills.Fills()[1].mStart, 570);
    EXPECT_EQ(fills.Fills()[1].mEnd, 1440);
    EXPECT_FALSE(fills.FillAt(1440, false));
    EXPECT_TRUE(fills.FillAt(1440, true));
    EXPECT_FALSE(fills.FillAt(449, true));
    FillExtent fill;
    EXPECT_TRUE(fills.NextFillExtents(451, fill));
    EXPECT_EQ(fill.mStart, 570);
    EXPECT_TRUE(fills.FillExtentAtOrBefore(569, fill));
    EXPECT_EQ(fill.mStart, 450);
}

TEST(DrumMap, JoinsChangesOfOneTick) {
    DrumMap map;
    EXPECT_TRUE(map.LaneOn(480, 2));
    EXPECT_TRUE(map.LaneOn(480, 3));
    EXPECT_FALSE(map.LaneOn(481, 3));
    EXPECT_TRUE(map.LaneOff(960, 2));
    EXPECT_EQ(map.LanesAt(479), 0);
    EXPECT_EQ(map.LanesAt(480), 12);
    EXPECT_EQ(map.LanesAt(5000), 8);
    EXPECT_EQ(map.Lanes().Size(), 3);
}

// "slot 0/slot 1/..." of a channel list.
std::string Slots(const char* spec, bool mass) {
    const DataNode submixes =
        DataNode::Adopt(DataReadString("submixes (kit (0 (1 2) 3 (4 5)))", ScriptTrust::kDisc));
    const DataNode list = DataNode::Adopt(DataReadString(spec, ScriptTrust::kDisc));
    const SubmixCollection collection(submixes.LiteralArray());
    const auto mapping = NewSlotChannelMapping(&collection, list.LiteralArray(), mass);
    std::string text;
    for (int slot = 0; slot < mapping->GetNumSlots(); ++slot) {
        std::vector<int> channels;
        mapping->FillChannelList(channels, slot);
        for (int channel : channels) text += std::to_string(channel) + " ";
        text += "/";
    }
    return text;
}

TEST(SlotChannelMapping, LaysChannelsOut) {
    EXPECT_EQ(Slots("7", false), "7 /");
    EXPECT_EQ(Slots("7 8", false), "7 8 /");
    EXPECT_EQ(Slots("7 (8 9) 10", true), "7 8 9 10 /");
    EXPECT_EQ(Slots("7 (8 9) 10", false), "7 /8 9 /10 /");
    EXPECT_EQ(Slots("kit 10 11 12 13 14 15", false), "10 /11 12 /13 /14 15 /");
    EXPECT_EQ(Slots("kit 10 11 12", false), "10 /11 12 ///") << "too few channels";
    EXPECT_EQ(Slots("other 10 11 12", false), "10 /11 /12 /");
}

TEST(SlotChannelMapping, HasNoBitsForHighChannels) {
    const DataNode list = DataNode::Adopt(DataReadString("3 35", ScriptTrust::kDisc));
    EXPECT_EQ(MassChannelMapping(list.LiteralArray()).ChannelBitfield(0), 8u);
}

} // namespace

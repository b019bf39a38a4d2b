// How the drum trainer reads the beats of its chart.
#include "beatmatch/DataEventList.h"
#include "core/DataFile.h"
#include "meta/training/DrumTrainerBeats.h"

#include <gtest/gtest.h>

namespace {

constexpr int kQuarter = 480;

// Events by their quarter of the chart: "0 (bpm 90)".
std::vector<BeatData> Read(const std::vector<std::pair<float, const char*>>& events) {
    DataEventList list;
    for (const auto& [quarter, text] : events) {
        const DataArrayPtr message(DataReadString(text, ScriptTrust::kDisc));
        message->Insert(0, DataNode(0)); // as every message begins
        list.InsertEvent(quarter, quarter, DataNode(message), list.Size());
    }
    return InitBeatData(list);
}

TEST(DrumBeats, HaveWhatTheChartSaysOfThem) {
    const std::vector<BeatData> beats = Read({{4, "start_drum_trainer_beat waltz"},
                                              {4, "bpm 95"},
                                              {4, "time_signature 3 4"},
                                              {4, "drum_trainer_track_speed 8.5"},
                                              {4, "tom_beat"},
                                              {4, "set_sample 1 snare.cue"},
                                              {4, "crowd_clap"},
                                              {10, "end_drum_trainer_beat"},
                                              {12, "start_drum_trainer_beat plain"},
                                              {16, "end_drum_trainer_beat"}});
    ASSERT_EQ(beats.size(), 2u);
    const BeatData& waltz = beats[0];
    EXPECT_EQ(waltz.mName, "waltz");
    EXPECT_EQ(waltz.mStartTick, 4 * kQuarter);
    EXPECT_EQ(waltz.Length(), 6 * kQuarter);
    EXPECT_EQ(waltz.mDefaultBPM, 95);
    EXPECT_EQ(waltz.mNumerator, 3);
    EXPECT_EQ(waltz.mTrackSpeed, 8.5f);
    EXPECT_TRUE(waltz.mTomBeat);
    EXPECT_EQ(waltz.mSamples[1], "snare.cue");
    EXPECT_EQ(waltz.mFillSamples[1], "snare.cue");
    EXPECT_FALSE(waltz.HasFill());
    EXPECT_EQ(beats[1].mDefaultBPM, 120) << "nothing stays from the beat before";
}

TEST(DrumBeats, EndWithTheirFillWhicheverComesLast) {
    for (const float fillEnd : {7.5f, 9.0f}) {
        const std::vector<BeatData> beats =
            Read(fillEnd < 8
                     ? std::vector<std::pair<float, const char*>>{{0, "start_drum_trainer_beat a"},
                                                                  {6, "start_drum_trainer_fill"},
                                                                  {6, "set_sample 0 tom1.cue"},
                                                                  {fillEnd, "end_drum_trainer_fill"},
                                                                  {8, "end_drum_trainer_beat"}}
                     : std::vector<std::pair<float, const char*>>{{0, "start_drum_trainer_beat a"},
                                                                  {6, "start_drum_trainer_fill"},
                                                                  {6, "set_sample 0 tom1.cue"},
                                                                  {8, "end_drum_trainer_beat"},
                                                                  {fillEnd, "end_drum_trainer_fill"}});
        ASSERT_EQ(beats.size(), 1u);
        EXPECT_EQ(beats[0].mFillStart, 6 * kQuarter);
        EXPECT_EQ(beats[0].mFillEnd, static_cast<int>(fillEnd * kQuarter));
        EXPECT_TRUE(beats[0].mSamples[0].Null()) << "a drum of the fill alone";
        EXPECT_EQ(beats[0].mFillSamples[0], "tom1.cue");
    }
}

TEST(DrumBeats, AreLeftOutWhenNobodyCouldPlayThem) {
    EXPECT_TRUE(Read({{4, "start_drum_trainer_beat no_length"}, {4, "end_drum_trainer_beat"}}).empty());
    EXPECT_TRUE(
        Read({{0, "start_drum_trainer_beat still"}, {0, "bpm 0"}, {4, "end_drum_trainer_beat"}}).empty());
    EXPECT_TRUE(Read({{4, "end_drum_trainer_beat"}}).empty());
    const auto beats = Read({{0, "start_drum_trainer_beat far"},
                             {0, "set_sample 8 kick.cue"},
                             {0, "set_sample -1 kick.cue"},
                             {4, "end_drum_trainer_beat"}});
    ASSERT_EQ(beats.size(), 1u);
    for (const Symbol sample : beats[0].mSamples) EXPECT_TRUE(sample.Null());
}

} // namespace

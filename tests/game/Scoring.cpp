#include "Band.h"

#include <gtest/gtest.h>

namespace {

TEST(Scoring, StreaksMultiply) {
    const Band band({"guitar"});
    const struct {
        const char* type;
        int streak;
        int multiplier;
        float fraction; // toward the next one
    } kCases[] = {
        {"guitar", 0, 1, 0},   {"guitar", 9, 1, 0.9f}, {"guitar", 10, 2, 0}, {"guitar", 29, 3, 0.9f},
        {"guitar", 300, 4, 1}, {"bass", 45, 5, 0.5f},  {"bass", 50, 6, 1},   {"vocals", 3, 4, 1},
    };
    for (const auto& each : kCases) {
        EXPECT_EQ(TheScoring->GetStreakMult(each.streak, each.type), each.multiplier)
            << each.type << each.streak;
        EXPECT_FLOAT_EQ(TheScoring->GetPartialStreakFraction(each.streak, each.type), each.fraction);
    }
    EXPECT_EQ(TheScoring->GetTailPoints(kTrackGuitar, 240), 13) << "half a point is rounded up";
    EXPECT_EQ(TheScoring->ClassifyHit(25), Scoring::kPerfect);
    EXPECT_EQ(TheScoring->ClassifyHit(60), Scoring::kGood);
    EXPECT_EQ(TheScoring->ClassifyHit(61), Scoring::kPoor);
}

// A guitar part of 1000 points with solos of 400: stars at 200, 500, 1000, 1900, 3000, and for experts 3900.
TEST(Scoring, ScoresEarnStars) {
    const Band band({"guitar"});
    const struct {
        int score;
        Difficulty difficulty;
        float stars;
    } kCases[] = {
        {0, kDifficultyExpert, 0},      {100, kDifficultyExpert, 0.5f},  {200, kDifficultyExpert, 1},
        {750, kDifficultyExpert, 2.5f}, {2999, kDifficultyHard, 4.999f}, {3450, kDifficultyExpert, 5.5f},
        {3900, kDifficultyExpert, 6},   {3900, kDifficultyHard, 5},
    };
    for (const auto& each : kCases) {
        band.mUsers[0]->SetDifficulty(each.difficulty);
        EXPECT_NEAR(TheScoring->GetNumStarsFloat(each.score, 1 << kTrackGuitar, 1000, 400, true), each.stars,
                    0.001f)
            << each.score;
    }
    EXPECT_EQ(TheScoring->GetNumStarsFloat(0, 1 << kTrackGuitar, 0, 0, true), 0) << "nothing to play";
    EXPECT_EQ(TheScoring->GetScoreForStars(3, 1 << kTrackGuitar, 1000), 1001);
    EXPECT_EQ(TheScoring->GetStarRating(0), Symbol());
    EXPECT_EQ(TheScoring->GetStarRating(6), "gold_stars");
}

TEST(CrowdRating, MovesWithinItsRange) {
    const Band band({"guitar"});
    CrowdRating crowd(band.mUsers[0], kDifficultyExpert);
    EXPECT_FLOAT_EQ(crowd.GetDisplayValue(), 0.5f);
    const float before = crowd.GetRawValue();
    crowd.Update(1, 1);
    EXPECT_FLOAT_EQ(crowd.GetRawValue(), before + 0.008f * (1 - before));
    for (int i = 0; i < 1000; ++i) crowd.Update(0, 1);
    EXPECT_FLOAT_EQ(crowd.GetValue(), 0.3f) << "early in a song the crowd is patient";
    EXPECT_TRUE(crowd.CantFailYet());
    crowd.Poll(0.5f);
    for (int i = 0; i < 20; ++i) crowd.Update(0, 1);
    EXPECT_TRUE(crowd.IsBelowLoseLevel());
    for (int i = 0; i < 1000; ++i) crowd.Update(1, 1);
    EXPECT_EQ(crowd.GetValue(), 1);
    EXPECT_EQ(crowd.GetExcitement(), kExcitementPeak);
}

TEST(Stats, TravelUnchanged) {
    Stats stats;
    stats.mHitCount = 321;
    stats.mNotesHitFraction = 0.75f;
    stats.mGemsHit = 7;
    stats.mPausedBySystemUI = true;
    MemStream empty;
    stats.SaveForEndGame(empty);
    EXPECT_EQ(empty.Size(), 90);

    stats.SetVocalSingerAndPartCounts(2, 3);
    stats.SetSingerPartPercentage(1, 2, 0.9f);
    stats.SetSingerPartPercentage(1, 0, 0.4f);
    stats.SetSingerPartPercentage(5, 0, 0.4f);
    MemStream stream;
    stats.SaveForEndGame(stream);
    EXPECT_EQ(stream.Size(), 90 + 8 * 3 + 8 * 2 * 3);
    stream.Seek(0, BinStream::kSeekBegin);
    Stats copy;
    ASSERT_TRUE(copy.LoadForEndGame(stream));
    EXPECT_EQ(copy.mHitCount, 321);
    EXPECT_EQ(copy.mGemsHit, 7);
    EXPECT_TRUE(copy.mPausedBySystemUI);
    EXPECT_EQ(copy.GetSingerRankedPart(1, 0), 2) << "the best part comes first";
    EXPECT_EQ(copy.GetSingerRankedPercentage(1, 1), 0.4f);

    // The number of singers stands at byte 41.
    for (int size : {40, 89, stream.Size() - 1}) {
        MemStream cut;
        cut.Write(stream.Buffer(), size);
        cut.Seek(0, BinStream::kSeekBegin);
        EXPECT_FALSE(copy.LoadForEndGame(cut)) << size;
    }
    stream.Buffer()[41] = 0x7F;
    stream.Seek(0, BinStream::kSeekBegin);
    EXPECT_FALSE(copy.LoadForEndGame(stream));
    EXPECT_EQ(copy.mHitCount, 321) << "a bad record changes nothing";
}

} // namespace

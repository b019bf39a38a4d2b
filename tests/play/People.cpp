// The songs as people play and sing them: never exactly, and with mistakes. Easy has to forgive, and expert
// has to be worth the effort.
#include "Hands.h"
#include "Stage.h"
#include "Voice.h"

#include "game/RovuPerformer.h"

#include <gtest/gtest.h>

namespace {

// How the band's only player, or its first, came off.
struct Outcome {
    explicit Outcome(Stage& stage) {
        const Player& player = *stage.GetGame().GetActivePlayer(0);
        const RovuPerformer& band = *stage.GetGame().GetMainPerformer();
        mStreak = player.GetLongestStreak();
        mStars = band.GetNumStars();
        mDeploys = player.GetStats().mDeployCount;
        mHit = player.GetNotesHitFraction();
        mCrowd = player.GetCrowdRating();
        mLost = band.IsLost();
    }

    int mStreak, mStars, mDeploys;
    float mHit, mCrowd;
    bool mLost;
};

constexpr int kGoldStars = 6;
constexpr const char* kSongs[] = {"gaslight", "lanterns", "oddsocks"};

// ---- Hands

constexpr Skill kFlawless{40, 0}, kPractised{40, 0.04f}, kBeginner{130, 0.35f};

class Playing : public testing::TestWithParam<std::tuple<const char*, const char*>> {
protected:
    Outcome Play(Difficulty difficulty, const Skill& skill) {
        const auto [song, instrument] = GetParam();
        Stage stage(song, difficulty, {{instrument, false}});
        stage.mEnergy = true;
        Hands hands(*stage.GetGame().GetActivePlayer(0), skill);
        stage.Play([&] { hands.Frame(stage.GetGame().GetSongMs()); });
        return Outcome(stage);
    }
};
INSTANTIATE_TEST_SUITE_P(
    Songs, Playing, testing::Combine(testing::ValuesIn(kSongs), testing::Values("guitar", "bass", "drum")),
    [](const auto& info) { return std::string(std::get<0>(info.param)) + "_" + std::get<1>(info.param); });

TEST_P(Playing, TakesPeopleAsTheyAre) {
    const Outcome flawless = Play(kDifficultyExpert, kFlawless);
    EXPECT_GT(flawless.mHit, 0.99f) << "human timing is good enough";
    EXPECT_EQ(flawless.mStars, kGoldStars);
    EXPECT_GT(flawless.mDeploys, 0);

    const Outcome practised = Play(kDifficultyHard, kPractised);
    EXPECT_FALSE(practised.mLost);
    EXPECT_NEAR(practised.mStars, 4, 1);

    EXPECT_LT(Play(kDifficultyExpert, kBeginner).mCrowd, 0.4f) << "lost, or nearly";
    EXPECT_FALSE(Play(kDifficultyMedium, kBeginner).mLost);
    EXPECT_GE(Play(kDifficultyEasy, kBeginner).mStars, 2);
}

// ---- Voices

constexpr Manner kAmateur{.mUnsure = 0.6f, .mWobble = 0.5f, .mNoise = 0.15f, .mLateMs = 90};

Manner Transposed(Manner manner, float semitones) {
    manner.mTranspose = semitones;
    return manner;
}

// In harmony each microphone takes the part of its number; otherwise all sing the lead.
void Sing(Stage& stage, const std::vector<Manner>& manners, bool harmony = false) {
    stage.mEnergy = true;
    stage.Screen().StartGame();
    stage.PlayTo(0);
    std::vector<Voices::Voice> voices;
    for (const Manner& manner : manners)
        voices.push_back({*TheSongDB->GetVocalNoteList(harmony ? int(voices.size()) : 0), manner});
    const Voices singing(voices);
    stage.PlayOn();
}

Outcome Sing(const char* song, Difficulty difficulty, const Manner& manner) {
    Stage stage(song, difficulty, {{"vocals", false}});
    Sing(stage, {manner});
    return Outcome(stage);
}

class Singing : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Songs, Singing, testing::ValuesIn(kSongs),
                         [](const auto& info) { return info.param; });

TEST_P(Singing, CountsInEveryOctave) {
    for (float octave : {-12.0f, 12.0f}) {
        SCOPED_TRACE(octave);
        const Outcome amateur = Sing(GetParam(), kDifficultyMedium, Transposed(kAmateur, octave));
        EXPECT_GT(amateur.mHit, 0.95f);
        EXPECT_GE(amateur.mStars, 5);
    }
}

TEST_P(Singing, NeedsNoLoudVoice) {
    const Outcome quiet = Sing(GetParam(), kDifficultyExpert, {.mLateMs = 60, .mLevel = -30});
    EXPECT_EQ(quiet.mStars, kGoldStars);
    EXPECT_GT(quiet.mDeploys, 0);
}

TEST_P(Singing, AToneOffEarnsNoStreak) {
    const Outcome off = Sing(GetParam(), kDifficultyHard, {.mTranspose = 2});
    EXPECT_LT(off.mHit, 0.2f);
    EXPECT_LE(off.mStreak, 1);
}

// Whose television sounds late, as calibration has found out
struct LateSpeakers : ProfileHost {
    static constexpr float kLateMs = 250;
    float GetSyncOffset(int) const override { return -kLateMs; }
};

TEST(Singers, AreJudgedByWhatTheyHear) {
    const Manner singer{.mLateMs = 60 + LateSpeakers::kLateMs};
    const Outcome unknown = Sing("gaslight", kDifficultyExpert, singer);
    LateSpeakers speakers;
    TheProfiles.Provide(&speakers);
    const Outcome calibrated = Sing("gaslight", kDifficultyExpert, singer);
    TheProfiles.Provide(nullptr);
    EXPECT_EQ(calibrated.mStars, kGoldStars);
    EXPECT_LT(unknown.mHit, calibrated.mHit - 0.2f);
}

TEST(Singers, ShareTheHarmonies) {
    Stage stage("lanterns", kDifficultyMedium, {{"vocals", false, true}});
    Sing(stage, {kAmateur, Transposed(kAmateur, -12), kAmateur}, true);
    const Stats& stats = stage.GetGame().GetActivePlayer(0)->GetStats();
    for (int singer = 0; singer < 3; ++singer) EXPECT_EQ(stats.GetSingerRankedPart(singer, 0), singer);
    EXPECT_GT(stats.mTripleHarmonyHit, stats.mTripleHarmonyTotal / 2);
}

TEST(Singers, DuelAtAMicrophoneEach) {
    const Mode mode("h2h_score_duel_local");
    Stage stage("gaslight", kDifficultyMedium, {{"vocals", false}, {"vocals", false}});
    Sing(stage, {Transposed(kAmateur, 2), kAmateur});
    EXPECT_EQ(stage.GetGame().GetResult(true), kGameSecondRovuWon);
    EXPECT_GT(stage.GetGame().GetContestScore(1), 2 * stage.GetGame().GetContestScore(0));
}

} // namespace

#include "Band.h"

#include <gtest/gtest.h>

namespace {

// A guitar track with a gem on every beat of [first, last).
void AddGems(Band& band, int first, int last) {
    for (int beat = first; beat < last; ++beat) band.Gem(static_cast<float>(beat), beat % 3);
}

TEST(GemPlayer, PerfectPlayEarnsWhatThePartIsWorth) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 60);
    band.Gem(61, 0).Gem(61, 2).Gem(64, 1, 4); // a chord, and a gem held for four beats
    band.Load();
    EXPECT_EQ(band.GetPlayer(0).GetBaseMaxPoints(), 56 * 50 + 2 * 50 + 50 + 4 * 25);
    // Multipliers begin with the 10th, 20th and 30th gem.
    EXPECT_EQ(band.GetPlayer(0).GetBaseMaxStreakPoints(), (9 + 2 * 10 + 3 * 10 + 4 * 27) * 50 + 4 * 250);
    band.Autoplay({true});
    band.PlayTo(70);
    EXPECT_EQ(band.GetPlayer(0).GetCurrentStreak(), 58);
    EXPECT_EQ(band.GetPlayer(0).GetScore(), band.GetPlayer(0).GetBaseMaxStreakPoints());
    EXPECT_EQ(band.GetPlayer(0).GetNotesHitFraction(), 1);
    EXPECT_EQ(band.Rovu().MainPerformer()->GetScore(), band.GetPlayer(0).GetScore());
}

TEST(GemPlayer, MissesBreakStreaksAndMoveTheCrowd) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 100);
    band.Load();
    Player& player = band.GetPlayer(0);
    band.Autoplay({true});
    band.PlayTo(20);
    const float liked = player.GetCrowdRating();
    EXPECT_EQ(player.GetCurrentStreak(), 16);
    band.Autoplay({false});
    band.PlayTo(30);
    EXPECT_EQ(player.GetCurrentStreak(), 0);
    EXPECT_EQ(player.GetLongestStreak(), 16);
    EXPECT_LT(player.GetCrowdRating(), liked);
    EXPECT_EQ(player.GetIndividualMultiplier(), 1);
    band.Autoplay({true});
    band.PlayTo(41);
    EXPECT_EQ(player.GetIndividualMultiplier(), 2);
}

// Half a bar held of four beats: the head, and half of the tail.
TEST(GemPlayer, ASustainPaysWhileItIsHeld) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    band.Gem(4, 0, 4).Gem(20);
    band.Load();
    band.Autoplay({true});
    band.PlayTo(5);
    band.Gems().ReleaseGem(0, 6 * kBeatMs, 0, 0);
    EXPECT_NEAR(band.GetPlayer(0).GetScore(), 50 + 2 * 25, 1) << "parts of points are cut off";
    EXPECT_EQ(band.GetPlayer(0).GetStats().mGemsHit, 1);
}

TEST(GemPlayer, TellsScriptsWhatWasHit) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 13); // three on each of three lanes
    band.Gem(13, 3, 3);
    band.Load();
    band.Autoplay({true});
    band.PlayTo(8.5f); // on the beats 4 to 8
    band.Autoplay({false});
    band.PlayTo(20);
    const auto ask = [&](const Message& question) { return band.GetPlayer(0).Send(question).Int(); };
    EXPECT_EQ(ask(Message("percent_hit")), 50);
    EXPECT_EQ(ask(Message("percent_hit_gems", 1 << 0)), 33);
    EXPECT_EQ(ask(Message("percent_hit_gems", 1 << 1)), 66);
    EXPECT_EQ(ask(Message("percent_hit_gems", 1 << 4)), 0) << "there is none";
    for (const int gem : {-1, 0, 9, 10}) EXPECT_EQ(ask(Message("get_gem_is_sustained", gem)), gem == 9);
}

TEST(GemPlayer, SwingsOutsideTheSongCostNothing) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 8, 20);
    band.Load();
    GemPlayer& player = band.Gems();
    band.Autoplay({true});
    const auto miss = [&](float beat, int gem) {
        band.PlayTo(beat);
        const int streak = player.GetCurrentStreak();
        player.Miss(0, 0, beat * kBeatMs, gem);
        return player.GetCurrentStreak() == streak;
    };
    EXPECT_TRUE(miss(7.4f, 0));
    EXPECT_FALSE(miss(12.3f, 5));
    EXPECT_TRUE(miss(19.5f, 11));
}

TEST(GemPlayer, ASoloPaysByTheShareOfItsGems) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 40);
    band.Phrase(8, 20, 103);
    band.Load();
    band.Autoplay({true});
    band.PlayTo(24.5f); // 17 of 20
    band.Autoplay({false});
    band.PlayTo(27.5f);
    band.Autoplay({true});
    const int before = band.GetPlayer(0).GetScore();
    const int streak = band.GetPlayer(0).GetCurrentStreak();
    ASSERT_EQ(streak, 0);
    band.PlayTo(28.9f);
    EXPECT_EQ(band.GetPlayer(0).GetScore(), before + 50 + 20 * 60);
    EXPECT_EQ(band.GetPlayer(0).GetStats().mSoloPercentage, 85);
    EXPECT_FALSE(band.GetPlayer(0).GetStats().mAllSolosPerfect);
}

// A solo that its player failed in is over with it, and the next one counts.
TEST(GemPlayer, AFailureLosesOneSoloOnly) {
    Band band({"guitar", "bass"});
    band.Chart().Track("PART BASS");
    AddGems(band, 4, 80);
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 80);
    band.Phrase(8, 8, 103).Phrase(40, 8, 103);
    band.Load();
    band.Autoplay({true, true});
    band.PlayTo(10);
    Player& player = band.GetPlayer(0);
    player.SetEnabledState(kPlayerFailed, nullptr);
    band.PlayTo(18);
    EXPECT_EQ(player.GetStats().mSoloPercentage, 0);
    player.Save(nullptr);
    band.PlayTo(50);
    EXPECT_EQ(player.GetStats().mSoloPercentage, 100);
    EXPECT_FALSE(player.GetStats().mAllSolosPerfect);
}

// Four free beats, and half a beat of grace.
TEST(GemPlayer, AfterTheFreePartAWrongSwingBlowsTheBigEnding) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 20);
    for (int lane = 0; lane < 5; ++lane) band.Phrase(20, 4, 120 + lane);
    band.Gem(27).Gem(28).Marker(20, "coda").Load();
    GemPlayer& player = band.Gems();
    band.Autoplay({true});
    const auto blows = [&](float beat) {
        band.PlayTo(beat);
        const int streak = player.GetCurrentStreak();
        const float crowd = player.GetRawCrowdRating();
        player.Miss(0, 0, beat * kBeatMs, -1);
        EXPECT_EQ(player.GetCurrentStreak(), streak) << "it costs the ending alone";
        EXPECT_EQ(player.GetRawCrowdRating(), crowd);
        return player.IsCodaBlown();
    };
    EXPECT_FALSE(blows(22));
    player.FillSwing(0, 1, 2, Band::Tick(22), true, false);
    EXPECT_EQ(player.GetStats().mBestFillHitCount, 0) << "it is no fill";
    EXPECT_FALSE(blows(24.3f));
    EXPECT_TRUE(blows(25.5f));
}

TEST(GemPlayer, TheBigEndingIsOpenToWhoeverMissesTheLastGemBeforeIt) {
    for (const bool hits : {true, false}) {
        Band band({"drum"});
        band.Chart().Track("PART DRUMS");
        band.Gem(18).Gem(19.9f).Gem(27);
        for (int lane = 0; lane < 5; ++lane) band.Phrase(20, 4, 120 + lane);
        band.Marker(20, "coda").Load();
        GemPlayer& drums = band.Gems();
        band.PlayTo(20.05f);
        ASSERT_TRUE(drums.InCoda());
        const int score = drums.GetScore();
        if (hits) drums.Hit(0, 20.05f * kBeatMs, 1, false, false);
        EXPECT_EQ(drums.GetScore() > score, hits);
        band.PlayTo(23);
        EXPECT_FALSE(drums.IsCodaBlown());
        band.PlayTo(28);
        EXPECT_TRUE(drums.IsCodaBlown());
    }
}

TEST(GemPlayer, GemsUnderAPlayedFillAreIgnored) {
    Band band({"drum"});
    band.Chart().Track("PART DRUMS");
    AddGems(band, 4, 40);
    band.Load();
    GemPlayer& drums = band.Gems();
    band.Autoplay({true});
    band.PlayTo(10.5f);
    band.Autoplay({false});
    drums.FillSwing(0, 1, 2, Band::Tick(11), true, false);
    EXPECT_EQ(drums.GetStats().mBestFillHitCount, 1);
    drums.FillComplete(1, Band::Tick(14));
    const int streak = drums.GetCurrentStreak();
    band.PlayTo(14.8f);
    EXPECT_EQ(drums.GetCurrentStreak(), streak);
    band.PlayTo(15.8f);
    EXPECT_EQ(drums.GetCurrentStreak(), 0) << "the next one counts again";
}

// What the player's calibration says
class Calibrated : ProfileHost {
public:
    explicit Calibrated(float ms) : mMs(ms) { TheProfiles.Provide(this); }
    ~Calibrated() override { TheProfiles.Provide(nullptr); }

private:
    float GetSyncOffset(int) const override { return mMs; }

    float mMs;
};

TEST(GemPlayer, IsJudgedByTheProfilesSyncOffset) {
    const Calibrated early(150);
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 8);
    band.Load();
    band.Autoplay({true});
    band.PlayTo(4 - 170 / kBeatMs);
    EXPECT_EQ(band.GetPlayer(0).GetCurrentStreak(), 0);
    band.PlayTo(4 - 100 / kBeatMs);
    EXPECT_EQ(band.GetPlayer(0).GetCurrentStreak(), 1);
}

// The gem before an energy phrase is let pass when the phrase has begun on the screen already.
TEST(GemPlayer, WhoeverAnswersLateLosesNoPhraseToTheGemBeforeIt) {
    constexpr float kLateBeats = 0.3f;
    const Calibrated late(-kLateBeats * kBeatMs);
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    AddGems(band, 4, 9);
    band.Gem(8.25f).Gem(8.5f).Phrase(8.25f, 0.5f);
    band.Gem(14).Phrase(14, 0.5f).Load();
    band.PlayTo(8.05f + kLateBeats);
    band.Autoplay({true});
    band.PlayTo(10);
    EXPECT_EQ(band.Gems().GetGemStatus().GetHit(4), false);
    const float energy = band.GetPlayer(0).GetEnergy();
    EXPECT_GT(energy, 0);

    const float wellBefore = 13.5f + kLateBeats;
    band.PlayTo(wellBefore);
    band.Gems().Miss(0, 0, wellBefore * kBeatMs, 7);
    band.PlayTo(16);
    EXPECT_GT(band.GetPlayer(0).GetEnergy(), energy);
}

TEST(GemPlayer, WhoeverAnswersLateHasTheWholeFill) {
    constexpr float kLateBeats = 0.3f;
    const Calibrated late(-kLateBeats * kBeatMs);
    Band band({"drum"});
    band.Chart().Track("PART DRUMS");
    AddGems(band, 4, 20);
    for (int lane = 0; lane < 5; ++lane) band.Phrase(8, 4, 120 + lane);
    band.Load();
    band.Gems().EnableFills(0);
    for (const auto& [beat, fills] : {std::pair(8.1f, false), {8.5f, true}, {12.1f, true}, {12.5f, false}}) {
        band.PlayTo(beat);
        EXPECT_EQ(band.Gems().InFill(), fills) << beat;
    }
}

TEST(GemPlayer, ADrumFillDeploysWithItsCrash) {
    Band band({"drum"});
    band.Chart().Track("PART DRUMS");
    AddGems(band, 4, 40);
    band.Load();
    GemPlayer& drums = band.Gems();
    band.Autoplay({true});
    band.PlayTo(10);
    drums.SetEnergy(0.6f);
    drums.FillComplete(3, Band::Tick(10));
    drums.FillReset();
    EXPECT_FALSE(drums.IsDeployingRovuEnergy()) << "two hits and the crash are not enough";
    EXPECT_FALSE(drums.GetStats().mFillReset) << "it was completed all the same";
    drums.FillComplete(4, Band::Tick(10));
    drums.FillReset();
    EXPECT_TRUE(drums.IsDeployingRovuEnergy());
    drums.FillReset();
    EXPECT_TRUE(drums.GetStats().mFillReset);
}

TEST(GemPlayer, BendingASustainBringsEnergy) {
    Band band({"guitar"});
    band.Chart().Track("PART GUITAR");
    band.Gem(4, 0, 8).Gem(20, 0, 8).Gem(40).Phrase(4, 9);
    band.Load();
    Player& player = band.GetPlayer(0);
    band.Autoplay({true});
    const auto bend = [&](float from, float to) {
        const float before = player.GetEnergy();
        for (float beat = from; beat < to; beat += 0.05f) {
            band.PlayTo(beat);
            band.Gems().FilteredWhammyBar(static_cast<int>(beat * 20) % 2 ? -1.0f : 0.0f);
        }
        return player.GetEnergy() - before;
    };
    band.PlayTo(5);
    EXPECT_NEAR(bend(5, 9), 4 * 0.035f, 0.01f);
    band.PlayTo(21);
    EXPECT_EQ(bend(21, 25), 0) << "outside an energy phrase";
    EXPECT_EQ(player.GetStats().mWhammyCount, 2);
}

} // namespace

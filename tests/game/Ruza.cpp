#include "Band.h"

#include <gtest/gtest.h>

namespace {

class Screen : public PlayScreenHost {
public:
    Screen() { ThePlayScreen.Provide(this); }
    ~Screen() override { ThePlayScreen.Provide(nullptr); }
    void SetGameOver(bool won) override { // the first performer to tell decides
        if (mResult.empty()) mResult = won ? "won" : "lost";
    }
    std::string mResult;
};

// Guitar and bass, a gem on every beat, an energy phrase on both every 8 beats.
struct Duo : Band {
    explicit Duo(const char* mode = "qp_coop", int beats = 120) : Band({"guitar", "bass"}, mode) {
        for (const char* track : {"PART BASS", "PART GUITAR"}) {
            Chart().Track(track);
            for (int beat = 4; beat < beats; ++beat) Gem(static_cast<float>(beat));
            for (int beat = 8; beat + 8 < beats; beat += 8) Phrase(static_cast<float>(beat), 4);
        }
        Load();
    }
    Player& Guitar() { return GetPlayer(0); }
    Player& Bass() { return GetPlayer(1); }
};

TEST(Ruza, UnisonsAwardEnergyTwice) {
    Duo duo;
    duo.Autoplay({true, true});
    duo.PlayTo(13);
    EXPECT_FLOAT_EQ(duo.Guitar().GetEnergy(), 0.5f);
    EXPECT_FLOAT_EQ(duo.Bass().GetEnergy(), 0.5f);
    duo.Autoplay({true, false});
    duo.PlayTo(21);
    EXPECT_FLOAT_EQ(duo.Guitar().GetEnergy(), 0.75f) << "for the own part only";
    EXPECT_FLOAT_EQ(duo.Bass().GetEnergy(), 0.5f);
    EXPECT_TRUE(duo.Bass().GetStats().mMissedUnisonPhrase);
    EXPECT_FALSE(duo.Guitar().GetStats().mMissedUnisonPhrase);
}

// Whoever drops out of a phrase that all share never comes to its end.
TEST(Ruza, AnnouncesTheNextUnisonWhateverBecameOfTheLast) {
    struct Panel : BandDisplay {
        Panel() { TheTrackPanel.Provide(this); }
        ~Panel() override { TheTrackPanel.Provide(nullptr); }
        void UnisonStart() override { ++mAnnounced; }
        int mAnnounced = 0;
    } panel;
    Duo duo;
    duo.Autoplay({true, true});
    duo.PlayTo(10);
    duo.Bass().SetEnabledState(kPlayerFailed, nullptr);
    duo.PlayTo(13);
    EXPECT_EQ(panel.mAnnounced, 1);
    duo.Bass().SetEnabledState(kPlayerEnabled, nullptr);
    duo.PlayTo(17);
    EXPECT_EQ(panel.mAnnounced, 2);
}

TEST(Ruza, DeployedEnergyMultipliesForAll) {
    Duo duo;
    duo.Autoplay({true, true});
    duo.PlayTo(46);
    ASSERT_EQ(duo.Guitar().GetEnergy(), 1);
    EXPECT_EQ(duo.Bass().GetMultiplier(true), 5) << "the 42nd gem of the bass";
    EXPECT_TRUE(duo.Guitar().DeployRovuEnergyIfPossible());
    EXPECT_EQ(duo.Bass().GetMultiplier(true), 10);
    EXPECT_TRUE(duo.Bass().DeployRovuEnergyIfPossible());
    EXPECT_EQ(duo.Rovu().EnergyMultiplier(), 3);
    EXPECT_FALSE(duo.Bass().DeployRovuEnergyIfPossible()) << "there is nobody to save";
    for (Player* player : {&duo.Guitar(), &duo.Bass()}) player->Send(Message("disable_phrase_bonus"));
    duo.PlayTo(77);
    EXPECT_TRUE(duo.Guitar().IsDeployingRovuEnergy());
    duo.PlayTo(79);
    EXPECT_FALSE(duo.Guitar().IsDeployingRovuEnergy()) << "a full meter lasts 32 beats";
    EXPECT_EQ(duo.Rovu().EnergyMultiplier(), 1);
    EXPECT_EQ(duo.Rovu().GetMaxMultiplier(), 3);
}

TEST(Ruza, ScriptsCanSwitchItsMultipliersOff) {
    Duo duo;
    duo.Autoplay({true, true});
    duo.PlayTo(30.5f);
    duo.Guitar().DeployRovuEnergyIfPossible();
    EXPECT_EQ(duo.Guitar().GetMultiplier(true), 6);
    duo.Rovu().Send(Message("set_multiplier_active", 0));
    EXPECT_EQ(duo.Guitar().GetMultiplier(true), 1);
    EXPECT_EQ(duo.Bass().GetEnergy(), 0);
    const int score = duo.Guitar().GetScore();
    duo.PlayTo(31.5f);
    EXPECT_EQ(duo.Guitar().GetScore(), score + 50);
    duo.Rovu().Send(Message("set_multiplier_active", 1));
    EXPECT_EQ(duo.Bass().GetMultiplier(true), 3) << "the streak went on";
}

TEST(Ruza, ADeploySavesWhoFailed) {
    Duo duo("qp_coop", 400);
    duo.Autoplay({true, true});
    duo.PlayTo(38);
    duo.Autoplay({true, false});
    float beat = 38;
    while (duo.Bass().GetEnabledState() == kPlayerEnabled && beat < 200) duo.PlayTo(++beat);
    ASSERT_EQ(duo.Bass().GetEnabledState(), kPlayerFailed);
    EXPECT_EQ(duo.Bass().GetEnergy(), 0);
    duo.Guitar().SetEnergy(0.75f);
    EXPECT_TRUE(duo.Guitar().DeployRovuEnergyIfPossible());
    EXPECT_EQ(duo.Guitar().GetEnergy(), 0.25f);
    EXPECT_FALSE(duo.Guitar().IsDeployingRovuEnergy()) << "the energy went into saving";
    EXPECT_EQ(duo.Bass().GetEnabledState(), kPlayerSaved);
    EXPECT_FLOAT_EQ(duo.Bass().GetCrowd().GetDisplayValue(), 0.5f);
    duo.PlayTo(beat + 5);
    EXPECT_EQ(duo.Bass().GetEnabledState(), kPlayerSaved);
    duo.PlayTo(beat + 7);
    EXPECT_EQ(duo.Bass().GetEnabledState(), kPlayerEnabled) << "after three seconds";
    for (int failure = 2; failure <= 3; ++failure) {
        EXPECT_FALSE(duo.Bass().Saveable());
        duo.Bass().SetEnabledState(kPlayerFailed, nullptr);
        EXPECT_EQ(duo.Bass().Saveable(), failure == 2) << "the third failure is the last";
        duo.Bass().SetEnabledState(kPlayerEnabled, nullptr);
    }
}

TEST(Ruza, EndsTheGame) {
    const struct {
        bool guitar, bass;
        const char* mode;
        const char* result;
    } kCases[] = {
        {true, true, "qp_coop", "won"},
        {false, false, "qp_coop", "lost"},
        {false, false, "jukebox", "won"}, // cannot be lost
    };
    for (const auto& each : kCases) {
        Screen screen;
        Duo duo(each.mode);
        duo.Autoplay({each.guitar, each.bass});
        duo.PlayTo(125);
        EXPECT_EQ(screen.mResult, each.result) << each.mode;
        EXPECT_EQ(duo.Guitar().GetPercentComplete() == 100, screen.mResult == "won");
    }
}

TEST(Ruza, RestartsFromNothing) {
    Duo duo;
    duo.Autoplay({true, true});
    duo.PlayTo(45);
    duo.Guitar().DeployRovuEnergyIfPossible();
    const int score = duo.Rovu().MainPerformer()->GetScore();
    duo.mMs = 0;
    duo.mGame->Restart(0);
    EXPECT_EQ(duo.Rovu().MainPerformer()->GetScore(), 0);
    EXPECT_EQ(duo.Rovu().EnergyMultiplier(), 1);
    EXPECT_EQ(duo.Guitar().GetNumRestarts(), 1);
    duo.PlayTo(45);
    EXPECT_EQ(duo.Rovu().MainPerformer()->GetScore(), score) << "the same play earns the same";
}

TEST(Ruza, ScriptsCanWinWithStars) {
    for (const int stars : {1, 4, 5}) {
        Screen screen;
        Duo duo;
        duo.PlayTo(6);
        duo.Guitar().Send(Message("win", stars));
        EXPECT_EQ(screen.mResult, "won");
        EXPECT_EQ(duo.Guitar().GetNumStars(), stars);
        EXPECT_TRUE(duo.Bass().IsFinished());
    }
}

// A free section of four beats and two last gems. The bonus is paid when everybody hit theirs.
TEST(Ruza, WinsOrBlowsTheCoda) {
    for (bool bassHits : {true, false}) {
        Band band({"guitar", "bass"});
        for (const char* track : {"PART BASS", "PART GUITAR"}) {
            band.Chart().Track(track);
            for (int beat = 4; beat < 20; ++beat) band.Gem(static_cast<float>(beat));
            for (int lane = 0; lane < 5; ++lane) band.Phrase(20, 4, 120 + lane);
            band.Gem(25).Gem(26);
        }
        band.Marker(20, "coda").Load();
        band.Autoplay({true, true});
        band.PlayTo(24.5f);
        const int bonus = band.Rovu().MainPerformer()->CodaScore();
        const int before = band.Rovu().MainPerformer()->GetScore();
        EXPECT_GT(bonus, 500) << "about two seconds of 200 points a second, twice";
        EXPECT_TRUE(band.GetPlayer(0).InCoda());
        band.Autoplay({true, bassHits});
        band.PlayTo(28);
        EXPECT_EQ(band.Rovu().MainPerformer()->GetScore(), before + (bassHits ? bonus : 0));
        EXPECT_EQ(band.GetPlayer(0).IsCodaFinished(), true);
        EXPECT_EQ(band.GetPlayer(1).IsCodaBlown(), !bassHits);
        EXPECT_EQ(band.Rovu().MainPerformer()->CodaScore(), 0);

        band.Rovu().Jump(0, true);
        for (int player : {0, 1})
            EXPECT_FALSE(band.GetPlayer(player).IsCodaDecided()) << "it lies ahead again";
    }
}

TEST(Player, RemembersWhenItWasOut) {
    Duo duo;
    Player& player = duo.Guitar();
    player.LocalSetEnabledState(kPlayerFailed, Band::Tick(10), nullptr);
    player.LocalSetEnabledState(kPlayerFailed, Band::Tick(12), nullptr);
    player.LocalSetEnabledState(kPlayerEnabled, Band::Tick(20), nullptr);
    for (const auto& [beat, state] : {std::pair(9, kPlayerEnabled),
                                      {10, kPlayerFailed},
                                      {19, kPlayerFailed},
                                      {20, kPlayerEnabled},
                                      {50, kPlayerEnabled}})
        EXPECT_EQ(player.GetEnabledStateAt(static_cast<float>(beat) * kBeatMs), state) << beat;
}

TEST(Ruza, ContestsHaveABandForEachPlayer) {
    Duo duo("h2h");
    ASSERT_EQ(duo.mGame->NumBands(), 2);
    duo.Autoplay({true, false});
    duo.PlayTo(50);
    EXPECT_GT(duo.mGame->GetRovu(0)->MainPerformer()->GetScore(), 0);
    EXPECT_EQ(duo.mGame->GetRovu(1)->MainPerformer()->GetScore(), 0);
    EXPECT_EQ(duo.Guitar().GetEnergy(), 1) << "a phrase is no unison here";
    EXPECT_EQ(duo.Bass().GetEnabledState(), kPlayerEnabled) << "and nobody fails";
}

// The weakest player counts most.
TEST(Ruza, BlendsItsCrowd) {
    Duo duo;
    for (const auto& [guitar, bass] : {std::pair(0.2f, 0.9f), std::pair(0.9f, 0.2f)}) {
        duo.Guitar().GetCrowd().SetValue(guitar);
        duo.Bass().GetCrowd().SetValue(bass);
        EXPECT_FLOAT_EQ(duo.Rovu().MainPerformer()->WeightedCrowdLevel(), 0.6f * 0.2f + 0.4f * 0.9f);
    }
}

} // namespace

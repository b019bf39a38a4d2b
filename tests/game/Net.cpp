#include "Band.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"

#include <gtest/gtest.h>

#include <array>
#include <fstream>
#include <sstream>

namespace {

// A local guitar and a bass at another machine.
struct Session : Band, SessionHost {
    explicit Session(bool hasCoda = false) : Band({"guitar", "-bass"}) {
        TheSession.Provide(this);
        for (const char* track : {"PART BASS", "PART GUITAR"}) {
            Chart().Track(track);
            for (int beat = 4; beat < 60; ++beat) Gem(static_cast<float>(beat));
            Phrase(8, 4);
            for (int lane = 0; hasCoda && lane < 5; ++lane) Phrase(60, 4, 120 + lane);
            if (hasCoda) Gem(65).Gem(66);
        }
        if (hasCoda) Marker(60, "coda");
        Load();
        PlayTo(2);
    }
    ~Session() override { TheSession.Provide(nullptr); }
    RovuUser* GetLeaderUser() const override { return mUsers[mLeader]; }
    MsgSource* GetSource() const override { return &mSource; }
    bool IsLocal() const override { return false; }
    void SendStats(const RovuUser&, int score, const Stats&) override { mScoresSent.push_back(score); }

    static void Send(Player& player, const Message& message) { player.Send(message); }

    int mLeader = 0;
    mutable MsgSource mSource;
    std::vector<int> mScoresSent; // when the results are made up
};

TEST(NetPlayer, FollowsItsOwnMachine) {
    Session session;
    Player& bass = session.GetPlayer(1);
    ASSERT_TRUE(bass.IsNet());
    Session::Send(bass, Message("remote_hit", 12, 3400, 0.75f));
    EXPECT_EQ(bass.GetCurrentStreak(), 12);
    EXPECT_EQ(bass.GetScore(), 3400);
    EXPECT_FLOAT_EQ(bass.GetCrowd().GetDisplayValue(), 0.75f);
    EXPECT_TRUE(bass.IsAutoplay());
    Session::Send(bass, Message("remote_penalize", 0, 3400, 0.7f));
    EXPECT_FALSE(bass.IsAutoplay());
    bass.SetEnergy(1);
    EXPECT_EQ(bass.GetEnergy(), 0) << "only its own machine fills the meter";
    Session::Send(bass, Message("remote_update_energy", 0.6f, 0));
    EXPECT_EQ(bass.GetEnergy(), 0.6f);
    Session::Send(bass, Message("remote_deploy", 0, 0));
    EXPECT_EQ(session.Rovu().EnergyMultiplier(), 2);
    Session::Send(bass, Message("remote_enabled_state", kPlayerFailed, Band::Tick(3), 0));
    EXPECT_EQ(bass.GetEnabledState(), kPlayerFailed);
    EXPECT_EQ(session.Rovu().EnergyMultiplier(), 1);
    bass.Save(session.mUsers[0]);
    EXPECT_EQ(bass.GetEnabledState(), kPlayerFailed) << "the other machine has not answered yet";
    EXPECT_FALSE(bass.Saveable());
}

TEST(NetPlayer, FallsNoLowerThanTheRulesLetIt) {
    Session session;
    Player& bass = session.GetPlayer(1);
    for (const bool isEarly : {true, false}) {
        if (!isEarly) session.PlayTo(12);
        for (const Message& lie : {Message("remote_update_crowd", -1.0f), Message("remote_hit", 0, 0, -1.0f)})
            Session::Send(bass, lie);
        EXPECT_EQ(bass.IsInCrowdWarning(), !isEarly);
        EXPECT_FALSE(bass.GetCrowd().IsBelowLoseLevel());
    }
}

TEST(NetPlayer, NobodyElsePlaysForALocalOne) {
    Session session;
    Player& guitar = session.GetPlayer(0);
    for (const Message& message :
         {Message("remote_hit", 12, 3400, 0.75f), Message("remote_enabled_state", kPlayerFailed, 0, 0),
          Message("remote_blow_coda"), Message("remote_deploy", 0, 0), Message("remote_finished_song", 5)})
        Session::Send(guitar, message);
    guitar.SetStats(3400, Stats());
    EXPECT_EQ(guitar.GetScore(), 0);
    EXPECT_EQ(guitar.GetEnabledState(), kPlayerEnabled);
    EXPECT_FALSE(guitar.IsAutoplay() || guitar.IsCodaBlown() || guitar.IsDeployingRovuEnergy() ||
                 guitar.IsFinished());
}

// Two may save the same player at once. The player's own machine knows who was first.
TEST(NetPlayer, WhoComesTooLateIsTold) {
    struct Line : Session {
        void SendGameplay(User* to, const RovuUser&, bool, int what, int, int, int) override {
            constexpr int kAlreadySaved = 8;
            if (to == mUsers[1] && what == kAlreadySaved) ++mTold;
        }
        int mTold = 0;
    } line;
    Player &guitar = line.GetPlayer(0), &bass = line.GetPlayer(1);
    guitar.SetEnabledState(kPlayerFailed, nullptr);
    Session::Send(bass, Message("remote_deploy", 0, 0));
    EXPECT_EQ(guitar.GetEnabledState(), kPlayerFailed) << "nobody there knew of the failure";
    constexpr int kGuitar = 1 << 0;
    for (const int told : {0, 1}) {
        Session::Send(bass, Message("remote_deploy", 1, kGuitar));
        EXPECT_EQ(guitar.GetEnabledState(), kPlayerSaved);
        EXPECT_EQ(line.mTold, told);
    }
}

TEST(NetPlayer, WhoComesTooLateGetsTheEnergyBack) {
    Session session;
    Player &guitar = session.GetPlayer(0), &bass = session.GetPlayer(1);
    Session::Send(bass, Message("remote_enabled_state", kPlayerFailed, Band::Tick(1), 0));
    guitar.SetEnergy(1);
    ASSERT_TRUE(guitar.DeployRovuEnergyIfPossible());
    EXPECT_FLOAT_EQ(guitar.GetEnergy(), 0.5f);
    Session::Send(guitar, Message("remote_already_saved"));
    EXPECT_FLOAT_EQ(guitar.GetEnergy(), 1);
    Session::Send(guitar, Message("remote_already_saved"));
    EXPECT_FLOAT_EQ(guitar.GetEnergy(), 1) << "once";
}

TEST(NetPlayer, WhatCannotBeIsDropped) {
    Session session;
    Player& bass = session.GetPlayer(1);
    for (int wrong : {-1, 99, 0x7FFFFFFF}) {
        Session::Send(bass, Message("remote_fail_unison_phrase", wrong, 0));
        Session::Send(bass, Message("remote_fail_unison_phrase", 0, wrong));
        Session::Send(bass, Message("remote_coda_hit", 500, wrong));
        Session::Send(bass, Message("remote_fill_hit", wrong, 1, 0));
        Session::Send(bass, Message("remote_guitar_fx", wrong));
        Session::Send(bass, Message("remote_enabled_state", wrong, 0, wrong));
    }
    EXPECT_EQ(bass.GetEnabledState(), kPlayerEnabled);
    EXPECT_EQ(bass.GetCodaPoints(), 0);
    EXPECT_FALSE(session.Rovu().GetCapturer().DidTrackFail(0, 0));
}

// A section of eight gems can't pay for more than those.
TEST(NetPlayer, ATambourineSoloPaysForItsGems) {
    struct Panel : BandDisplay {
        Panel() { TheTrackPanel.Provide(this); }
        ~Panel() override { TheTrackPanel.Provide(nullptr); }
        void SoloEnd(TrackHud&, int bonus, Symbol) override { mBonus = bonus; }
        int mBonus = -1;
    } panel;
    Band band({"-vocals"});
    band.Chart().Track("PART VOCALS").Note(Band::Tick(4), Band::Tick(12), 105);
    for (int beat = 4; beat < 12; ++beat) band.Chart().Note(Band::Tick(beat), Band::Tick(beat) + 60, 96);
    band.Load();
    const struct {
        int percent, gems, bonus;
    } kCases[] = {{100, 8, 800}, {100, 0x7FFFFFFF, 800}, {0x7FFFFFFF, 8, 800}, {100, -5, 0}};
    for (const auto& [percent, gems, bonus] : kCases) {
        Session::Send(band.GetPlayer(0), Message("remote_solo_end", percent, gems));
        EXPECT_EQ(panel.mBonus, bonus) << percent << " " << gems;
    }
}

// One script gives each message a number, and another one finds it again at the other machine.
TEST(NetPlayer, HearsThereWhatWasSentHere) {
    struct Line : Session {
        void SendGameplay(User*, const RovuUser&, bool, int what, int a, int b, int c) override {
            mSent = {what, a, b, c};
        }
        std::array<int, 4> mSent{};
    } line;
    struct Copy : Yrn::Object { // of the player, and the user who has it
        DataNode Handle(DataArray* message, bool) override {
            if (message->Sym(1) == "get_player") return DataNode(static_cast<Yrn::Object*>(this));
            String text;
            for (int i = 1; i < message->Size(); ++i)
                message->Value(i).Print(text << (i > 1 ? " " : ""), true);
            mHeard = text.c_str();
            return 0;
        }
        std::string mHeard;
    } copy;
    const DataArrayPtr relay = ReadScript("ui/lobby/relay.dta");
    Yrn::Object::Register<Yrn::Object>();
    const std::unique_ptr<Yrn::Object> there(relay->Value(0).GetObj());
    DataVariable("there") = DataNode(there.get());
    DataVariable("copy") = DataNode(static_cast<Yrn::Object*>(&copy));
    DataVariable("here") = DataNode(static_cast<Yrn::Object*>(&line.GetPlayer(0)));
    for (const std::string message : {"hit 7 1200 0.50",
                                      "penalize 0 1200 0.25",
                                      "deploy 2 6",
                                      "enabled_state 1 480 2",
                                      "hit_last_unison_gem 3 1",
                                      "fail_unison_phrase 3 1",
                                      "hit_last_coda_gem 900",
                                      "blow_coda",
                                      "coda_hit 300 4",
                                      "fill_hit 4 2 1",
                                      "solo_start",
                                      "solo_hit 85",
                                      "solo_end 85 20",
                                      "whammy -0.50",
                                      "guitar_fx 3",
                                      "miss_noises 1",
                                      "finale_hit 2",
                                      "vocal_state 1 2 3",
                                      "score_phrase 4 1 1",
                                      "tambourine_succeeding 1 50"}) {
        Script("{$here send_" + message + "}");
        const auto [what, a, b, c] = line.mSent;
        Script(MakeString("{$there incoming_msg %d $copy %d %d %d}", what, a, b, c));
        EXPECT_EQ(copy.mHeard, "remote_" + message);
    }
    for (const char* name : {"here", "there", "copy"}) DataVariable(name) = DataNode(0);
}

TEST(NetPlayer, ATambourineIsSeenFromAfar) {
    struct Track : TrackDisplay, TrackHud {
        TrackHud* GetHud() override { return this; }
        void SoloHit(int percent) override { mPercent = percent; }
        void SetTambourine(bool on) override { mShown = on; }
        int mPercent = -1;
        bool mShown = false;
    } track;
    Band band({"-vocals"});
    band.mUsers[0]->SetTrack(&track);
    band.Chart().Track("PART VOCALS").Note(Band::Tick(4), Band::Tick(12), 105);
    for (int beat = 4; beat < 12; ++beat) band.Chart().Note(Band::Tick(beat), Band::Tick(beat) + 60, 96);
    band.Load();
    band.PlayTo(6);
    Player& singer = band.GetPlayer(0);
    const auto succeeds = [&] { return singer.Send(Message("tambourine_succeeding")).Int() != 0; };
    Session::Send(singer, Message("remote_tambourine_succeeding", 1, 25));
    EXPECT_TRUE(succeeds());
    EXPECT_EQ(track.mPercent, 25);
    Session::Send(singer, Message("remote_tambourine_succeeding", 0, 12));
    EXPECT_FALSE(succeeds());
    EXPECT_EQ(track.mPercent, 25) << "the miss is not shown as a hit";
    Session::Send(singer, Message("remote_tambourine_succeeding", 1, 0x7FFFFFFF));
    EXPECT_EQ(track.mPercent, 100);
    EXPECT_TRUE(track.mShown);
    Session::Send(singer, Message("remote_solo_end", 0, 8)); // this machine's television is slower
    band.PlayTo(14);
    EXPECT_FALSE(track.mShown);
    EXPECT_EQ(singer.GetScore(), 0) << "its own machine counts";
}

// Whoever still plays after the end is seen doing so by everybody.
TEST(NetPlayer, PlaysOnWithTheStageAfterTheEnd) {
    struct Stage : VenueHost, Yrn::Object {
        Stage() { TheVenue.Provide(this); }
        ~Stage() override { TheVenue.Provide(nullptr); }
        Yrn::Object* GetWorld() const override { return const_cast<Stage*>(this); }
        DataNode Handle(DataArray* message, bool) override {
            mHeard += message->Sym(1).Str() + std::string(" ");
            return 0;
        }
        std::string mHeard;
    } stage;
    {
        Session session;
        session.GetPlayer(0).SetAutoplay(true);
        const auto swing = [&] { session.Gems().Swing(0, 2, session.mMs, false, false); };
        swing();
        EXPECT_EQ(stage.mHeard, "");
        session.PlayTo(80);
        swing();
        Session::Send(session.GetPlayer(1), Message("remote_finale_hit", 4));
        EXPECT_EQ(std::exchange(stage.mHeard, ""), "endgame_swing_guitar_2 endgame_swing_bass_4 ");
    }
    Band singers({"-vocals"});
    singers.Chart().Track("PART VOCALS");
    singers.Load();
    for (const int level : {0, 2, 99})
        Session::Send(singers.GetPlayer(0), Message("remote_vocal_energy", level));
    EXPECT_EQ(stage.mHeard, "endgame_vocals_none endgame_vocals_medium endgame_vocals_high ");
}

// On a bad line, the news of the last note comes after the end of the song.
TEST(NetPlayer, TheBonusOfTheCodaAwaitsEverybody) {
    for (const bool hits : {true, false}) {
        Session session(true);
        Player& guitar = session.GetPlayer(0);
        Player& bass = session.GetPlayer(1);
        guitar.SetAutoplay(true);
        session.PlayTo(70);
        const int before = guitar.GetScore();
        const int bonus = guitar.GetCodaPoints();
        EXPECT_GT(bonus, 0);
        session.mGame->EndCoda();
        EXPECT_FALSE(session.mGame->SettleResults());
        EXPECT_TRUE(session.mScoresSent.empty());

        Session::Send(bass, hits ? Message("remote_hit_last_coda_gem", 500) : Message("remote_blow_coda"));
        session.PlayTo(71);
        EXPECT_FALSE(session.mGame->SettleResults()) << "the bass has not said what it all comes to";
        EXPECT_EQ(session.mScoresSent, std::vector{before + (hits ? bonus : 0)});
        bass.SetStats(4000, Stats());
        EXPECT_TRUE(session.mGame->SettleResults());
        EXPECT_EQ(session.Rovu().MainPerformer()->GetScore(), session.mScoresSent[0] + 4000);
        EXPECT_EQ(session.mScoresSent.size(), 1u);
    }
}

// The leader's machine goes on with a player who has left; the band doesn't wait for anybody.
TEST(NetPlayer, LeavesTheSession) {
    Session session;
    Player& bass = session.GetPlayer(1);
    for (const int streak : {1, 2, 12, 0, 3}) Session::Send(bass, Message("remote_streak", streak));
    const RovuPerformer& band = *session.Rovu().MainPerformer();
    const int asked = band.GetScoreForStars(5);
    session.mSource.Export(Message("remote_user_left", static_cast<Yrn::Object*>(session.mUsers[1])), false);
    EXPECT_FALSE(bass.IsNet());
    EXPECT_EQ(bass.GetEnabledState(), kPlayerDisconnected);
    EXPECT_TRUE(bass.IsCodaFinished());
    EXPECT_EQ(bass.GetLongestStreakInCurrentSong(), 12);
    EXPECT_NEAR(band.GetScoreForStars(5), asked / 2, asked / 10);
    session.Autoplay({true, false});
    session.PlayTo(13);
    EXPECT_EQ(session.GetPlayer(0).GetEnergy(), 0.25f) << "no unison is left";
    EXPECT_FLOAT_EQ(session.Rovu().MainPerformer()->GetCrowdRating(), session.GetPlayer(0).GetCrowdRating())
        << "the crowd judges those who are still there";
}

// Where another machine leads, that one goes on with the player. What it says may never come, or twice.
TEST(NetPlayer, LeavesASessionThatOthersLead) {
    Session session;
    session.mLeader = 1;
    Player& bass = session.GetPlayer(1);
    session.mSource.Export(Message("remote_user_left", static_cast<Yrn::Object*>(session.mUsers[1])), false);
    EXPECT_TRUE(bass.IsNet());
    EXPECT_EQ(bass.GetEnabledState(), kPlayerDisconnected);
    EXPECT_EQ(bass.GetShareOfSong(), 0);
    Session::Send(bass, Message("remote_enabled_state", kPlayerDisconnected, Band::Tick(10), 1));
    EXPECT_GT(bass.GetShareOfSong(), 0.1f) << "since when counts for all alike";
    EXPECT_EQ(bass.Offer(Message("get_times_failed")).Int(), 1);
}

} // namespace

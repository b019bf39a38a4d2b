#include "tests/hud/Hud.h"

namespace {

class GemTrackTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mScene = Add<GemTrackDir>("guitar");
        mTrack = Add<FakeTrack>("track0");
        mScene->SetProperty(Symbol("instrument"), DataNode(Symbol("guitar")));
        AddTriggers(mScene, {"bfb_failed.trig", "bfb_reset.trig", "bfb_saved.trig",
                             "indv_player_warning.trig", "indv_player_warning_off.trig"});
        mFailed = Add<LogDir>("failed_feedback");
        SetType(mFailed, "(failed ($n) 1) (disconnected 1) (saved 1)");
        mScene->SetFailedFeedback(mFailed);
        auto* const meter = Add<StreakMeter>("meter", mScene);
        Add<RndPropAnim>("meter_wipe.anim", meter);
        meter->SyncObjects();
        mScene->SetProperty(Symbol("streak_meter"), DataNode(static_cast<Yrn::Object*>(meter)));
        mScene->Send(Message("init", static_cast<Yrn::Object*>(mTrack)));
        Log();
    }
    void SetInstrument(const char* name) {
        mScene->SetProperty(Symbol("instrument"), DataNode(Symbol(name)));
    }

    GemTrackDir* mScene;
    FakeTrack* mTrack;
    LogDir* mFailed;
};

TEST_F(GemTrackTest, ShowsFailingAfterASecondUnlessSavedBefore) {
    mScene->DisablePlayer(2);
    mScene->DisablePlayer(3);
    EXPECT_EQ(Log(), "bfb_failed.trig ") << "who has failed cannot fail again";
    PollAt(1.1f);
    EXPECT_EQ(Log(), "failed=2 ");
    mScene->SavePlayer();
    EXPECT_EQ(Log(), "bfb_saved.trig saved ");
    mScene->EnablePlayer();
    EXPECT_EQ(Log(), "bfb_reset.trig ");

    mScene->DisablePlayer(3);
    mScene->SavePlayer();
    PollAt(3);
    EXPECT_EQ(Log(), "bfb_failed.trig bfb_saved.trig saved ");
}

TEST_F(GemTrackTest, PlayersFailWithTheirOwnNumbers) {
    auto* const bass = Add<GemTrackDir>("bass");
    auto* const failed = Add<LogDir>("failed_feedback_02");
    SetType(failed, "(failed ($n) 1)");
    bass->SetFailedFeedback(failed);
    mScene->DisablePlayer(1);
    PollAt(0.5f);
    bass->DisablePlayer(3);
    PollAt(1.1f);
    PollAt(1.6f);
    EXPECT_EQ(Log(), "bfb_failed.trig failed=1 failed=3 ");
}

TEST_F(GemTrackTest, WithoutEnergyItsMeterStaysAway) {
    auto* const meter = Add<LogDir>("energy", mScene);
    SetType(meter, "(set_no_overdrive {$this set_showing 0}) (force_set_energy 1) (reset 1)");
    mScene->SetProperty(Symbol("star_power_meter"), DataNode(static_cast<Yrn::Object*>(meter)));
    mScene->RefreshOverdrive(0.5f, true);
    EXPECT_EQ(Log(), "force_set_energy=?=ready=guitar ");
    EXPECT_TRUE(mTrack->mCanDeploy);
    mScene->SetNoOverdrive();
    EXPECT_EQ(Log(), "set_no_overdrive set_showing=0 ");
    EXPECT_FALSE(mTrack->mCanDeploy);
    mScene->Reset();
    mScene->RefreshOverdrive(0.5f, true);
    EXPECT_EQ(Log(), "");
    EXPECT_FALSE(meter->Showing());
    EXPECT_FALSE(mTrack->mCanDeploy);
}

TEST_F(GemTrackTest, ATrackThatComesBackKeepsItsGems) {
    auto* const gems = Add<TrackWidget>("gem.wid", mScene);
    const auto leaveAndReturn = [&](bool again) {
        mScene->Retract(false);
        if (again) mScene->Extend(false);
        gems->AddInstance(Transform(), 0);
        PollAt(TheTaskMgr.Time(kTaskSeconds) + 2);
        return gems->Instances().size();
    };
    EXPECT_EQ(leaveAndReturn(false), 0u);
    EXPECT_EQ(leaveAndReturn(true), 1u);
}

TEST_F(GemTrackTest, FillsTheDialTowardTheNextMultiplier) {
    const struct {
        int streak, multiplier, step;
        float wipe;
    } cases[] = {{0, 1, 10, 0},     {7, 1, 10, 0.7f}, {10, 2, 10, 1},
                 {13, 2, 10, 0.3f}, {31, 4, 10, 1},   {5, 1, 0, 0}};
    for (const auto& each : cases) {
        mScene->SetStreak(each.streak, each.multiplier, each.step, false);
        EXPECT_FLOAT_EQ(Frame(mScene->Find<StreakMeter>("meter"), "meter_wipe.anim"), each.wipe)
            << each.streak;
    }
}

TEST_F(GemTrackTest, WarnsOfTheCrowdOnceEachWay) {
    auto* const panel = Add<TrackPanelDir>("panel");
    auto* const meter = Add<RovuCrowdMeter>("crowd_meter", panel);
    for (const char* name : {"guitar", "drum", "bass", "vocals"}) Add<CrowdMeterIcon>(name, meter);
    meter->SyncObjects();
    panel->SyncObjects();
    mScene->SetName("guitar", panel);

    mScene->SetCrowdRating(0.1f, kCrowdMeterFailing);
    mScene->SetCrowdRating(0.1f, kCrowdMeterFailing);
    mScene->SetCrowdRating(0.0f, kCrowdMeterFailed);
    mScene->SetCrowdRating(0.5f, kCrowdMeterNormal);
    EXPECT_EQ(Log(), "indv_player_warning.trig indv_player_warning_off.trig ");
    mTrack->mDifficulty = kDifficultyEasy;
    mScene->SetCrowdRating(0.1f, kCrowdMeterFailing);
    EXPECT_EQ(Log(), "") << "beginners are spared that";
}

// One film for all.
TEST_F(GemTrackTest, TheFilmIsPaleForAsLongAsAnybodyIsInDanger) {
    DataRegisterFunc("warn", [](DataArray* call) {
        gLog += call->Sym(1).Str() + std::string(" ");
        return DataNode(0);
    });
    Script("{func video_postproc_signal ($look) {warn $look}}");
    auto* const panel = Add<TrackPanelDir>("panel");
    auto* const meter = Add<RovuCrowdMeter>("crowd_meter", panel);
    for (const char* name : {"guitar", "drum", "bass", "vocals"}) Add<CrowdMeterIcon>(name, meter);
    meter->SyncObjects();
    mScene->SetName("guitar", panel);
    auto* const bass = Add<GemTrackDir>("bass", panel);
    panel->SyncObjects();
    auto* const track = Add<FakeTrack>("track1");
    bass->Send(Message("init", static_cast<Yrn::Object*>(track)));
    Log();

    for (GemTrackDir* each : {mScene, bass}) each->SetCrowdRating(0.1f, kCrowdMeterFailing);
    EXPECT_EQ(Log(), "indv_player_warning.trig crowd_good_to_bad ");
    mScene->SetCrowdRating(0.5f, kCrowdMeterNormal);
    EXPECT_EQ(Log(), "indv_player_warning_off.trig ");
    track->mDisconnected = true;
    bass->DisablePlayer(0);
    EXPECT_EQ(Log(), "crowd_bad_to_good ") << "whoever leaves is in no danger any more";
}

TEST_F(GemTrackTest, HelpsDrummersWhoPassOverTheKick) {
    SetInstrument("drum");
    auto* const popup = Add<LogDir>("popup");
    mScene->SetPopup(popup);
    const auto passKicks = [&](int count) {
        while (count-- > 0) mScene->GemPass(0, 1);
        return Log();
    };
    mTrack->mNextKickMs = 5100;
    EXPECT_EQ(passKicks(9), "") << "the next one is far";
    mTrack->mNextKickMs = 4900;
    EXPECT_EQ(passKicks(3), "help=kick=1=drum ");
    mScene->KickSwing();
    EXPECT_EQ(Log(), "help=kick=0=drum ");
    EXPECT_EQ(passKicks(7), "") << "the count begins anew";
}

TEST_F(GemTrackTest, MashesTheMirroredLaneForTheLeftHanded) {
    SetInstrument("drum");
    mTrack->mLefty = true;
    auto* const pad4 = Add<RndPropAnim>("pad4.anim", mScene);
    mScene->SetProperty(Symbol("drum_mash_4_anim"), DataNode(static_cast<Yrn::Object*>(pad4)));
    for (const auto& [lane, moves] : {std::pair(0, false), std::pair(4, false), std::pair(1, true)}) {
        mScene->Mash(lane);
        EXPECT_EQ(pad4->IsAnimating(), moves) << lane;
    }
}

TEST_F(GemTrackTest, SpreadsTracksAboutTheMiddle) {
    auto* const rotater = Add<RndGroup>("rotater", mScene);
    mScene->SetProperty(Symbol("rotater"), DataNode(static_cast<Yrn::Object*>(rotater)));
    const struct {
        int index, tracks;
        float x;
    } cases[] = {{0, 1, 0}, {0, 2, 5}, {0, 3, 10}, {1, 3, 0}, {2, 3, -10}};
    for (const auto& each : cases) {
        mScene->SetPlace(each.index, each.tracks);
        mScene->SetTrackOffset(10);
        EXPECT_FLOAT_EQ(rotater->LocalXfm().v.x, each.x) << each.index << " of " << each.tracks;
    }
}

TEST_F(GemTrackTest, ComesBackFromItsRecord) {
    auto* const anim = Add<RndPropAnim>("mash.anim", mScene);
    mScene->SetProperty(Symbol("gem_mash_2_anim"), DataNode(static_cast<Yrn::Object*>(anim)));
    mScene->SetProperty(Symbol("streak_meter_tilt"), DataNode(5.0f));
    GemTrackDir* const copy = Reloaded(mScene, "copy");
    EXPECT_FLOAT_EQ(copy->Property(Symbol("streak_meter_tilt"))->LiteralFloat(), 5);
    EXPECT_EQ(copy->Instrument(), "guitar");
    EXPECT_FALSE(copy->Property(Symbol("gem_mash_2_anim"))->GetObj())
        << "the copy has no object of that name";
}

} // namespace

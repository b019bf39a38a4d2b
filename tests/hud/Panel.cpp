#include "tests/hud/Hud.h"

#include "hud/H2HTrackPanelDir.h"
#include "render/Rnd.h"
#include "render/TexRenderer.h"

namespace {

class PanelTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mRnd = std::make_unique<Rnd>();
        TheRnd = mRnd.get();
        mRnd->SetAspect(Rnd::kWidescreen);
    }
    void TearDown() override {
        HudTest::TearDown();
        TheRnd = nullptr;
    }

    std::unique_ptr<Rnd> mRnd;
};

class BandTest : public PanelTest {
protected:
    void SetUp() override {
        PanelTest::SetUp();
        mScene = Add<TrackPanelDir>("panel");
        mGuitar = Add<GemTrackDir>("guitar", mScene);
        mDrum = Add<GemTrackDir>("drum", mScene);
        mBass = Add<GemTrackDir>("bass", mScene);
        mVocals = Add<VocalTrackDir>("vocals", mScene);
        mScene->SyncObjects();
        mScene->SetTrackPanel(&mPanel);
    }
    void Play(std::vector<TrackInstrument> order) {
        constexpr const char* kNames[] = {"guitar", "drum", "bass", "vocals"};
        mScene->ResetPlayers();
        for (TrackInstrument each : order) mScene->SetProperty(Symbol(kNames[each]), DataNode(1));
        mPanel.mOrder = std::move(order);
        mScene->ConfigureTracks();
    }

    TrackPanelDir* mScene;
    GemTrackDir *mGuitar, *mDrum, *mBass;
    VocalTrackDir* mVocals;
};

TEST_F(BandTest, ChoosesALayoutForThePlayersAndTheScreen) {
    const char* const names[] = {"1_player_wide",   "2_player_wide",    "3_player_wide",
                                 "vocal_only_wide", "1_player_regular", "vocal_only_regular"};
    Yrn::Object* layouts[6];
    for (int i = 0; i < 6; ++i) {
        layouts[i] = Add<Yrn::Object>(names[i], mScene);
        SetType(layouts[i], "(apply 1)");
    }
    const struct {
        std::vector<TrackInstrument> order;
        Rnd::Aspect aspect;
        int layout;
    } cases[] = {{{kInstrumentGuitar}, Rnd::kWidescreen, 0},
                 {{kInstrumentGuitar, kInstrumentVocals}, Rnd::kRegular, 4},
                 {{kInstrumentGuitar, kInstrumentVocals, kInstrumentDrum}, Rnd::kWidescreen, 1},
                 {{kInstrumentGuitar, kInstrumentDrum, kInstrumentBass}, Rnd::kWidescreen, 2},
                 {{kInstrumentVocals}, Rnd::kWidescreen, 3},
                 {{kInstrumentVocals}, Rnd::kRegular, 5}};
    for (const auto& each : cases) {
        mRnd->SetAspect(each.aspect);
        Play(each.order);
        EXPECT_EQ(mScene->Property(Symbol("configuration"))->GetObj(), layouts[each.layout]) << each.layout;
    }
}

TEST_F(BandTest, ShowsThoseWhoPlayFromLeftToRight) {
    Play({kInstrumentDrum, kInstrumentVocals, kInstrumentGuitar});
    EXPECT_EQ(mScene->Send(Message("gem_tracks_size")).Int(), 2);
    EXPECT_EQ(mScene->Send(Message("get_gem_track", 0)).GetObj(), mDrum);
    EXPECT_EQ(mScene->Send(Message("get_gem_track", 2)).GetObj(), nullptr);
    EXPECT_TRUE(mVocals->Showing());
    EXPECT_FALSE(mBass->Showing());
}

TEST_F(BandTest, MovesTheDrumsMeterBesideANeighbour) {
    mDrum->SetStreakMeterOffset(3);
    mGuitar->SetStreakMeterOffset(2);
    const std::pair<std::vector<TrackInstrument>, float> cases[] = {
        {{kInstrumentGuitar, kInstrumentDrum}, 2},
        {{kInstrumentGuitar, kInstrumentDrum, kInstrumentBass}, 3},
        {{kInstrumentDrum, kInstrumentGuitar, kInstrumentBass}, 2},
        {{kInstrumentDrum}, 3}};
    for (const auto& [order, offset] : cases) {
        Play(order);
        EXPECT_FLOAT_EQ(mDrum->StreakMeterOffset(), offset);
    }
}

TEST_F(BandTest, ScrollsAsFastAsThePlayersCanRead) {
    mScene->SetProperty(Symbol("view_time_easy"), DataNode(1.2f));
    mScene->SetProperty(Symbol("view_time_expert"), DataNode(0.6f));
    auto* const easy = Add<FakeTrack>("easy");
    auto* const expert = Add<FakeTrack>("expert");
    easy->mDifficulty = kDifficultyEasy;
    mGuitar->SetProperty(Symbol("parent"), DataNode(static_cast<Yrn::Object*>(easy)));
    mDrum->SetProperty(Symbol("parent"), DataNode(static_cast<Yrn::Object*>(expert)));
    Play({kInstrumentGuitar, kInstrumentDrum});
    EXPECT_FLOAT_EQ(mGuitar->ViewTimeSeconds(), 0.9f);
    expert->mNet = true;
    Play({kInstrumentGuitar, kInstrumentDrum});
    EXPECT_FLOAT_EQ(mDrum->ViewTimeSeconds(), 1.2f) << "those who are here decide";
}

TEST_F(BandTest, ShowsTheMultiplierOfABand) {
    auto* const multiplier = Add<LogDir>("star_meter_multiplier", mScene);
    SetType(multiplier, "(last_multiplier 1) (set_multiplier ($m) {set [last_multiplier] $m})");
    mScene->SyncObjects();
    mScene->SetMultiplier(4);
    mScene->SetMultiplier(4);
    EXPECT_EQ(Log(), "set_multiplier=4 ");
    EXPECT_TRUE(multiplier->Showing());
    mPanel.mPlayers = 1;
    mScene->SetMultiplier(2);
    EXPECT_EQ(Log(), "");
    EXPECT_FALSE(multiplier->Showing());
}

TEST_F(BandTest, ShowsAnotherBandsScoreAndNames) {
    auto *const rival = Add<LogDir>("bandlogo_rival", mScene), *const own = Add<LogDir>("bandlogo", mScene);
    auto *const rivalLogo = Add<RndDir>("rival logo"), *const ownLogo = Add<RndDir>("own logo");
    const auto addPlace = [](ObjectDir* scene, const char* texture) {
        Add<RndTex>(texture, scene);
        Add<RndMat>("logo.mat", scene);
        return Add<RndTexRenderer>("rovu_logo.rndtex", scene);
    };
    auto* const rivalPicture = addPlace(rival, "logo_target_rival.tex");
    auto* const ownPicture = addPlace(own, "logo_target.tex");
    auto* const name = Add<UILabel>("other_rovu_name.lbl", mScene);
    auto* const group = Add<RndGroup>("applause_meter.grp", mScene);
    auto* const meter = Add<LogDir>("applause_meter", mScene);
    auto* const board = Add<LogDir>("scoreboard", mScene);
    SetType(meter, "(max_diff 0) (tie_window 0)");
    SetType(board, "(score 0) (set_opponent_score ($s) {set [score] $s})");
    AddTriggers(mScene, {"botb_rovu_names_fade_in.trig", "botb_rovu_names_fade_out.trig"});
    group->SetShowing(false);
    mScene->SyncObjects();

    mScene->SetupApplauseMeter(12345, "Us", "guitar", ownLogo, rivalLogo, true, "score");
    EXPECT_TRUE(group->Showing());
    EXPECT_EQ(name->DisplayText(), std::string("guitar")) << "is a name, and not the word for one";
    EXPECT_EQ(rivalPicture->GetDraw(), rivalLogo);
    EXPECT_EQ(ownPicture->GetDraw(), ownLogo);
    EXPECT_EQ(own->Find<RndMat>("logo.mat")->DiffuseTex(), own->Find<RndTex>("logo_target.tex"));
    EXPECT_EQ(board->Property("score")->Float(), 12345);
    EXPECT_EQ(meter->Property("max_diff")->Int(), 0);

    mScene->SetupApplauseMeter(450, "", "", nullptr, nullptr, false, "stars");
    EXPECT_EQ(name->DisplayText(), std::string("guitar"));
    EXPECT_EQ(board->Property("score")->Float(), 4.5f) << "in hundredths";
    EXPECT_EQ(meter->Property("max_diff")->Int(), 450);
    Log();
    mScene->FadeBotbRovuNames(true);
    mScene->FadeBotbRovuNames(false);
    EXPECT_EQ(Log(), "botb_rovu_names_fade_in.trig botb_rovu_names_fade_out.trig ");
}

TEST_F(BandTest, TheFinalesHelpStaysForAWhile) {
    SetSystemConfig(nullptr);
    const DataArrayPtr config(DataReadString("(objects (GemTrackDir (min_finale_help_time 4)))", //
                                             ScriptTrust::kDisc));
    SetSystemConfig(config);
    AddTriggers(mScene, {"game_won.trig"});
    auto* const track = Add<FakeTrack>("track");
    mGuitar->SetProperty(Symbol("parent"), DataNode(static_cast<Yrn::Object*>(track)));
    mGuitar->SetProperty(Symbol("instrument"), DataNode(Symbol("guitar")));
    auto* const help = Add<LogDir>("endgame_feedback_01", mScene);
    SetType(help, "(for none) (end_game_start_inst ($i) {set [for] $i}) (end_game_end {set [for] none})");
    const auto shownFor = [&] { return help->Property("for")->Sym(); };
    Play({kInstrumentGuitar});
    mScene->Send(Message("start_finale"));
    EXPECT_EQ(Log(), "game_won.trig ");
    EXPECT_EQ(shownFor(), Symbol("guitar"));

    mGuitar->Reset(); // too soon
    PollAt(3.5f);
    EXPECT_EQ(shownFor(), Symbol("guitar"));
    PollAt(4.1f);
    EXPECT_EQ(shownFor(), Symbol("none"));
    SetSystemConfig(nullptr);
}

// As if the song had not begun: no meter is there yet, and no track.
TEST_F(BandTest, EverythingMayBeSetBackAtOnce) {
    const std::pair<ObjectDir*, const char*> kParts[] = {{mScene, "crowd_meter.tnm"},
                                                         {mScene, "star_meter.tnm"},
                                                         {mGuitar, "intro_anim.grp"},
                                                         {mVocals, "intro.tnm"}};
    Play({kInstrumentGuitar, kInstrumentVocals});
    for (const auto& [scene, name] : kParts) Add<RndGroup>(name, scene)->SetFrame(9, 1);
    mScene->ResetAllImmediately();
    for (const auto& [scene, name] : kParts) EXPECT_EQ(Frame(scene, name), 0) << name;
}

TEST_F(BandTest, CountsInAfterAPause) {
    auto* const count = Add<LogDir>("count_in", mScene);
    SetType(count, "(counts 0) (start {set [counts] 1}) (reset {set [counts] 0})");
    mScene->StartPauseCountIn();
    EXPECT_EQ(count->Property("counts")->Int(), 1);
    mScene->ResetPauseCountIn();
    EXPECT_EQ(count->Property("counts")->Int(), 0);
}

TEST_F(BandTest, ItsPartsAreHiddenByScript) {
    auto* const drawn = Add<RndGroup>("draw_order.grp", mScene);
    auto* const surface = Add<RndMesh>("surface.mesh", mGuitar);
    auto* const bar = Add<RndGroup>("now_bar.grp", mGuitar);
    mGuitar->SetProperty(Symbol("surface_mesh"), DataNode(static_cast<Yrn::Object*>(surface)));
    Play({kInstrumentGuitar});
    const auto tell = [&](const char* message) { return mScene->Send(Message(message)); };
    for (const bool showing : {false, true}) {
        tell("toggle_surface");
        EXPECT_EQ(surface->Showing(), showing);
        tell("toggle_nowbar");
        EXPECT_EQ(bar->Showing(), showing);
        mScene->Send(Message("set_showing", int(showing)));
        EXPECT_EQ(drawn->Showing(), showing);
        EXPECT_EQ(tell("showing").Int(), showing);
    }
}

TEST_F(BandTest, ComesBackFromItsRecord) {
    mScene->SetProperty(Symbol("bass"), DataNode(1));
    mScene->SetProperty(Symbol("view_time_easy"), DataNode(2.5f));
    TrackPanelDir* const copy = Reloaded(mScene, "copy");
    EXPECT_EQ(copy->Property(Symbol("bass"))->Int(), 1);
    EXPECT_EQ(copy->Property(Symbol("guitar"))->Int(), 0);
    EXPECT_FLOAT_EQ(copy->Property(Symbol("view_time_easy"))->Float(), 2.5f);
}

class DuelTest : public PanelTest {
protected:
    void SetUp() override {
        PanelTest::SetUp();
        mScene = Add<H2HTrackPanelDir>("panel");
        for (GemTrackDir*& track : mTracks) {
            track = Add<GemTrackDir>(&track == mTracks ? "track_0" : "track_1", mScene);
            track->SetProperty(Symbol("instrument"), DataNode(Symbol("bass")));
            AddTriggers(track, {"guitar_solo_stop.trig"});
        }
        mMeter = Add<LogDir>("head2head_meter", mScene);
        SetType(mMeter, "(winner 0) (diff 0) (set_score_diff_trend ($d $t) {set [diff] $d} "
                        "{set [winner] {if_else {> $d 0} 3 4}})");
        AddTriggers(mScene, {"bre_success_p02.trig"});
        mScene->SyncObjects();
        mPanel.mOrder = {kInstrumentBass, kInstrumentBass};
        mScene->SetTrackPanel(&mPanel);
        mScene->ConfigureTracks();
    }

    H2HTrackPanelDir* mScene;
    GemTrackDir* mTracks[2];
    LogDir* mMeter;
};

TEST_F(DuelTest, ShowsBothSolosAtOnce) {
    mScene->SoloEnd(*mTracks[1], 100, "good");
    EXPECT_EQ(Log(), "");
    mScene->SoloEnd(*mTracks[0], 200, "perfect");
    EXPECT_EQ(Log(), "guitar_solo_stop.trig guitar_solo_stop.trig ");
}

TEST_F(DuelTest, LightsUpTheLeaderOnceHeIsSure) {
    mScene->SetScoreDiff(50, nullptr);
    mScene->SetScoreDiff(-20, nullptr);
    EXPECT_EQ(Log(), "set_score_diff_trend=50=50 set_score_diff_trend=-20=-70 ");
    PollAt(0.2f);
    EXPECT_EQ(Log(), "glow4 ") << "only the last one";
}

TEST_F(DuelTest, GivesEachPlayerABonusOfTheirOwn) {
    EndingBonus* const second = Add<EndingBonus>("ending_bonus_p02", mScene);
    mScene->SyncObjects();
    EXPECT_EQ(mScene->GetIndivEndingBonus(mTracks[1]), second);
    EXPECT_EQ(mScene->GetIndivEndingBonus(nullptr), nullptr);
    mScene->H2HCodaSuccess(mTracks[0]);
    mScene->H2HCodaSuccess(mTracks[1]);
    EXPECT_EQ(Log(), "bre_success_p02.trig ");
}

} // namespace

// The band's lobby and the cards of its parts, with a player at another machine, whom the test plays.
#include "tests/flow/MenuVisit.h"

#include "core/Dir.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/UIEventMgr.h"
#include "net/NetSync.h"
#include "net/UISyncMessages.h"
#include "ui/PanelDir.h"
#include "ui/UIList.h"
#include "ui/UIPanel.h"
#include "ui/UISlider.h"

namespace {

RovuUser& SeatKim(int slot, ControllerType instrument) {
    RemoteRovuUser& kim = *TheRovuUserMgr->GetRemoteRovuUsers().front();
    kim.SetUserGuid(UserGuid(YrGuid::Generate()));
    kim.SetControllerType(instrument);
    kim.SetSlot(slot);
    return kim;
}

// Of the place on a screen's panel.
template <class T> T& Find(const char* panel, int slot, const char* name) {
    PanelDir* const scene = ObjectDir::sMainDir->Find<UIPanel>(panel)->LoadedDir();
    return *scene->Find<PanelDir>(("slot" + std::to_string(slot)).c_str())->Find<T>(name);
}

TEST(Lobby, TellsWhatPlayersHaveScoredOnTheirInstrument) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    SongStatusMgr& scores = TheProfileMgr.GetProfile()->GetSongStatusMgr();
    for (const auto& [song, part] : {std::pair("gaslight", kScoreGuitar), std::pair("lanterns", kScoreBass)})
        scores.UpdateSong(TheSongMgr->GetSongIDFromShortName(song), part, 60000, kDifficultyHard, 1, 5,
                          false);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Look("lobby_career");
    EXPECT_EQ(Shown("matchmaking_panel", {"slot0", "career.lbl"}), "120,000 points");
}

TEST(Lobby, WhatAPlayerDoesElsewhereMovesTheirOwnCardAlone) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.GoToTheParts();
    RovuUser& kim = SeatKim(1, kControllerDrum);
    Script("{{{part_panel loaded_dir} find slot1} set_showing TRUE}");
    Script("{part_screen update_all}");
    TheNetSync->SetUIState(NetSync::kInStep);
    Script("{foreach $card (slot0 slot1) "
           "{{{{part_panel loaded_dir} find $card} find choices.lst} set_data (easy medium hard)}}");
    auto& own = Find<UIList>("part_panel", 0, "choices.lst");
    auto& kims = Find<UIList>("part_panel", 1, "choices.lst");

    kims.SetSelected(2, -1);
    ComponentScrollNetMsg scrolled(&kim, &kims);
    kims.SetSelected(0, -1);
    scrolled.Dispatch();
    EXPECT_EQ(kims.Selected(), 2);
    EXPECT_EQ(own.Selected(), 0);

    UISlider other;
    other.SetName("other.sld", ObjectDir::sMainDir->Find<UIPanel>("part_panel")->LoadedDir());
    other.SetCurrent(7);
    ComponentScrollNetMsg elsewhere(&kim, &other);
    other.SetCurrent(2);
    elsewhere.Dispatch();
    EXPECT_EQ(other.Current(), 2) << "which is on no card";

    ComponentSelectNetMsg(&kim, &kims, true).Dispatch();
    EXPECT_EQ(kims.GetState(), UIComponent::kSelecting);
    EXPECT_NE(own.GetState(), UIComponent::kSelecting);
    visit.Frames(30);
    EXPECT_NE(kims.GetState(), UIComponent::kSelecting);
    EXPECT_EQ(visit.Screen(), "part_screen");
}

TEST(Lobby, TheFocusOfAPlayerElsewhereIsSeenInTheirPlaceAlone) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    RovuUser& kim = SeatKim(1, kControllerDrum);
    TheNetSync->SetUIState(NetSync::kInStep);
    const auto focusIn = [](int slot) {
        PanelDir* const scene = ObjectDir::sMainDir->Find<UIPanel>("matchmaking_panel")->LoadedDir();
        return scene->Find<PanelDir>(("slot" + std::to_string(slot)).c_str())->FocusComponent();
    };
    const UIComponent* const own = focusIn(0);
    for (const char* part : {"part_bass.btn", "part_guitar.btn"}) {
        auto& button = Find<UIComponent>("matchmaking_panel", 1, part);
        ComponentFocusNetMsg(&kim, &button).Dispatch();
        EXPECT_EQ(focusIn(1), &button);
        EXPECT_EQ(focusIn(0), own);
    }
}

TEST(Lobby, ThePartScreenKnowsWhoStillChooses) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.GoToTheParts();
    const auto says = [](const char* what) {
        return Script("{part_screen " + std::string(what) + "}").Int() != 0;
    };
    EXPECT_TRUE(says("locals_can_select"));
    EXPECT_FALSE(says("guitar_parts_locked"));
    visit.Tap(0, kConfirm);
    EXPECT_TRUE(says("locals_can_select"));
    EXPECT_TRUE(says("guitar_parts_locked")) << "a guitarist has one";
    visit.Taps(0, {kConfirm, kConfirm});
    EXPECT_FALSE(says("locals_can_select"));
}

TEST(Lobby, WhoeverPlayedBesideAJoinerComesAlong) {
    MenuVisit visit;
    for (int pad = 0; pad < 3; ++pad) visit.Plug(PadKind::Guitar, PadSource::Controller);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Join(1);
    Script("{finding_panel set_joining_user {game_panel user_from_slot 0}}");
    Script("{finding_panel set_joining_pads_from_session}");
    Script("{session clear}");
    visit.GotoScreen("start_screen");
    visit.UntilScreen("start_screen");
    Script("{finding_panel set_session_mgr_auto_join_candidates}");
    visit.GotoScreen("matchmaking_screen");
    visit.UntilScreen("matchmaking_screen");
    visit.Frames(30);
    const std::vector<LocalRovuUser*> band = TheRovuUserMgr->GetLocalParticipants();
    ASSERT_EQ(band.size(), 1u);
    EXPECT_EQ(band.front()->GetPadNum(), 1) << "the first joins by itself, and the third has not played";
}

// Who joined with a gamepad finds drums in its place. There may be another gamepad.
class Misfit : public testing::Test {
protected:
    Misfit() {
        mVisit.Plug(PadKind::Guitar, PadSource::Controller);
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("matchmaking_screen");
        mVisit.Join(0);
        PadsDisconnect(0);
        EXPECT_EQ(PadsConnect(PadKind::Drums, PadSource::Instrument), 0);
        mVisit.Frames(3);
    }
    static Yrn::Object* Find() {
        return Script("{matchmaking_screen get_user_with_invalid_controller}").GetObj();
    }

    MenuVisit mVisit;
};

TEST_F(Misfit, TakesASpareControllerAtTheSecondLook) {
    const int spare = mVisit.Plug(PadKind::Guitar, PadSource::Controller);
    EXPECT_EQ(Find(), &UserAt(0)) << "who may be about to put it right";
    EXPECT_EQ(UserAt(0).GetPad(), 0);
    EXPECT_EQ(Find(), nullptr);
    EXPECT_EQ(UserAt(0).GetPad(), spare);
}

TEST_F(Misfit, StaysInTheBandIfItWouldBreakUp) {
    Script("{gamemode set_mode qp_online}");
    SeatKim(1, kControllerDrum);
    Script("{{matchmaking_screen get_panel_from_slot_num 0} verify_controller_types}");
    mVisit.Frames(30);
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "matchmaking_pad_lost");
    mVisit.TakePicture("lobby_controller_lost");
    const int spare = mVisit.Plug(PadKind::Guitar, PadSource::Controller);
    mVisit.Frames(5);
    EXPECT_TRUE(TheUIEventMgr->CurrentEvent().Null());
    EXPECT_EQ(UserAt(0).GetPad(), spare);
}

} // namespace

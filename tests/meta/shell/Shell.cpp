// What the game adds around its screens: who may press buttons, and what interrupts everybody.
#include "tests/ui/Interface.h"

#include "core/MakeString.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "meta/shell/EventDialogPanel.h"
#include "meta/shell/HelpBarPanel.h"
#include "meta/shell/InputMgr.h"
#include "meta/shell/NetworkBusyPanel.h"
#include "meta/shell/PassiveMessagesPanel.h"
#include "meta/shell/RovuScreen.h"
#include "meta/shell/RovuUI.h"
#include "meta/shell/UIEventMgr.h"
#include "net/Net.h"
#include "platform/PadSources.h"
#include "system/PlatformMgr.h"

namespace {

constexpr const char* kShellConfig = R"(
    (ui (use_joypad 0) (enable_auto_repeat 1)
       (cam (fov 34.516) (near 10) (far 5000) (y -772.5) (z-range 0 1)) (env (ambient 1 1 1))
       (ui_event_mgr
          (dialog_events
             (pad_lost (init ($user) {set $told pad_lost}))
             (error_message (init ($token) {set $told $token}) (button_down {ui_event_mgr dismiss_event}))
             (lost_connection (init {set $told lost_connection}))
             (disc_error (init {set $told disc_error}))
             (data_error (init ($named $song) {set $told {sprint $named $song}})))
          (transition_events
             (disband (init ($error) {set $told $error}) (next_screen way) (destination_screen goal))))
       (button_down ($user $button $action) {set $pressed $action} kDataUnhandled))
    (helpbar (widgets (confirm 0 0) (cancel 0 0) (option1 1 0)) (height_grp height.grp) (bar_fade_grp ''))
    (joypad (hold_ms 400) (repeat_ms 100)
       (controllers (wii_kvguitar (lefty_flip 1)))
       (instrument_mapping (wii_kvguitar 1) (pad_drums 0)))
    (gamemode (modes (game (h2h 0)) (h2h (parent_mode game))))
    (objects (UIComponent (select_frames 3))))";

class Shell : public Interface {
protected:
    Shell() : Interface(kShellConfig) {}

    std::unique_ptr<UIManager> MakeUI() override {
        mode = std::make_unique<GameMode>();
        users = std::make_unique<RovuUserMgr>();
        for (int pad = 0; pad < 4; ++pad) users->AddUser(std::make_unique<LocalRovuUser>());
        TheNet.Init();
        return std::make_unique<RovuUI>();
    }
    void SetUp() override {
        Interface::SetUp();
        Make<HelpBarPanel>("helpbar");
        Make<EventDialogPanel>("event_dialog_panel");
        Make<UIPanel>("panel");
        for (const char* name : {"start", "way", "goal", "other"})
            Make<RovuScreen>(name, "(panels panel) (helpbar ())");
        for (const char* name : {"helpbar", "event_dialog_panel"}) Run(MakeString("{%s load TRUE}", name));
        Go("start");
    }
    void TearDown() override {
        mUI->Terminate();
        TheNet.Terminate();
        users.reset();
        mode.reset();
        Interface::TearDown();
    }

    void Go(const char* screen) {
        mUI->GotoScreen(mMain.Find<UIScreen>(screen), false, false);
        Settle();
    }
    LocalRovuUser* User(int pad) { return users->GetRovuUsers()[pad]->GetLocalRovuUser(); }
    std::string Told() {
        const DataNode told = std::exchange(DataVariable("told"), DataNode(0));
        return told.Type() == kDataInt ? std::to_string(told.Int()) : told.Str();
    }
    // The action that reaches the interface's script; 0 when the press is swallowed.
    int PressBy(int pad, JoypadButton button, JoypadAction action) {
        DataVariable("pressed") = DataNode(0);
        mUI->Offer(ButtonDownMsg(User(pad), button, action, pad));
        return DataVariable("pressed").Int();
    }

    std::unique_ptr<GameMode> mode;
    std::unique_ptr<RovuUserMgr> users;
};

TEST_F(Shell, ListensToThoseWhoHaveASay) {
    const auto heard = [this] {
        std::string pads;
        for (int pad = 0; pad < 3; ++pad)
            if (PressBy(pad, kPadSouth, kActionConfirm)) pads += std::to_string(pad);
        return pads;
    };
    User(0)->SetSlot(0);
    User(1)->SetSlot(1);
    for (int slot : {2, 3}) User(slot)->SetSlot(slot); // a full band leaves nobody waiting
    User(2)->SetSlot(-1);
    users->GetRovuUsers()[3]->SetSlot(3);
    EXPECT_EQ(heard(), "012");
    TheInputMgr->SetUser(User(1));
    EXPECT_EQ(heard(), "1");
    TheInputMgr->Reset();
    EXPECT_EQ(heard(), "012");
    TheInputMgr->SetNetworkBusy(true);
    EXPECT_EQ(heard(), "");
}

// A real guitar can't drum. A gamepad can, unless whoever holds it drums as well.
TEST_F(Shell, FindsTheInstrumentThatAPlayerChose) {
    const int guitar = PadsConnect(PadKind::Guitar, PadSource::Instrument);
    const int gamepad = 1 - guitar;
    for (const auto& [pad, type] : {std::pair(guitar, "wii_kvguitar"), {gamepad, "pad_drums"}}) {
        JoypadGetPadData(pad)->mConnected = true;
        JoypadGetPadData(pad)->mControllerType = type;
    }
    LocalRovuUser* const drummer = User(guitar);
    drummer->SetControllerType(kControllerDrum);
    drummer->SetSlot(0);
    User(gamepad)->SetSlot(1);
    User(gamepad)->SetControllerType(kControllerDrum);
    TheInputMgr->SetUser(drummer);
    EXPECT_EQ(Told(), "pad_lost");
    EXPECT_EQ(drummer->GetPadNum(), guitar);

    User(gamepad)->SetControllerType(kControllerNone);
    EXPECT_TRUE(TheInputMgr->CheckControllers());
    EXPECT_EQ(drummer->GetPadNum(), gamepad);
    EXPECT_EQ(User(gamepad)->GetPadNum(), guitar) << "they have changed places";
    for (const int pad : {guitar, gamepad}) JoypadGetPadData(pad)->mConnected = false;
    PadsDisconnect(guitar);
}

TEST_F(Shell, HearsABouncingStrumBarOnce) {
    Frames(4);
    EXPECT_EQ(PressBy(0, kPadDown, kActionDown), kActionDown);
    EXPECT_EQ(PressBy(0, kPadDown, kActionDown), 0);
    EXPECT_EQ(PressBy(1, kPadDown, kActionDown), kActionDown) << "another pad";
    EXPECT_EQ(PressBy(0, kPadSouth, kActionConfirm), kActionConfirm) << "a fret";
    Frames(4); // 67 ms
    EXPECT_EQ(PressBy(0, kPadDown, kActionDown), kActionDown);
}

TEST_F(Shell, OneDialogGivesWayToTheNext) {
    TheUIEventMgr->TriggerEvent("error_message", Message("init", DataNode(Symbol("first"))));
    EXPECT_EQ(Told(), "first");
    TheUIEventMgr->TriggerEvent("lost_connection");
    EXPECT_EQ(Told(), "lost_connection");
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "lost_connection");
    // That the game is gone for this player says more than that the connection is.
    TheUIEventMgr->TriggerEvent("error_message",
                                Message("init", DataNode(Symbol("wii_dwc_game_removed_error"))));
    Told();
    TheUIEventMgr->TriggerEvent("lost_connection");
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "error_message");
}

TEST_F(Shell, WhatCannotBeReadIsTold) {
    mUI->Send(Message("content_file_read_failed", "lanterns", 1));
    EXPECT_EQ(Told(), "1lanterns");
    TheUIEventMgr->DismissEvent();
    mUI->Send(Message("content_file_read_failed", "lanterns", 0));
    EXPECT_EQ(Told(), "0") << "the song has no name to show";
    TheUIEventMgr->DismissEvent();

    // A film that stopped; but first the players arrive.
    mUI->GotoScreen(mMain.Find<UIScreen>("other"), false, false);
    ThePlatformMgr.Export(DiskErrorMsg(DiskErrorMsg::kMovieStopped), false);
    EXPECT_EQ(Told(), "0");
    Settle();
    Frame();
    EXPECT_EQ(Told(), "disc_error");
}

TEST_F(Shell, ABusyLineHoldsButtonsBackForAMoment) {
    auto* const panel = Make<NetworkBusyPanel>("line", "(min_duration 500)");
    User(0)->SetSlot(0);
    const auto isHeardAfter = [&](int frames) {
        while (frames-- > 0) {
            Frame();
            panel->Poll();
        }
        return PressBy(0, kPadSouth, kActionConfirm) != 0;
    };
    EXPECT_TRUE(isHeardAfter(1));
    Run("{line set_busy 1}");
    EXPECT_FALSE(isHeardAfter(60)) << "as long as it is busy";
    Run("{line set_busy 1}");
    Run("{line set_busy 0}");
    EXPECT_FALSE(isHeardAfter(25)) << "so that nothing flickers";
    EXPECT_TRUE(isHeardAfter(10));
}

TEST_F(Shell, DialogsGetEverybodysButtons) {
    TheInputMgr->SetUser(User(1));
    TheUIEventMgr->TriggerEvent("error_message", Message("init", DataNode(Symbol("oh"))));
    Frames(2);
    EXPECT_EQ(mMain.Find<UIPanel>("event_dialog_panel")->GetState(), UIPanel::kUp);
    PressBy(0, kPadSouth, kActionConfirm);
    EXPECT_TRUE(TheUIEventMgr->CurrentEvent().Null());
    EXPECT_EQ(mMain.Find<UIPanel>("event_dialog_panel")->GetState(), UIPanel::kDown);
}

TEST_F(Shell, TransitionEventsLeadToTheirScreenAndEndThere) {
    TheUIEventMgr->TriggerEvent("disband", Message("init", DataNode(4)));
    EXPECT_EQ(Told(), "4");
    TheUIEventMgr->TriggerEvent("lost_connection"); // waits
    Settle();
    EXPECT_STREQ(mUI->CurrentScreen()->Name(), "way");
    Go("other");
    EXPECT_STREQ(mUI->CurrentScreen()->Name(), "way") << "only its own screens are open";
    EXPECT_EQ(Told(), "0");
    Go("goal");
    EXPECT_STREQ(mUI->CurrentScreen()->Name(), "goal");
    EXPECT_EQ(Told(), "lost_connection");
    // Whoever is there already has nowhere to go.
    TheUIEventMgr->DismissEvent();
    DataArray* const disband = TheUIEventMgr->TypeDef()->FindArray("transition_events", "disband");
    disband->FindArray("next_screen")->Node(1) = DataNode(Symbol("goal"));
    TheUIEventMgr->TriggerEvent("disband");
    Frame();
    EXPECT_FALSE(TheUIEventMgr->HasActiveTransitionEvent());
}

TEST_F(Shell, AScreenMayRefuseAnEvent) {
    SetType(mUI->CurrentScreen(), "(panels panel) (allow_event ($event) {!= $event pad_lost})");
    TheUIEventMgr->TriggerEvent("pad_lost");
    EXPECT_TRUE(TheUIEventMgr->CurrentEvent().Null());
    TheUIEventMgr->TriggerEvent("error_message");
    EXPECT_EQ(TheUIEventMgr->CurrentEvent(), "error_message");
}

TEST_F(Shell, ADisbandTellsWhatItsStatusSays) {
    const struct {
        int status, error;
        const char* event;
    } kCases[] = {{2, 0, "disband"}, {0, 2, ""}, {0, 3, "disband"}};
    for (const auto& each : kCases) {
        TheRovuUI->SetDisbandStatus(each.status);
        TheRovuUI->TriggerDisbandEvent(DisbandError(each.error));
        EXPECT_EQ(TheUIEventMgr->CurrentEvent(), each.event) << each.status << " " << each.error;
        Go("goal");
        TheUIEventMgr->DismissEvent();
        Go("start");
    }
}

TEST_F(Shell, ShowsFourWaitingMessagesOneAfterAnother) {
    auto* const panel = Make<PassiveMessagesPanel>("messages", "(msg_duration 100) (enter {++ $shown})");
    for (int i = 0; i < 6; ++i) Run("{messages queue_message (text)}");
    for (int i = 0; i < 120; ++i) {
        Frame();
        panel->Poll();
    }
    EXPECT_EQ(DataVariable("shown").Int(), 4);
}

} // namespace

// The way from screen to screen: what loads, enters, leaves and unloads, and in which order.
#include "tests/TempFolder.h"
#include "tests/ui/Interface.h"

#include "core/DirLoader.h"
#include "ui/UIComponent.h"

namespace {

class Screens : public Interface {
protected:
    void SetUp() override {
        Interface::SetUp();
        for (const char* name : {"p", "q", "r", "shared"}) Make<LogPanel>(name);
        a = Screen("a", "(panels shared p)");
        b = Screen("b", "(panels shared q)");
        c = Screen("c", "(panels r)");
        mUI->GotoScreen(a, false, false);
        Settle();
        EXPECT_EQ(Log(), "+shared +p >shared >p ");
    }
    LogPanel* Panel(const char* name) { return mMain.Find<LogPanel>(name); }

    UIScreen *a, *b, *c;
};

TEST_F(Screens, ASharedPanelStaysUp) {
    mUI->GotoScreen(b, false, false);
    Settle();
    EXPECT_EQ(Log(), "+q <p -p >q ");
    EXPECT_EQ(mUI->CurrentScreen(), b);
    mUI->GotoScreen(c, false, false);
    Settle();
    EXPECT_EQ(Log(), "+r <shared <q -q -shared >r ");
}

TEST_F(Screens, ScriptsGoThroughThemAndTheirPanels) {
    mUI->PushScreen(c);
    Settle();
    Log();
    const auto list = [&](const char* script) {
        DataVariable("names") = DataNode("");
        Run(script);
        return std::string(DataVariable("names").Str());
    };
    EXPECT_EQ(list("{ui foreach_screen $s {set $names {sprint $names {$s name} \" \"}}}"), "a c ");
    EXPECT_EQ(list("{a foreach_panel $p {set $names {sprint $names {$p name} \" \"}}}"), "shared p ");
    Run("{c reenter_screen}");
    EXPECT_EQ(Log(), "<r >r ");
}

TEST_F(Screens, AreDescribedInNotices) {
    SetType(Panel("p"), "(file 'p.tolv')");
    SetType(Panel("shared"), "(file {choose_one})");
    UIScreen* const d = Screen("d", "(panels shared (p (active 0)) r)");
    SetType(Panel("r"), "");
    String text;
    d->Print(text);
    EXPECT_STREQ(text.c_str(), "{UIScreen d\n"
                               "   Panels:\n"
                               "      shared (dynamic) (focus)\n"
                               "      p (active false) (p.tolv) \n"
                               "      r (dynamic) \n"
                               "}\n");
}

TEST_F(Screens, AChangeWaitsForLoadingAndLeaving) {
    Panel("q")->mReady = false;
    Panel("p")->mExiting = true;
    mUI->GotoScreen(b, false, false);
    Frames(5);
    EXPECT_EQ(mUI->CurrentScreen(), a);
    Panel("q")->mReady = true;
    Frames(5);
    EXPECT_EQ(mUI->CurrentScreen(), a);
    Panel("p")->mExiting = false;
    Frame();
    EXPECT_EQ(mUI->CurrentScreen(), b);
    EXPECT_FALSE(mUI->InTransition());
}

TEST_F(Screens, ANewWishReplacesTheOldOne) {
    Panel("q")->mReady = false;
    mUI->GotoScreen(b, false, false);
    Frame();
    EXPECT_EQ(Log(), "+q <p ");
    mUI->GotoScreen(c, false, false);
    EXPECT_EQ(Log(), "-q >p +r <shared <p ");
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), c);
}

TEST_F(Screens, AHandlerMayChooseAnotherWay) {
    SetType(a, "(panels shared p) (exit ($to) {if {== $to b} {ui goto_screen c}})");
    mUI->GotoScreen(a, true, false);
    Settle();
    Log();
    mUI->GotoScreen(b, false, false);
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), c);
    EXPECT_EQ(Panel("q")->GetState(), UIPanel::kUnloaded) << "nothing is left of the first wish";
}

TEST_F(Screens, APushedScreenLeavesWhatTheOneBelowShows) {
    mUI->PushScreen(b);
    Settle();
    EXPECT_EQ(Log(), "+q >q ");
    EXPECT_EQ(mUI->BottomScreen(), a);
    mUI->PopScreen(nullptr);
    Settle();
    EXPECT_EQ(Log(), "<q -q ");
    EXPECT_EQ(mUI->CurrentScreen(), a);
    EXPECT_EQ(Panel("shared")->GetState(), UIPanel::kUp);

    mUI->PushScreen(b);
    Settle();
    mUI->PopScreen(c); // and from there on to another one
    Settle();
    EXPECT_EQ(Log(), "+q >q <q -q +r <shared <p -p -shared >r ");
    mUI->PopScreen(nullptr);
    EXPECT_FALSE(mUI->InTransition()) << "nothing is left to pop";
}

TEST_F(Screens, AResetLeavesNothingPushed) {
    mUI->PushScreen(b);
    Settle();
    mUI->ResetScreen(c);
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), c);
    EXPECT_EQ(mUI->BottomScreen(), c);
    mUI->GotoScreen(b, false, false);
    mUI->ResetScreen(a); // in place of a change that has begun
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), a);
    for (UIScreen* const pushed : {b, c}) {
        mUI->PushScreen(pushed);
        Settle();
    }
    Log();
    mUI->PopScreen(nullptr);
    mUI->PopScreen(a); // all the way down
    Settle();
    EXPECT_EQ(Log(), "<r -r <q -q ");
    EXPECT_EQ(mUI->CurrentScreen(), a);
    EXPECT_EQ(mUI->BottomScreen(), a);
}

TEST_F(Screens, PushingWhileAPushLoadsKeepsTheWayBack) {
    Panel("q")->mReady = false;
    mUI->PushScreen(b);
    Frame();
    mUI->PushScreen(c);
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), c);
    mUI->PopScreen(nullptr);
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), a);

    mUI->PushScreen(b);
    mUI->PopScreen(nullptr); // before anything is there
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), a);
}

TEST_F(Screens, EnteringAnewKeepsLoadsInBalance) {
    DataVariable("wanted") = DataNode(1);
    SetType(Panel("q"), "(load_condition {int $wanted})");
    SetType(Panel("r"), "(load_condition {! $wanted})");
    UIScreen* const d = Screen("d", "(panels p q r)");
    mUI->GotoScreen(d, false, false);
    Settle();
    EXPECT_EQ(Log(), "+q <shared -shared >q ");
    DataVariable("wanted") = DataNode(0);
    mUI->GotoScreen(d, true, false);
    Settle();
    EXPECT_EQ(Log(), "+r <q -q >r ");
    mUI->GotoScreen(nullptr, false, false);
    Settle();
    EXPECT_EQ(Log(), "<p <r "); // nobody unloads the last screen
}

TEST_F(Screens, OnlyAnEmptyNameMeansNoScreen) {
    for (const char* message :
         {"{ui goto_screen nowhere}", "{ui push_screen nowhere}", "{ui pop_screen nowhere}",
          "{ui reset_screen nowhere}", "{ui go_back_screen nowhere}"}) {
        Run(message);
        EXPECT_FALSE(mUI->InTransition()) << message;
    }
    Run("{ui goto_screen ''}");
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), nullptr);
    Run("{ui goto_screen b}");
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), b);
}

TEST_F(Screens, CancelGoesBack) {
    SetType(b, "(panels q) (back {symbol a}) (enter ($from) {set $from_name {$from name}})");
    mUI->GotoScreen(b, false, false);
    Settle();
    EXPECT_STREQ(DataVariable("from_name").Str(), "a");
    Press(mUI.get(), kActionCancel);
    EXPECT_TRUE(mUI->WentBack());
    Settle();
    EXPECT_EQ(mUI->CurrentScreen(), a);
}

TEST_F(Screens, ATransitionHoldsInputBack) {
    SetType(a, "(panels shared p) (button_down {+= $heard 1} 1)");
    DataVariable("heard") = DataNode(0);
    mUI->GotoScreen(a, true, false);
    Settle();
    EXPECT_TRUE(Press(mUI.get(), kActionConfirm));
    EXPECT_EQ(DataVariable("heard").Int(), 1);
    Panel("r")->mReady = false;
    mUI->GotoScreen(c, false, false);
    EXPECT_TRUE(Press(mUI.get(), kActionConfirm));
    EXPECT_EQ(DataVariable("heard").Int(), 1);
    SetType(Panel("shared"), "(allowed_transition_actions (2 1))");
    Press(mUI.get(), kActionConfirm);
    Press(mUI.get(), kActionStart);
    EXPECT_EQ(DataVariable("heard").Int(), 2);
}

TEST_F(Screens, TheClockStartsAgainWithAFreshScreen) {
    Frames(30);
    mUI->GotoScreen(b, false, false);
    Settle();
    EXPECT_GT(TheTaskMgr.UISeconds(), 0.4f) << "a panel that stays keeps its time";

    const auto due = [&] { return mMain.TryProperty("due") != nullptr; };
    const Message message("set", DataNode(Symbol("due")), DataNode(1));
    TheTaskMgr.Start(new MessageTask(&mMain, message), kTaskUISeconds, 0.5f);
    mUI->GotoScreen(c, false, false);
    Settle();
    EXPECT_LT(TheTaskMgr.UISeconds(), 0.1f);
    EXPECT_FALSE(due());
    Frames(30);
    EXPECT_TRUE(due()) << "what waited has no longer to wait";
}

// ---- Panels with scenes

class Scenes : public Interface {
protected:
    void SetUp() override {
        Interface::SetUp();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
        PanelDir scene;
        scene.SetName("scene", &scene);
        for (const char* name : {"one", "two", "three"}) {
            auto* const component = new UIComponent;
            component->SetName(name, &scene);
        }
        scene.SyncObjects();
        DirLoader::SaveObjects("panel.tolv", &scene);
        scene.DeleteObjects();
        panel = Make<LogPanel>("panel", "(file 'panel.tolv') (focus two) (unload_async 1)");
        with = Screen("with", "(panels panel)");
        without = Screen("without", "(panels)");
    }

    TempFolder folder;
    UIPanel* panel;
    UIScreen *with, *without;
};

TEST_F(Scenes, APanelLoadsItsSceneAndRemembersTheFocus) {
    for (const char* focus : {"two", "three"}) {
        mUI->GotoScreen(with, false, false);
        EXPECT_EQ(panel->LoadedDir(), nullptr);
        Settle();
        ASSERT_NE(panel->LoadedDir(), nullptr);
        ASSERT_NE(panel->FocusComponent(), nullptr);
        EXPECT_STREQ(panel->FocusComponent()->Name(), focus);
        panel->SetFocusComponent(panel->LoadedDir()->FindComponent("three"));
        mUI->GotoScreen(without, false, false);
        Settle();
        EXPECT_EQ(panel->LoadedDir(), nullptr);
        EXPECT_EQ(panel->GetState(), UIPanel::kUnloaded);
    }
    EXPECT_TRUE(TheLoadMgr.Loaders().empty());
}

TEST_F(Scenes, BackingOutEarlyLeavesNothingBehind) {
    SetType(panel, "(file 'panel.tolv') (is_loaded 0)"); // its script never has enough
    mUI->GotoScreen(with, false, false);
    Frames(10);
    EXPECT_NE(panel->LoadedDir(), nullptr);
    mUI->GotoScreen(without, false, false);
    Settle();
    EXPECT_EQ(panel->LoadedDir(), nullptr);
    EXPECT_TRUE(TheLoadMgr.Loaders().empty());
}

} // namespace

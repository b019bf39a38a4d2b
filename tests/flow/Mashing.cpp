// Rough handling: whatever four people do to their controllers during songs, the game still plays afterwards.
#include "tests/flow/MenuVisit.h"

#include "game/PlayScreen.h"
#include "meta/shell/UIEventMgr.h"
#include "platform/Mic.h"
#include "system/PlatformMgr.h"

#include <random>
#include <set>

namespace {

// Four people who press anything and pull their plugs, but never leave the game.
class Mob {
public:
    Mob(MenuVisit& visit, int seed) : mVisit(visit), mRandom(seed) {
        while (PlugAny() != kNoPad) {
        }
    }

    void Frame() {
        if (OneIn(200) && mVisit.Screen() == "play_screen") LetTheSongEnd();
        if (OneIn(200)) mHaste = 1 + mRandom() % 12;
        if (OneIn(500)) PadsDisconnect(mRandom() % kNumPads);
        if (OneIn(60)) PlugAny();
        if (OneIn(900)) MicTerminate();
        if (OneIn(60) && !MicConnected(0)) MicInit();
        if (OneIn(400)) ThePlatformMgr.Export(FocusLostMsg(), false);
        if (OneIn(400)) return VisitSystemMenu();
        for (int pad = 0; pad < kNumPads; ++pad)
            if (PadsKind(pad) != PadKind::None && OneIn(mHaste)) Press(pad);
        mVisit.Frames();
    }

private:
    bool OneIn(int count) { return mRandom() % count == 0; }

    int PlugAny() {
        return PadsConnect(OneIn(2) ? PadKind::Guitar : PadKind::Drums,
                           OneIn(3) ? PadSource::Instrument : PadSource::Controller);
    }

    // A button that goes down stays so until it is pressed again.
    void Press(int pad) {
        constexpr JoypadButton kLikely[] = {kConfirm, kConfirm, kConfirm, kConfirm, kPadUp, kPadDown};
        JoypadButton button =
            OneIn(3) ? JoypadButton(mRandom() % 16) : kLikely[mRandom() % std::size(kLikely)];
        if (button == kPadStart && mVisit.Screen() == "play_screen" && !OneIn(30)) return;
        if (Script("{start_panel is_up}").Int()) button = kPadStart; // the others lead to "Quit"
        PadsSetButton(pad, button, false);
        PadsSetButton(pad, button, true);
        if (!OneIn(20)) PadsSetButton(pad, button, false);
    }

    void LetTheSongEnd() {
        if (!ThePlayScreen->IsGameOver()) ThePlayScreen->SetGameOver(OneIn(2));
    }

    // The game hears of the menu when it is drawn.
    void VisitSystemMenu() {
        PadsPressHome();
        mVisit.DrawnFrames();
        if (!ThePlatformMgr.IsHomeMenuShown()) return;
        mVisit.Frames(mRandom() % 150);
        PadsPressHome();
        mVisit.DrawnFrames();
    }

    MenuVisit& mVisit;
    std::minstd_rand mRandom;
    int mHaste = 4; // frames from one press of a pad to its next, on average
};

// With one controller, from wherever the game is.
void GoBackToTheStart(MenuVisit& visit) {
    for (int pad = 0; pad < kNumPads; ++pad) PadsDisconnect(pad);
    visit.Frames(2);
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    for (int step = 0; visit.Frames(100), visit.Screen() != "start_screen"; ++step) {
        const std::string screen = visit.Screen();
        ASSERT_LT(step, 20) << "stuck on " << screen;
        const std::string row = "{{{{ui focus_panel} loaded_dir} find next.lst} selected_sym}";
        // Who holds a guitar the other way round strums so, too.
        const JoypadButton onwards = step / 2 % 2 == (screen == "pause_screen") ? kPadUp : kPadDown;
        if (screen == "pause_screen" || screen.ends_with("results_screen")) {
            const bool leaves = std::string_view(Script(row).Sym().Str()).starts_with("leave_");
            visit.Tap(0, leaves ? kConfirm : onwards);
        } else if (TheUIEventMgr->HasActiveDialogEvent()) { // a question begins at what changes nothing
            visit.Taps(0, {onwards, kConfirm});
        } else {
            visit.Tap(0, screen == "play_screen" ? kPadStart : kCancel);
        }
    }
}

using Mashing = testing::TestWithParam<int>;

TEST_P(Mashing, LeavesAGameThatStillPlays) {
    const TempFolder folder;
    MenuVisit visit({.mMicrophones = SilentMicrophone(folder)});
    Mob mob(visit, GetParam());
    std::set<std::string> seen;
    for (int frame = 0; frame < 4000 || !seen.contains("pause_screen") || !seen.contains("results_screen");
         ++frame) {
        ASSERT_LT(frame, 60000) << "no song was paused and ended";
        mob.Frame();
        const std::string screen = visit.Screen();
        seen.insert(screen == "duel_results_screen" ? "results_screen" : screen);
    }

    ASSERT_NO_FATAL_FAILURE(GoBackToTheStart(visit));
    Script("{meta_performer use_no_fail FALSE}"); // which the mob may have chosen
    visit.GoToTheParts();
    visit.Tap(0, kConfirm);
    for (JoypadButton onwards = kPadDown;
         ChosenOn(0) != "expert";) { // or up, for a guitar held the other way round
        const Symbol before = ChosenOn(0);
        visit.Tap(0, onwards);
        visit.Frames(15);
        if (ChosenOn(0) == before) onwards = kPadUp;
    }
    visit.Taps(0, {kConfirm, kConfirm, kConfirm});
    visit.UntilScreen("results_screen");
    EXPECT_EQ(Shown("results_panel", {"result.lbl"}), "They threw you out");
    visit.Frames(100);
    visit.Look("results_lost");
}
INSTANTIATE_TEST_SUITE_P(Seeds, Mashing, testing::Values(1, 2, 3));

} // namespace

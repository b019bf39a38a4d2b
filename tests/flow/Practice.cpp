// Practice through its screens: any part of a song, at any speed, for every instrument.
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "tests/flow/Visit.h"

#include <cmath>

namespace {

class Practice : public testing::Test {
protected:
    // From the training menu to the choice of sections.
    void GoToTheSections(PadKind kind, const char* song = "gaslight") {
        PadsSetKind(0, kind);
        mVisit.Frames(2);
        Script("{ui goto_screen training_screen}");
        mVisit.UntilScreen("training_screen");
        Script("{with training_panel {next.lst set_selected practice}}");
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("matchmaking_screen");
        mVisit.Look("practice_lobby");
        mVisit.Join(0);
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("song_select_screen");
        Visit::Highlight(song);
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("part_screen");
        while (mVisit.Screen() == "part_screen") {
            mVisit.Tap(0, kConfirm);
            mVisit.Frames(15);
        }
        mVisit.UntilScreen("section_screen");
        mVisit.Frames(15);
    }
    void Choose(const char* list, int row) {
        Script("{with section_panel {" + std::string(list) + " set_selected " + std::to_string(row) + "}}");
        mVisit.Frames(15);
        mVisit.Tap(0, kConfirm);
        mVisit.Frames(20);
    }

    Visit mVisit;
};

TEST_F(Practice, RepeatsTheChosenSectionsAtTheChosenSpeed) {
    GoToTheSections(PadKind::Guitar);
    mVisit.Look("practice_sections");
    Choose("sel_section.lst", 3);
    Choose("sel_section.lst", 4);
    mVisit.Look("practice_how");
    Choose("how.lst", 3); // 70 %
    mVisit.UntilScreen("practice_screen");
    TheRovuUserMgr->GetUserFromSlot(0)->GetPlayer()->SetAutoplay(true);
    float startMs, endMs;
    TheGameConfig->GetPracticeBounds(startMs, endMs);
    int start, end, first, last;
    TheGameConfig->GetSectionBoundsTick(2, first, last);
    TheGameConfig->GetPracticeBoundsTick(start, end);
    EXPECT_EQ(start, first);
    TheGameConfig->GetSectionBoundsTick(3, first, last);
    EXPECT_EQ(end, last);

    mVisit.UntilSongMs(startMs);
    const float before = TheGame->GetSongMs();
    mVisit.Frames(600);
    EXPECT_NEAR(TheGame->GetSongMs() - before, 7007, 20);
    mVisit.Look("practice_slow");
    mVisit.Until("the end of the round", [] { return Script("{practice_panel get again_at}").Float() > 0; });
    EXPECT_NEAR(TheGame->GetSongMs(), endMs + 300, 30);
    mVisit.Look("practice_round");
    EXPECT_EQ(Shown("practice_panel", {"percent.lbl"}), "100%");
    mVisit.Until("the next round", [=] { return TheGame->GetSongMs() < startMs; });
    mVisit.UntilSongMs(startMs);

    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("pause_screen");
    mVisit.Look("practice_pause");
    Script("{with pause_panel {next.lst set_selected choose_sections}}");
    mVisit.Tap(0, kConfirm);
    mVisit.UntilScreen("section_screen");
    mVisit.Frames(10);
    mVisit.Tap(0, kCancel);
    mVisit.UntilScreen("practice_screen");
    mVisit.Frames(200);
    const float on = TheGame->GetSongMs();
    mVisit.Frames(60);
    EXPECT_GT(TheGame->GetSongMs(), on);
    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("pause_screen");
    Script("{with pause_panel {next.lst set_selected leave_song}}");
    mVisit.Tap(0, kConfirm);
    mVisit.UntilScreen("song_select_screen");
}

} // namespace

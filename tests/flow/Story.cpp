// The story through its real screens.
#include "tests/flow/Session.h"

#include "core/DataFile.h"
#include "game/RovuUserMgr.h"
#include "platform/PadSources.h"

#include <gtest/gtest.h>

namespace {

constexpr JoypadButton kConfirm = kPadSouth, kCancel = kPadEast, kOption = kPadNorth;

DataNode Script(const std::string& command) {
    const DataArrayPtr commands(DataReadString(command.c_str(), ScriptTrust::kDisc));
    return commands->Value(0);
}

class Tour : public Session {
public:
    explicit Tour(const Machine& machine = {}) : Session(machine) {
        PadsConnect(PadKind::Guitar, PadSource::Instrument);
        Frames(2);
    }

    void Go(JoypadButton button, const std::string& screen) {
        Tap(0, button);
        UntilScreen(screen);
        Frames(15);
    }
    void Choose(const std::string& panel, const std::string& list, const std::string& row,
                const std::string& screen) {
        Script("{with " + panel + " {" + list + " set_selected_simulate_scroll " + row + "}}");
        Frames(20);
        Go(kConfirm, screen);
    }
    void ChooseInMenu(const std::string& row, const std::string& screen) {
        Choose("story_panel", "next.lst", row, screen);
    }
    void Join() {
        Tap(0, kConfirm);
        Until("a place in the band", [] { return TheRovuUserMgr->GetNumParticipants() > 0; });
        Frames(2);
    }
    void Look(const std::string& name) {
        DrawnFrames(15); // what moves as it is drawn comes to rest
        TakePicture(name);
    }
    // The part screen's choices; the computer plays.
    void PlaySet(const std::string& name) {
        UntilScreen("part_screen");
        for (int step = 0; step < 6 && Screen() == "part_screen"; ++step) {
            Frames(15);
            Tap(0, kConfirm);
            Frames(15);
        }
        UntilScreen("play_screen");
        TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(true);
        UntilSongMs(100);
        TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(false); // as far as the story knows
        Look(name + "_play");
        UntilScreen("results_screen");
        Frames(100);
        Look(name + "_results");
    }
};

TEST(Story, Way) {
    Tour tour;
    tour.Look("start");
    tour.Choose("start_panel", "next.lst", "story", "rovu_select_screen");
    tour.Look("story_saves_new");
    tour.Go(kConfirm, "opening_screen");
    tour.Frames(40);
    tour.Look("story_opening");
    tour.Go(kConfirm, "matchmaking_screen");
    tour.Join();
    tour.Go(kConfirm, "hint_screen");
    tour.Look("story_hint");
    tour.Go(kConfirm, "story_screen");
    tour.Look("story_menu");
    tour.ChooseInMenu("story_challenges", "cred_store_screen");
    tour.Look("story_store_new");
    tour.Go(kCancel, "story_screen");
    tour.ChooseInMenu("story_album", "memorabilia_screen");
    tour.Look("story_album_new");
    tour.Go(kCancel, "story_screen");
    tour.ChooseInMenu("story_prizes", "prize_screen");
    tour.Look("story_prizes_new");
    tour.Go(kCancel, "story_screen");
    tour.ChooseInMenu("story_films", "media_screen");
    tour.Look("story_films_new");
    tour.Go(kCancel, "story_screen");
    tour.ChooseInMenu("story_chapters", "chapter_screen");
    tour.Look("story_chapters_new");
    tour.Go(kConfirm, "chapter_song_screen");
    tour.Look("story_songs_new");
    tour.Go(kConfirm, "part_screen");
    tour.PlaySet("song1");
    tour.Go(kConfirm, "set_complete_screen");
    tour.Look("set1_begin");
    tour.Frames(200);
    tour.Look("set1_end");
    tour.Go(kConfirm, "story_new_memorabilia_screen");
    tour.Look("set1_memo");
    tour.Tap(0, kConfirm);
    tour.Frames(60);
    tour.Look("set1_after");
}

} // namespace

// What players find again when they come back another day.
#include "tests/flow/MenuVisit.h"

#include "core/Dir.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "platform/Events.h"
#include "platform/PadSources.h"
#include "system/PlatformMgr.h"
#include "system/ThreadCall.h"
#include "ui/UI.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>

namespace {

TEST(SavedGame, KeepsTheScoreOfASongAndTheOptions) {
    Session session;
    EXPECT_EQ(TheProfileMgr.GetProfile()->GetSaveState(), kSaveStateAutosave);
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(100);
    TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(false); // as far as the profile knows
    session.UntilScreen("results_screen");
    session.Frames(120);
    session.Tap(0, kPadSouth);
    session.UntilScreen("song_select_screen");
    const int song = TheSongMgr->GetSongIDFromShortName("gaslight");
    const int score = TheProfileMgr.GetProfile()->GetSongHighScore(song, kScoreGuitar);
    EXPECT_GT(score, 0);
    EXPECT_FALSE(TheProfileMgr.GetProfile()->IsUnsaved()) << "it was saved on the way back";

    Script("{profile_mgr set_music_volume 3}");
    Script("{ui goto_screen options_screen}");
    session.Frames(300);
    session.UntilScreen("options_screen");
    EXPECT_FALSE(TheProfileMgr.AreGlobalOptionsDirty());

    // As the next start finds it
    TheProfileMgr.Terminate();
    TheProfileMgr.Init();
    EXPECT_EQ(TheProfileMgr.GetProfile()->GetSongHighScore(song, kScoreGuitar), 0);
    Script("{use_save_screen 3}");
    session.Frames(60);
    session.UntilScreen("options_screen");
    EXPECT_EQ(TheProfileMgr.GetProfile()->GetSongHighScore(song, kScoreGuitar), score);
    EXPECT_EQ(TheProfileMgr.GetOptions().mMusicVolume, 3);
    EXPECT_EQ(Script("{{{passive_messages_panel loaded_dir} find message.lbl} get text_token}").Sym(),
              "progress_loaded");
    session.TakePicture("loaded");
}

std::string Greeting() { return Shown("start_panel", {"motto.lbl"}); }

void FirstEvening(const std::string& storage) {
    MenuVisit visit({.mStorage = storage});
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("save_screen");
    visit.Frames(30);
    visit.Tap(0, kConfirm); // the game saves by itself
    visit.UntilScreen("start_screen");
    EXPECT_EQ(Greeting(), "New on guitar? Training has lessons");
    visit.Look("start_new_guitarist");
}

TEST(SavedGame, KnowsWhoHasPlayedBeforeAndForgetsNoKeyWhileItLoads) {
    const TempFolder folder;
    const std::string storage = folder.Path();
    EXPECT_EXIT((FirstEvening(storage), std::exit(HasFailure())), testing::ExitedWithCode(0), "");

    MenuVisit visit({.mStorage = storage});
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    const int drums = visit.Plug(PadKind::Drums, PadSource::Instrument);
    visit.Tap(drums, kConfirm); // the film
    visit.UntilScreen("save_screen");
    visit.Tap(drums, kConfirm);
    EXPECT_EQ(visit.Screen(), "save_screen") << "it is still loading";
    visit.Until("the menu", [] { return TheUI->BottomScreen() == TheUI->CurrentScreen(); });
    EXPECT_EQ(Greeting(), "New on drums? Training has lessons");
    visit.UntilScreen("matchmaking_screen");
    visit.Tap(drums, kCancel);
    visit.UntilScreen("start_screen");
    EXPECT_EQ(Greeting(), "Grab whatever makes a noise") << "once is enough";
    EXPECT_TRUE(TheProfileMgr.GetPlayedBefore(kControllerDrum)) << "tomorrow as well";
}

TEST(SavedGame, IsWrittenBeforeTheProgramEnds) {
    Session session;
    Script("{profile_mgr set_music_volume 3}");
    EventsRequestQuit();
    session.Frames();
    EXPECT_FALSE(ThePlatformMgr.IsShuttingDown());
    ThreadCallPoll(); // writes it

    // As the next start finds it
    TheProfileMgr.Terminate();
    TheProfileMgr.Init();
    TheMemcardMgr.OnLoadGame(TheProfileMgr.GetProfile());
    ThreadCallPoll();
    EXPECT_EQ(TheProfileMgr.GetOptions().mMusicVolume, 3);
}

// Files stop growing, as on a full disc.
class FullStorage {
public:
    FullStorage() {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &mBefore);
        constexpr rlim_t kAlmostNothing = 1 << 20;
        const rlimit full{kAlmostNothing, mBefore.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullStorage() { setrlimit(RLIMIT_FSIZE, &mBefore); }

private:
    rlimit mBefore;
};

// Where nothing is saved by itself, whoever closes the window is asked, be it in the midst of a song.
TEST(SavedGame, IsNotGivenUpWithoutAWord) {
    Session session;
    const auto closeWindow = [&] {
        EventsRequestQuit();
        session.Frames(30);
        return Script("{ui_event_mgr current_event}").Sym() == "quit_game";
    };
    session.Play("gaslight", {{"guitar"}});
    session.UntilSongMs(500);
    TheProfileMgr.GetProfile()->SetSaveState(kSaveStateNoAutosave);
    Script("{profile_mgr set_music_volume 3}");
    for (int time = 0; time < 2; ++time) {
        if (time == 1) PadsPressHome();
        session.Frames();
        EXPECT_EQ(ThePlatformMgr.IsSystemScreenShown(), time == 1);
        EXPECT_TRUE(closeWindow());
        EXPECT_FALSE(ThePlatformMgr.IsSystemScreenShown()) << "it would hide the question";
        EXPECT_EQ(session.Screen(), "pause_screen");
        EXPECT_TRUE(
            Shown("event_dialog_panel", {"note.lbl"}).starts_with("Some of your progress is not saved"));
        session.TakePicture("quit_unsaved");
        session.Tap(0, kPadSouth); // the game goes on
        session.Frames(30);
        EXPECT_FALSE(Script("{ui_event_mgr has_active_dialog_event}").Int());
    }
    Script("{ui_event_mgr trigger_event disband {array (0 init 2)}}");
    EXPECT_TRUE(closeWindow()) << "once the band is back in the menu";
    session.Tap(0, kPadSouth);
    session.UntilScreen("start_screen");
    const FullStorage full;
    session.mExpectsNotices = true;
    TheProfileMgr.GetProfile()->SetSaveState(kSaveStateAutosave);
    EXPECT_TRUE(closeWindow()) << "the last save fails";
}

// What goes wrong is told once; then nobody is asked again until somebody saves in the options.
TEST(SavedGame, WhenItCannotBeWrittenThePlayersDecideHowToGoOn) {
    Session session;
    PadsSetKind(0, PadKind::Guitar);
    const auto title = [] {
        return Script("{{{save_panel loaded_dir} find title.lbl} get text_token}").Sym();
    };
    const auto press = [&](std::initializer_list<JoypadButton> buttons) {
        for (const JoypadButton button : buttons) session.Tap(0, button);
        session.Frames(30);
        return title();
    };
    Script("{profile_mgr set_music_volume 3}");
    {
        const FullStorage full;
        session.mExpectsNotices = true; // on the terminal, with the reason
        Script("{autosave}");
        session.Until("the bad news", [&] { return title() == "save_failed"; });
        session.mExpectsNotices = false;
    }
    session.TakePicture("storage_failed");
    EXPECT_EQ(press({kPadSouth}), "autosave_off");
    press({kPadSouth});
    session.UntilScreen("start_screen");
    EXPECT_FALSE(Script("{save_screen is_reason_to_autosave}").Int());
    EXPECT_TRUE(TheProfileMgr.AreGlobalOptionsDirty()) << "nothing is lost yet";
    Script("{use_save_screen 2}");
    session.Until("the old file", [&] { return title() == "save_exists"; });
    press({kPadUp, kPadSouth});
    session.UntilScreen("start_screen");
    EXPECT_FALSE(TheProfileMgr.AreGlobalOptionsDirty());

    // The storage says beforehand that it has no room.
    Script("{profile_mgr set_music_volume 4}");
    Script("{autosave}");
    session.Until("the save", [&] { return title() == "save_saving"; });
    session.Frames(20);
    ObjectDir::sMainDir->FindObjectUpwards("save_screen")->Send(MCResultMsg(kMCNoSpace));
    session.Until("the question", [&] { return title() == "save_no_space"; });
    session.TakePicture("storage_full");
    EXPECT_EQ(press({kPadSouth}), "save_go_on_question") << "a hasty press doesn't end the game";
    session.TakePicture("storage_go_on");
    EXPECT_EQ(press({kPadSouth}), "save_no_space") << "nor does it give anything up";
    press({kPadSouth});
    EXPECT_EQ(press({kPadUp, kPadSouth}), "autosave_off");
    press({kPadSouth});
    session.UntilScreen("start_screen");
}

// Who doesn't want the old file replaced now has said nothing about the rest of the evening.
TEST(SavedGame, IsWrittenLaterByWhoeverDoesNotWantItNow) {
    Session session;
    const auto title = [] {
        return Script("{{{save_panel loaded_dir} find title.lbl} get text_token}").Sym();
    };
    const auto answer = [&](const char* mode, const char* question) {
        Script(std::string("{use_save_screen ") + mode + "}");
        session.Until(question, [&] { return title() == question; });
        session.Frames(15);
        session.Tap(0, kPadSouth);
        session.UntilScreen("start_screen");
    };
    const auto savesByItself = [&](int volume) {
        Script("{profile_mgr set_music_volume " + std::to_string(volume) + "}");
        Script("{autosave}");
        session.Frames(150);
        session.UntilScreen("start_screen");
        return !TheProfileMgr.AreGlobalOptionsDirty();
    };
    answer("2", "save_exists");
    EXPECT_TRUE(savesByItself(3));
    std::filesystem::remove(std::filesystem::path(std::getenv("FALWEN_STORAGE")) / "v6game.dat");
    answer("3", "load_no_file");
    EXPECT_TRUE(savesByItself(4));
}

// It concerns everybody at this console: they read who wants it, and the question goes with that player.
TEST(SavedGame, IsLoadedOverChangesByWhoeverStaysToConfirmIt) {
    MenuVisit visit;
    visit.UseKeyboard();
    visit.Keys({SDL_SCANCODE_F2});
    const auto isAsked = [](const char* question) {
        return Script("{{{save_panel loaded_dir} find title.lbl} get text_token}").Sym() == question;
    };
    visit.GotoScreen("data_screen");
    visit.UntilScreen("data_screen");
    Script("{profile_mgr set_music_volume 3}");
    visit.Keys({SDL_SCANCODE_M, SDL_SCANCODE_Z});
    visit.Until("the question", [&] { return isAsked("load_unsaved"); });
    EXPECT_TRUE(Shown("save_panel", {"note.lbl"}).starts_with("Player 2 wants to load. "));
    visit.Look("load_unsaved");
    visit.Keys({SDL_SCANCODE_F2});
    visit.UntilScreen("data_screen");
    visit.Frames(60);
    EXPECT_EQ(Shown("helpbar", {"confirm_key.pxy", "cap.lbl"}), "Enter") << "as whoever is left reads it";
    EXPECT_EQ(TheProfileMgr.GetOptions().mMusicVolume, 3);
}

// Also with nothing but a strum bar, which is what the first keyboard player holds as well.
TEST(SavedGame, EveryOptionCanBeReachedAndChanged) {
    Session session;
    PadsSetKind(0, PadKind::Guitar);
    const auto strum = [&](JoypadButton button, int times) {
        while (times-- > 0) session.Tap(0, button);
        return std::string(Script("{{settings_panel loaded_dir} focus_name}").Str());
    };
    for (const auto& [screen, last] :
         {std::pair("audio_screen", "setting5.sld"), std::pair("mic_screen", "setting2.sld"),
          std::pair("gameplay_screen", "setting3.sld")}) {
        session.GotoScreen(screen);
        session.UntilScreen(screen);
        EXPECT_EQ(strum(kPadDown, 9), last) << screen;
        EXPECT_STREQ(Script("{with settings_panel {{focus.hlt get trans_parent} name}}").Str(), last)
            << "is marked";
        EXPECT_EQ(strum(kPadUp, 9), "setting0.sld") << screen;
    }
    session.GotoScreen("cal_numbers_screen");
    session.UntilScreen("cal_numbers_screen");
    strum(kPadDown, 1);
    EXPECT_STREQ(Script("{{cal_numbers_panel loaded_dir} focus_name}").Str(), "audio.sld");

    session.GotoScreen("audio_screen");
    session.UntilScreen("audio_screen");
    session.Tap(0, kPadSouth);
    strum(kPadUp, 2);
    session.Tap(0, kPadSouth);
    EXPECT_EQ(TheProfileMgr.GetOptions().mMusicVolume, 9);
    EXPECT_EQ(strum(kPadDown, 3), "setting3.sld");
    session.Tap(0, kPadSouth);
    EXPECT_TRUE(TheProfileMgr.GetOptions().mBassBoost);
}

// From the menus, with a controller: two songs in a row, chosen from the list.
TEST(Setlist, LeadsFromSongToSong) {
    Session session;
    const auto choose = [&](const std::string& row) {
        Script(("{with song_select_panel {song.lst set_selected_simulate_scroll " + row + "}}").c_str());
        session.Tap(0, kPadSouth);
        session.Frames(30);
    };
    const auto song = [] { return Script("{meta_performer song}").Sym(); };
    PadsSetKind(0, PadKind::Guitar);
    session.UntilScreen("start_screen");
    session.Tap(0, kPadSouth);
    session.UntilScreen("matchmaking_screen");
    for (int step = 0; step < 2; ++step) { // into the band, and on
        session.Tap(0, kPadSouth);
        session.Frames(30);
    }
    session.UntilScreen("song_select_screen");
    for (const char* row : {"make_a_setlist", "lanterns", "gaslight", "play_setlist"}) choose(row);
    session.UntilScreen("part_screen");
    for (int choice = 0; choice < 4; ++choice) session.Tap(0, kPadSouth);
    for (const char* expected : {"lanterns", "gaslight"}) {
        session.UntilScreen("play_screen");
        EXPECT_EQ(song(), expected);
        TheRovuUserMgr->GetUserFromSlot(0)->SetAutoplay(true);
        session.UntilScreen("results_screen");
        session.Frames(120);
        session.Tap(0, kPadSouth); // the first row: on to the next song, or away after the last
    }
    session.UntilScreen("song_select_screen");
}

} // namespace

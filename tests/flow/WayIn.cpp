// The whole program from its disc, as people meet it: from the start screen through songs and back, with the
// keyboard, controllers and instruments.
#include "tests/flow/MenuVisit.h"

#include "char/OutfitLoader.h"
#include "core/Config.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/Dir.h"
#include "core/MakeString.h"
#include "core/MemTrack.h"
#include "core/MemTracker.h"
#include "core/Task.h"
#include "core/Timer.h"
#include "game/Game.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/SongMgr.h"
#include "meta/shell/ContextChecker.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/songselect/SongPreview.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "platform/Mic.h"
#include "render/Mat.h"
#include "synth/Mic.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"
#include "tests/Download.h"
#include "tests/Samples.h"
#include "track/TrackDir.h"
#include "track/TrackPanel.h"
#include "track/TrackWidget.h"

#include <unistd.h>

namespace {

void ChooseDuel(MenuVisit& visit, bool inTurns = false) {
    Script("{with start_panel {next.lst set_selected duel}}");
    visit.Tap(0, kConfirm);
    visit.Frames(15);
    if (inTurns) visit.Tap(0, kPadDown);
    visit.Frames(15);
    visit.Tap(0, kConfirm);
}

// ---- What the way promises

// The game remembers which tips it has shown, and the tunes of the menus differ in size.
void ForgoVariety() {
    SystemConfig("synth", "metamusic", "music")->Resize(2);
    SystemConfig("vo_retry_context")->Resize(2);
    SystemConfig("vo_loading_context")->Resize(1); // nothing but its name
    const DataArray* const tips = SystemConfig("tips");
    for (int i = 1; i < tips->Size(); ++i) HandleContextUsed(tips->Array(i)->ForceSym(0));
}

// Lists grow at their first use.
constexpr int kMostFirstUses = 10 << 10; // bytes

// What counts is the blocks in use: the heaps' free bytes also depend on where each block happens to lie.
TEST(WayIn, KeysAloneLeadThroughASongAndBackAndKeepNoMemory) {
    MenuVisit visit;
    visit.UseKeyboard();
    const auto press = [&](std::initializer_list<SDL_Scancode> keys, const char* screen) {
        visit.Keys(keys);
        visit.UntilScreen(screen);
        visit.DrawnFrames();
    };
    ForgoVariety();
    MemTrackInit();
    // The queue of presses moves on from its first block, which is older than the tracker.
    for (int i = 0; i < 40; ++i) visit.Keys({SDL_SCANCODE_LEFT});
    // A class's table of properties is made when somebody first asks; a press during a change of screens
    // does.
    ObjectDir::sMainDir->Find<Yrn::Object>("matchmaking_screen")->TryProperty("allowed_transition_actions");
    int used[3];
    for (int round = 0; round < 3; ++round) {
        press({kEnter}, "matchmaking_screen");
        press({kEnter}, "matchmaking_screen");
        visit.Frames(30);
        press({kEnter}, "song_select_screen");
        MenuVisit::Highlight("gaslight");
        press({kEnter}, "part_screen");
        visit.Keys({kEnter});
        for (int step = 0; step < 3; ++step) { // from easy to expert, each as the list comes to rest
            visit.Keys({kDown});
            visit.Frames(15);
        }
        EXPECT_EQ(ChosenOn(0), "expert");
        press({kEnter, kEnter, kEnter}, "loading_screen");
        press({}, "play_screen");
        press({kEscape}, "pause_screen");
        press({kEscape}, "play_screen");
        press({}, "results_screen"); // nobody plays, and on expert the crowd won't have that for long
        EXPECT_EQ(Shown("results_panel", {"result.lbl"}), "They threw you out");
        EXPECT_FALSE(Shown("results_panel", {"said.lbl"}).empty()); // what is heard is there to read
        visit.Frames(100);
        press({kUp, kEnter}, "song_select_screen");
        press({kEscape}, "matchmaking_screen");
        press({kEscape}, "matchmaking_screen");
        press({kEscape}, "start_screen");
        visit.Frames(180); // for sounds to die away
        used[round] = gMemTracker->RequestedBytes();
    }
    EXPECT_NEAR(used[0], used[1], kMostFirstUses);
    EXPECT_EQ(used[1], used[2]);
}

// It is there to read as well, and the song waits for it.
TEST(WayIn, WhatIsCalledOutWhileASongLoadsCanBeCutShort) {
    MenuVisit visit;
    visit.Tap(0, kPadLeft); // whose keys are shown
    float waited[2];
    for (const bool cut : {false, true}) {
        DataVariable("force_loading_audio") = Symbol("vo_load_ending");
        visit.StartBand({{"guitar"}});
        static_cast<QuickplayPerformer*>(MetaPerformer::Current())->SetSongs({"gaslight"});
        visit.GotoScreen("preload_screen");
        Timer timer;
        timer.Start();
        visit.Until("who waits", [] { return Script("{loading_panel is_up}").Int() != 0; });
        for (const char* const who : {"vocals", "guitar", "bass", "drum"}) {
            const std::string figure = MakeString("{{loading_panel loaded_dir} find %s}", who);
            auto* const outfits = Script("{" + figure + " find OutfitLoader.outfit}").GetObj();
            EXPECT_FALSE(dynamic_cast<OutfitLoader*>(outfits)->IsLoading()) << who << " is seen dressing";
        }
        visit.Until("a way to go on", [] {
            return Script("{&& {loading_panel loaded_dir} {with loading_panel {skip.pxy get showing}}}")
                       .Int() != 0;
        });
        EXPECT_EQ(Shown("loading_panel", {"tip.lbl"}),
                  "When the big ending comes, play anything. But hit the last notes together.");
        EXPECT_EQ(Shown("loading_panel", {"date.lbl"}).substr(0, 11), "Recorded on");
        visit.DrawnFrames(15);
        if (!cut) visit.TakePicture("loading_line");
        if (cut) visit.Tap(0, kConfirm);
        visit.UntilScreen("play_screen");
        waited[cut] = timer.SplitMs();
        visit.GotoScreen("start_screen");
        visit.UntilScreen("start_screen");
    }
    EXPECT_GT(waited[0], 4000);
    EXPECT_LT(waited[1], waited[0] - 1500);
}

// What is called out, it hears behind the stage.
TEST(WayIn, TheBandWaitsForItsSongWhereItWillPlay) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    Script("{profile_mgr unlock_all_songs}");
    const struct {
        const char *mSong, *mSaid, *mScene;
    } kCases[] = {
        {"gaslight", "", "street"}, {"lanterns", "", "harbour"},           {"barometer", "", "marsh"},
        {"teacup", "", "isles"},    {"lanterns", "vo_load_lamp", "wings"},
    };
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Tap(0, kConfirm);
    for (const auto& [song, said, scene] : kCases) {
        SCOPED_TRACE(scene);
        DataVariable("force_loading_tip") = Symbol(*said ? "" : "tip_energy");
        DataVariable("force_loading_audio") = Symbol(said);
        visit.UntilScreen("song_select_screen");
        MenuVisit::Highlight(song);
        visit.Tap(0, kConfirm);
        visit.UntilScreen("part_screen");
        while (visit.Screen() == "part_screen") visit.Tap(0, kConfirm);
        visit.UntilScreen("loading_screen");
        const auto* const place = dynamic_cast<ObjectDir*>(Script("{loading_panel loaded_dir}").GetObj());
        ASSERT_TRUE(place);
        EXPECT_EQ(std::filesystem::path(place->PathName()).stem(), scene);
        visit.Look(MakeString("loading_%s", scene));
        visit.Tap(0, kCancel); // a hand that warms up
        EXPECT_EQ(visit.Screen(), "loading_screen");
        visit.Tap(0, kPadStart);
        visit.UntilScreen("part_screen");
        while (visit.Screen() == "part_screen") visit.Tap(0, kCancel);
    }
}

TEST(WayIn, RoundsThatAreWonKeepNoMemoryEither) {
    MenuVisit visit;
    ForgoVariety();
    MemTrackInit();
    for (int i = 0; i < 40; ++i) visit.Tap(0, kPadLeft);
    int used[3];
    for (int& bytes : used) {
        visit.Play("gaslight", {{"guitar"}, {"drum"}, {"vocals"}});
        visit.UntilScreen("results_screen");
        EXPECT_EQ(Script("{game_panel get result}").Sym(), "game_won");
        visit.Frames(100);
        visit.DrawnFrames(2); // one for each frame buffer, which is noted when it is first used
        visit.Tap(0, kConfirm);
        visit.UntilScreen("song_select_screen");
        visit.Tap(0, kCancel);
        visit.Frames(180);
        bytes = gMemTracker->RequestedBytes();
    }
    EXPECT_NEAR(used[0], used[1], kMostFirstUses);
    EXPECT_EQ(used[1], used[2]);
}

int NumChangedDots(const VIPicture& a, const VIPicture& b) {
    constexpr int kPlainToSee = 80; // more than the street's own flicker
    int count = 0;
    for (size_t i = 0; i < a.mPixels.size(); i += 3) {
        const auto differs = [&](size_t at) { return std::abs(a.mPixels[at] - b.mPixels[at]) > kPlainToSee; };
        count += differs(i) || differs(i + 1) || differs(i + 2);
    }
    return count;
}

TEST(WayIn, EveryKeyIsAnsweredWithinThreeFramesAndItsScreenComesWithinHalfASecond) {
    const struct {
        SDL_Scancode mKey;
        const char* mScreen;
    } kWay[] = {{kDown, "start_screen"},         {kUp, "start_screen"},
                {kEnter, "matchmaking_screen"},  {kDown, "matchmaking_screen"},
                {kUp, "matchmaking_screen"},     {kEnter, "matchmaking_screen"},
                {kEnter, "song_select_screen"},  {kDown, "song_select_screen"},
                {kUp, "song_select_screen"},     {kEnter, "part_screen"},
                {kEscape, "song_select_screen"}, {kEnter, "part_screen"},
                {kDown, "part_screen"},          {kEnter, "part_screen"},
                {kEnter, "part_screen"},         {kEnter, "part_screen"},
                {kEnter, "loading_screen"},      {kEnter, "play_screen"},
                {kEscape, "pause_screen"},       {kUp, nullptr},
                {kDown, "pause_screen"},         {kDown, "pause_screen"},
                {kEnter, "song_select_screen"}};
    constexpr int kAnswer = 500; // dots
    MenuVisit visit;
    visit.UseKeyboard();
    SystemConfig("vo_loading_context")->Resize(1); // a line would hold the song up
    for (const auto& [key, screen] : kWay) {
        SCOPED_TRACE(&key - &kWay[0].mKey);
        visit.Frames(30);
        visit.DrawnFrames(2);
        const VIPicture before = VIReadPicture();
        SetKey(key, true);
        visit.DrawnFrames(3);
        // A key that does nothing shows that pictures don't differ by themselves.
        EXPECT_EQ(NumChangedDots(before, VIReadPicture()) > kAnswer, screen != nullptr);
        SetKey(key, false);
        if (!screen) continue;
        visit.Frames(26);
        ASSERT_EQ(visit.Screen(), screen);
    }
}

TEST(WayIn, StartTakesTheDuelThatIsSelected) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    Script("{with start_panel {next.lst set_selected duel}}");
    for (const JoypadButton button : {kConfirm, kPadDown, kPadStart}) {
        visit.Tap(0, button);
        visit.Frames(20);
    }
    visit.UntilScreen("matchmaking_screen");
    EXPECT_EQ(Script("{gamemode get mode}").Sym(), "h2h_turns_local");
}

// On the drums, red goes back and green chooses.
TEST(WayIn, NobodyLeavesTheGameByDrumming) {
    MenuVisit visit;
    visit.Plug(PadKind::Drums, PadSource::Instrument);
    const auto press = [&](JoypadButton button) {
        visit.Tap(0, button);
        visit.Frames(20);
    };
    for (int beat = 0; beat < 4; ++beat)
        for (const JoypadButton pad : {kPadEast, kPadSouth}) press(pad);
    EXPECT_EQ(visit.Screen(), "start_screen");
    EXPECT_FALSE(TheDebug.Exiting());
    press(kPadEast);
    press(kPadSouth);
    visit.Look("quit");
    EXPECT_EQ(Shown("event_dialog_panel", {"title.lbl"}), "Quit the game?");
}

// ---- Choosing a song

TEST(WayIn, MusicFollowsTheScreensAndIsSilentInASong) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    const auto heard = [&] {
        visit.Frames(180); // for a song to be heard, the highlight has to rest on it
        const std::string song = TheSongPreview.GetPlaying().Str();
        if (!song.empty()) return song;
        return Script("{meta is_playing}").Int() ? "menus"
                                                 : std::string(Script("{music_panel playing}").Str());
    };
    EXPECT_EQ(heard(), "menus");
    visit.Look("start");
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    EXPECT_EQ(heard(), "menus");
    visit.Taps(0, {kConfirm, kConfirm});
    visit.UntilScreen("song_select_screen");
    for (const char* song : {"gaslight", "lanterns"}) {
        MenuVisit::Highlight(song);
        EXPECT_EQ(heard(), song);
    }
    visit.Look("songs");
    visit.Play("lanterns", {{"guitar"}});
    EXPECT_EQ(heard(), "");
    visit.UntilScreen("results_screen");
    EXPECT_EQ(heard(), "sfx/streams/backstage");
}

TEST(WayIn, MusicIsAsLoudAsItsOptionSaysWhateverPlaysIt) {
    MenuVisit visit;
    const auto loudness = [&](int volume) {
        Script("{profile_mgr set_music_volume " + std::to_string(volume) + "}");
        return visit.Loudness();
    };
    for (const char* screen :
         {"start_screen", "credits_screen", "opening_screen"}) { // the last one is a film
        visit.GotoScreen(screen);
        visit.UntilScreen(screen);
        visit.Frames(120);
        const double loud = loudness(11);
        EXPECT_GT(loud, 0.02) << screen;
        EXPECT_LT(loudness(0), loud / 3) << screen;
    }
}

TEST(WayIn, EffectsTurnedDownLeaveTheDrumsToBeHeard) {
    MenuVisit visit;
    Script("{{meta meta_music} mute}");
    visit.Frames(60);
    const auto loudness = [&](const std::string& sound) {
        Script("{synth play " + sound + "}");
        return visit.Loudness();
    };
    EXPECT_GT(loudness("button_select"), 0.001);
    const double drums = loudness("snare.cue");
    visit.GotoScreen("audio_screen");
    visit.UntilScreen("audio_screen");
    visit.Plug(PadKind::Plain, PadSource::Controller);
    visit.Tap(0, kPadDown);
    for (int step = 0; step < 11; ++step) visit.Tap(0, kPadLeft);
    visit.Look("options_sound");
    visit.Frames(60);
    EXPECT_LT(loudness("button_select"), 0.0001);
    EXPECT_NEAR(loudness("snare.cue"), drums, drums / 10);
}

TEST(WayIn, TheCreditsWaitInSilenceBehindTheSystemsMenu) {
    MenuVisit visit;
    visit.GotoScreen("credits_screen");
    visit.UntilScreen("credits_screen");
    for (const bool paused : {false, true, false}) {
        if (paused != ThePlatformMgr.IsHomeMenuShown()) PadsPressHome();
        visit.DrawnFrames(2);
        visit.Frames(40); // the row that is on its way arrives
        const auto row = [] { return Script("{with credits_panel {credits.lst first_showing}}").Int(); };
        const int before = row();
        EXPECT_EQ(visit.Loudness() < 0.01, paused);
        visit.Frames(30);
        EXPECT_EQ(row() == before, paused);
        EXPECT_EQ(visit.Screen(), "credits_screen");
    }
}

// What the band can't play of a group is left out, and a notice over the list says so.
TEST(WayIn, NothingLiesBeneathTheScreenAfterANotice) {
    MenuVisit visit;
    AddSongWithWordsAlone();
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("song_select_screen");
    Script("{song_offer_provider set_sort by_song}");
    MenuVisit::Highlight("saltrope");
    for (int row = 0; row < 9 && !Script("{song_offer_provider selection_is header}").Int(); ++row) {
        visit.Tap(0, kPadUp);
        visit.Frames(15);
    }
    visit.Tap(0, kConfirm);
    visit.UntilScreen("incomplete_add_header_screen");
    visit.Tap(0, kConfirm);
    visit.UntilScreen("part_screen");
    EXPECT_EQ(Script("{ui pushed_screens}").Int(), 0);

    Script("{ui push_screen missing_parts_screen}"); // as a notice comes over a save that is under way
    visit.UntilScreen("missing_parts_screen");
    Script("{ui push_screen no_valid_songs_screen}");
    visit.UntilScreen("no_valid_songs_screen");
    visit.GotoScreen("options_screen");
    visit.UntilScreen("options_screen");
    EXPECT_EQ(Script("{ui pushed_screens}").Int(), 0);
}

TEST(WayIn, ASongThatCannotBeLoadedSaysSo) {
    MenuVisit visit;
    const DataArrayPtr catalogue(DataReadString(
        "(absent (name \"A song that is not there, with a name too long for its row\") (song_id 77) (rank "
        "(guitar 300))"
        " (song (name \"songs/absent\") (tracks ((guitar (0)))) (pans (0)) (vols (0)) (cores (-1))))",
        ScriptTrust::kDisc));
    TheSongMgr->AddSongs(catalogue, Symbol());
    visit.mExpectsNotices = true;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.GoToTheParts("absent");
    visit.Taps(0, {kConfirm, kConfirm, kConfirm});
    visit.UntilScreen("song_select_screen");
    EXPECT_EQ(Shown("song_select_panel", {"notice.lbl"}), "Sorry, that song could not be loaded");
    visit.Look("song_unplayable");

    MenuVisit::Highlight("gaslight");
    visit.Tap(0, kConfirm);
    visit.UntilScreen("part_screen");
    visit.Taps(0, {kConfirm, kConfirm, kConfirm, kConfirm});
    visit.UntilScreen("play_screen");
}

TEST(WayIn, ADownloadPlaysForAsLongAsItIsThere) {
    MenuVisit visit;
    const std::filesystem::path pack = DownloadMoonlight();
    const auto refresh = [&] {
        visit.Frames(5); // for the one before to end
        TheContentMgr->StartRefresh();
        visit.Until("the downloads", [] { return TheContentMgr->RefreshDone(); });
    };
    refresh();
    visit.Play("moonlight", {{"guitar"}});
    visit.UntilSongMs(500);
    visit.Tap(0, kPadStart);
    visit.UntilScreen("pause_screen");
    visit.Taps(0, {kPadDown, kPadDown, kConfirm});
    visit.UntilScreen("song_select_screen");

    refresh();
    std::filesystem::remove_all(pack);
    visit.mExpectsNotices = true;
    MenuVisit::Highlight("moonlight");
    visit.Tap(0, kConfirm);
    visit.UntilScreen("part_screen");
    visit.Taps(0, {kConfirm, kConfirm, kConfirm, kConfirm});
    visit.UntilScreen("song_select_screen");
    EXPECT_EQ(Shown("song_select_panel", {"notice.lbl"}), "Sorry, that song could not be loaded");
}

TEST(WayIn, ADownloadShowsItsCoverAndIsHeardOnceItIsSelected) {
    MenuVisit visit;
    const std::filesystem::path pack = DownloadMoonlight();
    visit.DrawnFrames(2);
    ASSERT_TRUE(VIWritePicture((pack / "songs/lanterns/lanterns_keep.png").c_str()));
    TheContentMgr->StartRefresh();
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Taps(0, {kConfirm, kConfirm}); // joins, and goes on
    visit.UntilScreen("song_select_screen");
    visit.Look("songs_with_download");
    MenuVisit::Highlight("moonlight");
    visit.Frames(240);
    visit.Look("songs_on_download");
    EXPECT_EQ(TheSongPreview.GetPlaying(), "moonlight");
    EXPECT_STREQ(Script("{with song_select_panel {cover.pic get tex_file}}").Str(),
                 "dlc/content/songs/lanterns/lanterns_keep.png");
}

// ---- The band

TEST(WayIn, FourAtOneKeyboardSeeTheirOwnKeysAndGetWhatTheyChose) {
    const TempFolder folder;
    MenuVisit visit({.mWidescreen = false, .mMicrophones = SilentMicrophone(folder)});
    visit.UseKeyboard();
    visit.Keys({kEnter});
    visit.UntilScreen("matchmaking_screen");
    visit.Look("lobby_alone");
    visit.Keys({kEnter});
    for (const SDL_Scancode key : {SDL_SCANCODE_F2, SDL_SCANCODE_F3, SDL_SCANCODE_F4}) {
        visit.Frames(10);
        visit.Keys({key}); // joins at once, with what the band lacks
    }
    visit.Frames(120);
    ASSERT_EQ(TheRovuUserMgr->GetNumParticipants(), 4);
    for (const char* place : {"slot0", "slot1", "slot2", "slot3"})
        EXPECT_EQ(Shown("matchmaking_panel", {place, "career.lbl"}), "New to this?\nTraining helps");
    visit.Look("lobby_full");
    const int fifth = visit.Plug(PadKind::Guitar, PadSource::Controller);
    PadsSetButton(fifth, kPadUp, true);
    PadsDisconnect(fifth); // within the same frame
    visit.Frames(2);
    visit.GoOnToTheParts();
    const auto slotOf = [](int pad) {
        return TheRovuUserMgr->GetLocalRovuUser(TheUserMgr->GetLocalUserFromPadNum(pad))->GetSlot();
    };
    ASSERT_EQ(slotOf(1), 3) << "the second guitar";
    ASSERT_EQ(slotOf(2), 1) << "the drums";

    EXPECT_EQ(Card(1, {"confirm.pxy", "cap.lbl"}), "R") << "the drummer's green pad";
    visit.Keys({kEnter, kEnter, kDown, kEnter, kUp, kEnter}); // guitar, left-handed
    EXPECT_EQ(Card(0, {"more2.pxy", "cap.lbl"}), "R Shift") << "the whammy bar";
    visit.Look("parts_choosing");
    visit.Keys({kEnter});
    visit.Frames(10);
    EXPECT_EQ(visit.Screen(), "part_screen") << "the others are still choosing";
    visit.Keys({SDL_SCANCODE_Z});
    EXPECT_EQ(UserAt(3).GetTrackType(), kTrackBass) << "the guitar is taken";

    // At different machines, two can take a part at the same moment. The first in line keeps it.
    UserAt(3).SetTrackType(kTrackGuitar);
    Script("{part_panel settle}");
    visit.Frames(10);
    EXPECT_EQ(UserAt(0).GetTrackType(), kTrackGuitar);
    EXPECT_EQ(UserAt(3).GetTrackType(), kTrackNone);
    visit.Look("parts_settled");
    visit.Keys({SDL_SCANCODE_Z});
    EXPECT_EQ(UserAt(3).GetTrackType(), kTrackBass) << "who chooses again";

    // The next time each may choose anew, and finds the last choice.
    visit.Keys({SDL_SCANCODE_X, SDL_SCANCODE_X});
    visit.Frames(30);
    visit.Keys({kUp, kEnter}); // the others are asked, too
    visit.UntilScreen("song_select_screen");
    visit.Frames(30);
    visit.Keys({kEnter});
    visit.UntilScreen("part_screen");
    EXPECT_EQ(ChosenOn(0), "guitar");
    visit.Look("parts_waiting");
    EXPECT_STREQ(ChosenOn(3).Str(), "bass");
}

TEST(WayIn, PlacesAreForWhoeverHoldsTheirInstrument) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    const int drums = visit.Plug(PadKind::Drums, PadSource::Instrument);
    const int moreDrums = visit.Plug(PadKind::Drums, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Tap(0, kPadUp); // from the guitar to singing
    visit.Frames(3);
    visit.Tap(0, kConfirm);
    EXPECT_EQ(Shown("matchmaking_panel", {"slot2", "remark.lbl"}), "Plug in a\nmicrophone");
    const TempFolder folder;
    setenv("FALWEN_MIC", SilentMicrophone(folder).c_str(), 1);
    MicInit();
    visit.Frames(3);
    EXPECT_TRUE(TheSynth->GetMic(0)->IsRunning()) << "its lamp moves";
    MicTerminate();
    visit.Frames(3);

    visit.Join(drums);
    visit.Tap(moreDrums, kConfirm);
    visit.Frames(5);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 1);
    visit.Look("lobby_refusing");
    PadsDisconnect(drums);
    visit.Frames(5);
    EXPECT_EQ(TheRovuUserMgr->GetUserFromSlot(1), nullptr);
    visit.Join(moreDrums);
    EXPECT_EQ(TheRovuUserMgr->GetUserFromSlot(1)->GetPad(), moreDrums) << "the drums are free again";
    visit.Tap(moreDrums, kCancel);
    visit.Frames(5);
    visit.Tap(moreDrums, kCancel);
    visit.UntilScreen("start_screen");
}

// The drum trainer has drums alone, and a gamepad or a keyboard can be any instrument.
TEST(WayIn, ALookAtTheDrumTrainerLeavesAGuitaristTheGuitar) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    const auto lookInto = [&](const char* mode) {
        Script("{gamemode set_mode " + std::string(mode) + "}");
        visit.GotoScreen("matchmaking_screen");
        visit.UntilScreen("matchmaking_screen");
        visit.Frames(3);
        const PadKind kind = PadsKind(0);
        visit.GotoScreen("start_screen");
        visit.UntilScreen("start_screen");
        return kind;
    };
    EXPECT_EQ(lookInto("drum_trainer"), PadKind::Drums);
    EXPECT_EQ(lookInto("qp_coop"), PadKind::Guitar);
}

TEST(WayIn, ABandThatGoesOnSearchesForNobodyAnyMore) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    Script("{matchmaker find_players FALSE FALSE}");
    visit.Frames(5);
    EXPECT_TRUE(Script("{matchmaker is_finding}").Int());
    visit.GoOnToTheParts();
    EXPECT_FALSE(Script("{matchmaker is_finding}").Int());
}

TEST(WayIn, AReadySingerWhoseMicrophoneGoesDoesNotBeginWithoutIt) {
    const TempFolder folder;
    MenuVisit visit({.mMicrophones = SilentMicrophone(folder)});
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    visit.Tap(0, kConfirm);
    visit.UntilScreen("matchmaking_screen");
    visit.Tap(0, kPadUp);
    visit.Frames(3);
    visit.Join(0);
    visit.GoOnToTheParts();
    visit.Taps(0, {kConfirm, kConfirm});
    ASSERT_TRUE(Script("{part_screen all_ready}").Int());
    MicTerminate();
    visit.Frames(3);
    visit.Tap(0, kConfirm);
    visit.Frames(30);
    ASSERT_EQ(visit.Screen(), "part_screen");
    EXPECT_EQ(Card(0 + 2, {"remark.lbl"}), "Plug in a\nmicrophone");
}

TEST(WayIn, ADuelIsForTwoOnOnePart) {
    MenuVisit visit;
    for (int pad = 0; pad < 3; ++pad) visit.Plug(PadKind::Guitar, PadSource::Instrument);
    ChooseDuel(visit);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Join(1);
    visit.Tap(2, kConfirm);
    visit.Frames(5);
    EXPECT_EQ(TheRovuUserMgr->GetNumParticipants(), 2);
    visit.Look("lobby_duel");
    visit.GoOnToTheParts();
    visit.Taps(0, {kPadDown, kConfirm, kConfirm, kConfirm}); // the bass, so the other has no choice
    UserAt(1).SetAutoplay(true);
    visit.Taps(1, {kConfirm, kConfirm, kConfirm});
    visit.Look("parts_duel");
    visit.Tap(0, kConfirm);
    visit.UntilScreen("play_screen");
    EXPECT_EQ(TheGame->NumBands(), 2);
    std::set<Symbol> tips;
    for (int i = 0; i < 200; ++i) tips.insert(RandomContextSensitiveItem(SystemConfig("tips")));
    EXPECT_TRUE(tips.contains("tip_duel"));
    EXPECT_FALSE(tips.contains("tip_save")) << "nobody saves an opponent";
    visit.UntilScreen("duel_results_screen");
    visit.Frames(100);
    EXPECT_EQ(Shown("duel_results_panel", {"result.lbl"}), std::string(UserAt(1).UserName()) + " wins!");
    EXPECT_EQ(Shown("duel_results_panel", {"player0.pxy", "hits.lbl"}), "0%");
    EXPECT_EQ(Script("{{{duel_results_panel loaded_dir} find lamp.trans} get (local_xfm x)}").Float(), 56)
        << "the lamp hangs at the winner's end of the rope";
    std::vector<UserStat> stats;
    TheNet.GetGameData()->GetEndGameStats(stats);
    EXPECT_TRUE(!stats[0].mWon && stats[1].mWon);
    visit.Look("results_duel");
}

// Each plays about half of the notes, and nobody misses those of the other.
TEST(WayIn, DuellistsCanTakeTurns) {
    MenuVisit visit;
    for (int pad = 0; pad < 2; ++pad) visit.Plug(PadKind::Guitar, PadSource::Instrument);
    ChooseDuel(visit, true);
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Join(1);
    visit.GoOnToTheParts();
    for (const int pad : {0, 1}) {
        UserAt(pad).SetAutoplay(true);
        visit.Taps(pad, {kConfirm, kConfirm, kConfirm});
    }
    visit.Tap(0, kConfirm);
    visit.UntilScreen("play_screen");
    const auto hits = [](int slot) { return UserAt(slot).GetPlayer()->GetTotalHits(); };
    for (const int second : {6, 10, 14, 18, 22, 26}) {
        visit.UntilSongMs(1000.0f * second);
        visit.TakePicture("duel_turns_" + std::to_string(second));
    }
    visit.UntilScreen("duel_results_screen");
    const int notes = TheSongDB->GetTotalGems(UserAt(0).GetPlayer()->GetTrackNum());
    EXPECT_LE(hits(0) + hits(1), notes);
    EXPECT_GT(hits(0), notes / 3);
    EXPECT_GT(hits(1), notes / 3);
    for (const int slot : {0, 1}) EXPECT_GT(UserAt(slot).GetPlayer()->GetNotesHitFraction(), 0.99f);
    visit.Frames(100);
    visit.TakePicture("duel_turns_results");
}

// ---- During the song

// Each look that the configuration has for a gem is something to see on the highway.
void CheckGemLooks() {
    auto& highway = *GetTrackPanel()->LoadedDir()->Find<ObjectDir>("guitar");
    const DataArray& tracks = *SystemConfig("track_graphics", "gem", "gems");
    for (int track = 1; track < tracks.Size(); ++track) {
        for (int lane = 1; lane < tracks.Array(track)->Size(); ++lane) {
            const DataArray& looks = *tracks.Array(track)->Array(lane);
            for (int look = 1; look < looks.Size(); ++look) {
                const Symbol name = looks.Array(look)->Sym(1);
                auto* const widget = highway.TryFind<TrackWidget>(name.Str());
                std::list<RndMat*> mats;
                if (widget) widget->Mats(mats, false);
                EXPECT_FALSE(mats.empty()) << name.Str();
            }
        }
    }
}

TEST(WayIn, APauseHoldsTheSongAtAnyMoment) {
    MenuVisit visit;
    visit.Play("gaslight", {{"guitar"}});
    CheckGemLooks();
    const auto expectHeld = [&](const char* when) {
        visit.UntilScreen("pause_screen");
        const float ms = TheGame->GetSongMs();
        visit.Frames(150); // longer than a count-in
        EXPECT_EQ(TheGame->GetSongMs(), ms) << when;
        EXPECT_EQ(TheTaskMgr.DeltaBeat(), 0) << when << ": nobody dances on";
    };
    visit.Tap(0, kPadStart);
    expectHeld("in the intro");
    visit.Tap(0, kPadStart);
    visit.Frames(60);
    visit.Tap(0, kPadStart);
    expectHeld("in the count-in");
    visit.Tap(0, kCancel);
    visit.UntilSongMs(1000);
    ThePlatformMgr.Export(FocusLostMsg(), false);
    visit.Frames(2);
    visit.Taps(0, {kPadDown, kConfirm}); // still playing
    visit.Frames(20);
    EXPECT_EQ(visit.Screen(), "pause_screen");
    expectHeld("behind another window");

    visit.Taps(0, {kPadDown, kConfirm}); // start over
    visit.UntilScreen("play_screen");
    visit.Until("the song's start", [] { return TheGame->GetSongMs() < 0; });
    visit.UntilSongMs(1000);
}

TEST(WayIn, ASongWaitsForAPlayerWhoLeftWhileItLoaded) {
    MenuVisit visit;
    visit.StartLoading("gaslight", {{"guitar"}});
    ThePlatformMgr.Export(FocusLostMsg(), false);
    visit.UntilScreen("pause_screen");
    EXPECT_LT(TheGame->GetSongMs(), 0);

    ThePlatformMgr.Export(FocusLostMsg(), false); // leaving once more asks for no second pause
    visit.Frames(90);
    visit.Tap(0, kConfirm);
    visit.UntilSongMs(1000);
}

TEST(WayIn, ALostControllerPausesUntilItIsBackOrAnotherStandsIn) {
    MenuVisit visit;
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    visit.Plug(PadKind::Guitar, PadSource::Controller);
    visit.Play("gaslight", {{"guitar"}, {"drum", kDifficultyEasy, false}});
    visit.UntilSongMs(500);
    PadsDisconnect(1);
    visit.UntilScreen("pause_screen");
    EXPECT_EQ(Shown("pause_panel", {"note.lbl"}),
              "Drums: plug it in again, or press a button on a spare one");
    visit.Frames(90);
    visit.Taps(0, {kPadStart, kConfirm});
    visit.Look("controller_lost");
    EXPECT_EQ(visit.Screen(), "pause_screen");

    visit.Plug(PadKind::Guitar, PadSource::Controller);
    visit.Frames(2);
    EXPECT_EQ(PadsKind(1), PadKind::Drums);
    visit.Tap(1, kConfirm);
    visit.UntilSongMs(1000);

    const int spare = visit.Plug(PadKind::Guitar, PadSource::Controller);
    PadsDisconnect(1);
    visit.UntilScreen("pause_screen");
    visit.Frames(90);
    visit.Taps(spare, {kConfirm, kPadStart});
    visit.UntilSongMs(2000);
    EXPECT_EQ(UserAt(1).GetPad(), spare);
    while (UserAt(1).GetPlayer()->GetScore() == 0 && TheGame->GetSongMs() < 12000)
        visit.Taps(spare, {kPadL2, kPadL1, kPadSouth});
    EXPECT_GT(UserAt(1).GetPlayer()->GetScore(), 0) << "the spare one plays the drums";
}

// On a gamepad the frets need no strum, on a guitar they do.
void PlayUntilItCounts(MenuVisit& visit, bool strums) {
    const RovuUser& user = UserAt(0);
    const int before = user.GetPlayer()->GetTotalHits();
    const JoypadButton frets[] = {strums ? kPadSouth : kPadL2, strums ? kPadEast : kPadL1};
    for (int i = 0; i < 600 && user.GetPlayer()->GetTotalHits() == before; ++i) {
        const int pad = TheRovuUserMgr->GetRovuUser(&user)->GetPad();
        const JoypadButton fret = frets[i / 4 % 2];
        if (!strums) {
            visit.Tap(pad, fret);
            continue;
        }
        PadsSetButton(pad, fret, true);
        visit.Tap(pad, i % 2 ? kPadDown : kPadUp);
        PadsSetButton(pad, fret, false);
    }
    EXPECT_GT(user.GetPlayer()->GetTotalHits(), before);
}

TEST(WayIn, ALostGuitarIsReplacedByAGamepadAndTheKeyboardAndComesBack) {
    MenuVisit visit;
    ASSERT_EQ(visit.Plug(PadKind::Guitar, PadSource::Instrument), 0);
    visit.Play("gaslight", {{"guitar", kDifficultyEasy, false}});
    visit.UntilSongMs(3000);
    const auto lose = [&](int pad) {
        PadsDisconnect(pad);
        visit.UntilScreen("pause_screen");
        visit.Frames(90);
    };
    const auto goOn = [&] {
        visit.Tap(UserAt(0).GetPad(), kPadStart);
        visit.UntilScreen("play_screen");
        visit.Frames(130);
    };
    lose(0);
    ASSERT_EQ(visit.Plug(PadKind::Guitar, PadSource::Controller), 0);
    goOn();
    PlayUntilItCounts(visit, false);

    lose(0);
    visit.UseKeyboard();
    visit.Keys({kUp});
    ASSERT_EQ(PadsSource(UserAt(0).GetPad()), PadSource::Keyboard);
    const int guitar = visit.Plug(PadKind::Guitar, PadSource::Instrument);
    visit.Frames(3);
    EXPECT_EQ(UserAt(0).GetPad(), guitar);
    goOn();
    PlayUntilItCounts(visit, true);
}

TEST(WayIn, HandsThatStillPlayChooseNothingInTheResults) {
    MenuVisit visit;
    visit.Play("lanterns", {{"guitar"}, {"bass", kDifficultyEasy}, {"drum", kDifficultyMedium}, {"vocals"}});
    visit.Until("the end", [] { return ThePlayScreen->IsGameOver(); });
    while (visit.Screen() != "results_screen") visit.Taps(0, {kPadStart, kConfirm});
    for (int i = 0; i < 9; ++i) visit.Taps(0, {kPadDown, kConfirm});
    visit.Frames(40);
    ASSERT_EQ(visit.Screen(), "results_screen");
    EXPECT_EQ(Shown("results_panel", {"score.lbl"}),
              Script("{localize_separated_int {{current_game main_performer} score}}").Str());
    visit.Look("results");

    visit.Taps(0, {kPadDown, kConfirm}); // again
    visit.UntilScreen("play_screen");
    visit.Until("the song's start", [] { return !ThePlayScreen->IsGameOver(); });
    visit.UntilSongMs(1000);
}

TEST(WayIn, TheSystemMenuHoldsTheSongWheneverItOpens) {
    MenuVisit visit;
    visit.Play("gaslight", {{"guitar"}});
    visit.UntilSongMs(500);
    for (int frames = 0; frames < 4; ++frames) { // since going on was chosen in the pause before
        SCOPED_TRACE(frames);
        PadsPressHome();
        visit.DrawnFrames(2);
        const float ms = TheGame->GetSongMs();
        visit.Frames(150); // longer than a count-in
        EXPECT_EQ(TheGame->GetSongMs(), ms);
        PadsPressHome();
        visit.DrawnFrames();
        visit.Frames(90);
        ASSERT_EQ(visit.Screen(), "pause_screen");
        EXPECT_EQ(TheGame->GetSongMs(), ms);
        for (const bool down : {true, false}) PadsSetButton(0, kCancel, down);
        visit.Frames(frames + 1);
    }
    visit.UntilSongMs(1000);
}

TEST(WayIn, TwoSingersTakeTurnsAndWaitForTheirMicrophones) {
    const TempFolder folder;
    MenuVisit visit({.mMicrophones = SilentMicrophone(folder) + "," + SilentMicrophone(folder)});
    for (int pad = 0; pad < 2; ++pad) visit.Plug(PadKind::Guitar, PadSource::Controller);
    ChooseDuel(visit, true);
    visit.UntilScreen("matchmaking_screen");
    for (int pad : {0, 1}) {
        visit.Tap(pad, kPadUp);
        visit.Frames(3);
        visit.Join(pad);
    }
    visit.Look("lobby_singers");
    for (const char* slot : {"slot0", "slot1"}) {
        const std::string place = std::string("{{matchmaking_panel loaded_dir} find ") + slot + "}";
        EXPECT_TRUE(Script("{{" + place + " find mics.grp} get showing}").Int()) << slot;
        for (const char* owner : {"1", "2"}) { // of the first microphone, and of the second
            const std::string label = "pad" + std::to_string(*owner - '1') + ".lbl";
            EXPECT_TRUE(Script("{{" + place + " find " + label + "} get showing}").Int()) << slot << label;
            EXPECT_EQ(Shown("matchmaking_panel", {slot, label}), owner);
        }
    }
    visit.GoOnToTheParts();
    EXPECT_FALSE(Script("{find_elem {part_choices styles {game_panel user_from_slot 1}} one_voice}").Int())
        << "each has one microphone";
    UserAt(1).SetAutoplay(true);
    visit.Taps(1, {kConfirm, kConfirm});
    visit.Taps(0, {kConfirm, kConfirm, kConfirm});
    visit.UntilScreen("play_screen");
    ASSERT_EQ(TheGame->NumBands(), 2);
    visit.UntilSongMs(15000);
    visit.Look("vocal_duel");

    MicTerminate();
    visit.UntilScreen("pause_screen");
    EXPECT_EQ(Shown("pause_panel", {"title.lbl"}), Script("{localize microphone_lost}").Str());
    visit.Frames(90);
    visit.Tap(0, kPadStart);
    visit.Look("microphone_lost");
    EXPECT_EQ(visit.Screen(), "pause_screen");
    MicInit();
    visit.Frames(2);
    visit.Tap(0, kPadStart);
    visit.UntilScreen("duel_results_screen");
    EXPECT_EQ(Shown("duel_results_panel", {"result.lbl"}), std::string(UserAt(1).UserName()) + " wins!");
    const auto& phrases = TheSongDB->GetVocalNoteList(0)->Phrases();
    const auto sung = std::ranges::count_if(phrases, &VocalPhrase::mSinging);
    EXPECT_NEAR(UserAt(1).GetPlayer()->GetTotalHits(), float(sung) / 2, float(sung) / 4);
}

// ---- From the command line

// The drummer's controller comes late, and the singer needs none. Nobody plays.
void LoseASongFromTheCommandLine() {
    dup2(STDERR_FILENO, STDOUT_FILENO);
    Session session({.mSongOptions = {"-song", "gaslight", "-part", "drum,vocals", "-difficulty", "expert"}});
    session.UntilScreen("pause_screen");
    PadsConnect(PadKind::Guitar, PadSource::Controller);
    session.Frames(90);
    session.Tap(0, kPadStart);
    session.UntilScreen("results_screen");
}

TEST(WayIn, ASongFromTheCommandLineWaitsForItsInstrumentsAndPrintsItsResults) {
    const TempFolder folder; // for the storage, which a program that ends leaves behind
    setenv("TMPDIR", folder.Path().c_str(), 1);
    EXPECT_EXIT(LoseASongFromTheCommandLine(), testing::ExitedWithCode(EXIT_SUCCESS),
                "Gaslight Runaway\nLost after .* drum +expert +0 points.* vocals +expert");
}

} // namespace

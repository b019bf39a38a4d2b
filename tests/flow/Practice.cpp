// Practice through its screens: any part of a song, at any speed, for every instrument.
#include "game/ContentMgr.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "render/Mesh.h"
#include "stage/V6Character.h"
#include "stage/V6CrowdAudio.h"
#include "stage/V6Director.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "tests/Download.h"
#include "tests/beatmatch/MidiWriter.h"
#include "tests/flow/Hud.h"
#include "tests/flow/MenuVisit.h"
#include "track/TrackDir.h"
#include "track/TrackWidget.h"

#include <cmath>
#include <cstdlib>
#include <fstream>

namespace {

class Student : public MenuVisit {
public:
    using MenuVisit::MenuVisit;

    // From the training menu to the choice of sections.
    void GoToTheSections(
        PadKind kind, const char* song = "gaslight", void (*choose)(RovuUser&) = [](RovuUser&) {}) {
        PadsSetKind(0, kind);
        Frames(2);
        Script("{ui goto_screen training_screen}");
        UntilScreen("training_screen");
        Script("{with training_panel {next.lst set_selected practice}}");
        Tap(0, kConfirm);
        UntilScreen("matchmaking_screen");
        Look("practice_lobby");
        Join(0);
        if (kind == PadKind::Plain) {
            Frames(15);
            const VIPicture picture = TakePicture("practice_joined");
            const uint8_t* const lamp = picture.At(370, 382);
            EXPECT_GT(lamp[1], 180) << "the singer's microphone is there";
        }
        Tap(0, kConfirm);
        UntilScreen("song_select_screen");
        MenuVisit::Highlight(song);
        Tap(0, kConfirm);
        UntilScreen("part_screen");
        while (Screen() == "part_screen") {
            Tap(0, kConfirm);
            Frames(15);
            choose(UserAt(0));
        }
        UntilScreen("section_screen");
        Frames(15);
    }
    void Choose(const char* list, int row) {
        Script("{with section_panel {" + std::string(list) + " set_selected " + std::to_string(row) + "}}");
        Frames(15);
        Tap(0, kConfirm);
        Frames(20);
    }
    // Once the song is there, in which nobody need play; answers the bounds of what was chosen.
    ExtentMs WatchPractice() {
        UntilScreen("practice_screen");
        UserAt(0).GetPlayer()->SetAutoplay(true);
        return TheGameConfig->GetPracticeBounds();
    }
    // How far the song comes meanwhile
    float SongMsIn(int frames) {
        const float before = TheGame->GetSongMs();
        Frames(frames);
        return TheGame->GetSongMs() - before;
    }
    int NotesInView() const {
        int notes = 0;
        for (ObjDirItr<TrackWidget> widget(&OnHud<ObjectDir>({UserAt(0).GetTrackSym().Str()}), true); widget;
             ++widget)
            if (std::string(widget->Name()).starts_with("gem_"))
                notes += static_cast<int>(widget->Instances().size());
        return notes;
    }
    // Answers what is shown to have been hit.
    std::string FinishRound() {
        Until("the end of the round", [] { return Script("{practice_panel get again_at}").Float() > 0; });
        return Shown("practice_panel", {"percent.lbl"});
    }
};

// What the song had the band do before that section holds in it.
TEST(Practice, TheBandPlaysAlongFromTheMiddleOfAPacksSong) {
    Student student;
    student.mExpectsNotices = true; // it has no cover
    DownloadMoonlight();
    TheContentMgr->StartRefresh();
    student.Until("the download", [] { return TheContentMgr->RefreshDone(); });
    student.GoToTheSections(PadKind::Guitar, "moonlight");
    for (int i = 0; i < 2; ++i) student.Choose("sel_section.lst", 4);
    student.Choose("how.lst", 0);
    student.UntilSongMs(student.WatchPractice().start + 500);
    for (int member = 0; member < 3; ++member)
        EXPECT_TRUE(std::string(TheV6Director->GetCharacter(member)->GroupName().c_str()).starts_with("song_"))
            << member;
    EXPECT_EQ(TheV6CrowdAudio->GetState(), V6CrowdAudio::kMusic) << "they are heard to like it";
    student.TakePicture("practice_pack");
}

TEST(Practice, RepeatsTheChosenSectionsAtTheChosenSpeed) {
    Student student;
    student.GoToTheSections(PadKind::Guitar);
    student.Look("practice_sections");
    // The frame around what is chosen: its first row on the screen, and how many it holds
    const auto framed = [](int row, int rows) {
        const auto& frame = dynamic_cast<const RndMesh&>(
            *Script("{{section_panel loaded_dir} find full_selection.mesh}").GetObj());
        constexpr float kFirst = 132, kSpacing = 34;
        return frame.Showing() && frame.LocalXfm().v.z == kFirst - kSpacing * row &&
               frame.Verts(0).pos.z - frame.Verts(1).pos.z == kSpacing * rows;
    };
    const auto scroll = [&](JoypadButton button, int rows) {
        while (rows-- > 0) {
            student.Tap(0, button);
            student.Frames(20);
        }
    };
    scroll(kPadDown, 3);
    student.Tap(0, kConfirm);
    student.Frames(20);
    EXPECT_TRUE(framed(3, 1));
    scroll(kPadDown, 3);
    student.Look("practice_framed");
    EXPECT_TRUE(framed(3, 4));
    scroll(kPadDown, 4);
    EXPECT_TRUE(framed(1, 8)) << "the list has moved";
    scroll(kPadUp, 8);
    EXPECT_EQ(Shown("section_panel", {"note.lbl"}), "Choose where to begin.")
        << "above it, nothing is chosen";
    student.Choose("sel_section.lst", 3);
    student.Choose("sel_section.lst", 4);
    student.Look("practice_how");
    student.Choose("how.lst", 4); // on one's own, with a metronome
    student.Choose("how.lst", 3); // 70 %
    const auto [startMs, endMs] = student.WatchPractice();
    const Extent practised = TheGameConfig->GetPracticeBoundsTick();
    EXPECT_EQ(practised.start, TheGameConfig->GetSectionBoundsTick(2).start);
    EXPECT_EQ(practised.end, TheGameConfig->GetSectionBoundsTick(3).end);

    for (const char* const click : {"click_kick.cue", "click_hat.cue"})
        student.Until(click, [=] { return TheSynth->Find<Sequence>(click)->IsPlaying(); });
    student.UntilSongMs(startMs);
    EXPECT_NEAR(student.SongMsIn(600), 7007, 20);
    student.Look("practice_slow");
    EXPECT_FALSE(Script("{$v6crowdaudio get crowd_reacts}").Int()) << "nobody claps to an exercise";
    student.FinishRound();
    EXPECT_NEAR(TheGame->GetSongMs(), endMs + 300, 60);
    student.Look("practice_round");
    EXPECT_EQ(Shown("practice_panel", {"percent.lbl"}), "100%");
    student.Until("the next round", [=] { return TheGame->GetSongMs() < startMs; });
    student.UntilSongMs(startMs);

    student.Tap(0, kPadStart);
    student.UntilScreen("pause_screen");
    student.Look("practice_pause");
    Script("{with pause_panel {next.lst set_selected choose_sections}}");
    student.Tap(0, kConfirm);
    student.UntilScreen("section_screen");
    student.Frames(10);
    EXPECT_EQ(Script("{with section_panel {sel_section.lst selected_pos}}").Int(), 3) << "as before";
    student.Tap(0, kCancel);
    student.UntilScreen("practice_screen");
    student.Frames(200);
    const float on = TheGame->GetSongMs();
    student.Frames(60);
    EXPECT_GT(TheGame->GetSongMs(), on);
    student.Tap(0, kPadStart);
    student.UntilScreen("pause_screen");
    Script("{with pause_panel {next.lst set_selected leave_song}}");
    student.Tap(0, kConfirm);
    student.UntilScreen("song_select_screen");
}

TEST(Practice, IsForDrummersAndForWholeSongs) {
    Student student;
    student.GoToTheSections(PadKind::Drums, "oddsocks");
    student.Choose("sel_section.lst", 0);
    student.Choose("how.lst", 1); // 90 %
    const auto [startMs, endMs] = student.WatchPractice();
    EXPECT_EQ(startMs, 0);
    EXPECT_NEAR(endMs, TheSongDB->GetSongDurationMs(), 1);
    student.UntilSongMs(5000);
    EXPECT_GT(student.NotesInView(), 0);
    EXPECT_NEAR(student.SongMsIn(600), 9009, 25);
    EXPECT_EQ(student.FinishRound(), "100%");
    student.Until("the next round", [] { return TheGame->GetSongMs() < 1000; });
    student.UntilSongMs(5000);
    EXPECT_GT(student.NotesInView(), 0);
}

// Whoever hits nothing has every note to try again.
TEST(Practice, SendsNobodyOff) {
    Student student;
    student.GoToTheSections(PadKind::Drums, "gaslight",
                            [](RovuUser& user) { user.SetDifficulty(kDifficultyExpert); });
    student.Choose("sel_section.lst", 0);
    student.Choose("how.lst", 0);
    student.UntilScreen("practice_screen");
    student.UntilSongMs(60000);
    EXPECT_EQ(UserAt(0).GetPlayer()->GetEnabledState(), kPlayerEnabled);
}

// The first section alone, at full speed, and with nobody but a metronome.
TEST(Practice, IsForBassists) {
    Student student;
    student.GoToTheSections(PadKind::Guitar, "gaslight",
                            [](RovuUser& user) { user.SetTrackType(kTrackBass); });
    student.Choose("sel_section.lst", 1);
    student.Choose("sel_section.lst", 1);
    student.Choose("how.lst", 4); // on one's own
    student.Choose("how.lst", 0);
    student.WatchPractice();
    EXPECT_EQ(TheGameConfig->GetPracticeBoundsTick().end, TheGameConfig->GetSectionBoundsTick(0).end);
    EXPECT_EQ(TheGame->GetActivePlayer(0)->GetTrackType(), kTrackBass);
    student.Until("the metronome", [] { return TheSynth->Find<Sequence>("click_kick.cue")->IsPlaying(); });
    student.Look("practice_bass");
    EXPECT_EQ(student.FinishRound(), "") << "nobody has missed what isn't there";
    EXPECT_NEAR(TheGame->GetSongMs(), TheGameConfig->GetSectionBounds(0).end + 300, 60);
}

// Between two rounds there is time for a menu, and nothing goes on beneath it.
TEST(Practice, RestsWhileThePlayerDoes) {
    Student student;
    student.GoToTheSections(PadKind::Guitar);
    student.Choose("sel_section.lst", 3);
    student.Choose("sel_section.lst", 3);
    student.Choose("how.lst", 0);
    const float startMs = student.WatchPractice().start;
    const auto pause = [&](const char* row) {
        Script("{game_panel focus_lost}"); // whoever turns to another window rests, too
        student.UntilScreen("pause_screen");
        student.Frames(10);
        EXPECT_EQ(student.SongMsIn(240), 0);
        Script("{game_panel focus_lost}"); // and has paused already, looking there once more
        Script(std::string("{with pause_panel {next.lst set_selected ") + row + "}}");
        student.Tap(0, kConfirm);
    };
    const auto isBetweenRounds = [] { return Script("{practice_panel get again_at}").Float() > 0; };

    // Whoever can't wait for the first note loses nothing.
    UserAt(0).GetPlayer()->SetAutoplay(false);
    while (TheGame->GetSongMs() < startMs - 100) student.Tap(0, kPadUp);
    UserAt(0).GetPlayer()->SetAutoplay(true);
    EXPECT_EQ(student.FinishRound(), "100%");

    pause("restart_song");
    student.UntilScreen("practice_screen");
    student.Frames(3);
    EXPECT_FALSE(isBetweenRounds());
    EXPECT_GT(student.SongMsIn(300), 4900) << "and this is the round";
    student.FinishRound();
    pause("continue_song");
    student.UntilScreen("practice_screen");
    student.Frames(3);
    EXPECT_FALSE(isBetweenRounds()) << "nobody has to wait for it twice";
    EXPECT_GT(student.SongMsIn(300), 4900);

    // A switch that was thrown stays so, for the metronome and the band alike.
    double loudness[2];
    for (const bool alone : {true, false}) {
        pause("choose_sections");
        student.UntilScreen("section_screen");
        student.Choose("sel_section.lst", 4);
        student.Choose("sel_section.lst", 4);
        student.Choose("how.lst", 4);
        student.Taps(0, {kCancel, kCancel});
        student.UntilScreen("practice_screen");
        EXPECT_NE(Script("{practice_panel get_play_all_tracks}").Int(), alone);
        student.Frames(180);
        student.UntilSongMs(startMs + 8000);
        loudness[alone] = student.Loudness();
    }
    EXPECT_LT(loudness[true], 0.7 * loudness[false]);
}

// A pack's song of which nobody has said where its parts begin: ten seconds with a note on every beat.
void DownloadPlainSong() {
    const std::filesystem::path pack = std::filesystem::path(std::getenv("FALWEN_STORAGE")) / "content/plain";
    std::filesystem::create_directories(pack / "songs/plain");
    std::ofstream(pack / "songs.dta")
        << R"((plain (name "Plain") (artist "Nobody") (song_id 5001) (rank (guitar 100))
        (song (name "songs/plain/plain") (tracks ((guitar (0)))) (pans (0)) (vols (0)) (cores (1)))))";
    SoundFileWriter(pack / "songs/plain/plain.wav", 1, 44100).Write(std::vector<float>(10 * 44100));
    MidiWriter chart;
    chart.Track(nullptr).Tempo(0, 500000).TimeSig(0, 4, 2).Track("PART GUITAR");
    for (int beat = 2; beat < 18; ++beat)
        for (const int lane : {60, 72, 84, 96}) chart.Note(480 * beat, 480 * beat + 120, lane);
    std::ofstream(pack / "songs/plain/plain.mid", std::ios::binary) << chart.File();
}

TEST(Practice, TakesASongWithoutSectionsAsAWhole) {
    Student student;
    DownloadPlainSong();
    student.mExpectsNotices = true; // it has no cover
    TheContentMgr->StartRefresh();
    student.Until("the download", [] { return TheContentMgr->RefreshDone(); });
    testing::internal::CaptureStderr();
    student.GoToTheSections(PadKind::Guitar, "plain");
    const std::string terminal = testing::internal::GetCapturedStderr();
    for (const char* missing : {"plain.mid: no text [end]", "plain.mid: no notes in the track BEAT"})
        EXPECT_NE(terminal.find(missing), std::string::npos) << terminal;
    student.Look("practice_without_sections");
    student.Choose("sel_section.lst", 0);
    student.Choose("how.lst", 2); // 80 %
    const auto [startMs, endMs] = student.WatchPractice();
    EXPECT_EQ(startMs, 0);
    EXPECT_NEAR(endMs, TheSongDB->GetSongDurationMs(), 1);
    student.UntilSongMs(1000);
    EXPECT_NEAR(student.SongMsIn(300), 4004, 20);
    EXPECT_EQ(student.FinishRound(), "100%");
    student.Until("the next round", [] { return TheGame->GetSongMs() < 1000; });
}

// Each voice can be practised alone, and its guide follows.
TEST(Practice, IsForHarmonies) {
    const TempFolder folder;
    Student student({.mMicrophones = SilentMicrophone(folder)});
    student.GoToTheSections(PadKind::Plain, "lanterns",
                            [](RovuUser& user) { user.SetPreferredScoreType(kScoreHarmony); });
    student.Choose("sel_section.lst", 4);
    student.Choose("sel_section.lst", 4);
    student.Choose("how.lst", 1);
    student.Choose("how.lst", 2);
    student.Choose("how.lst", 2);
    student.Look("practice_harmony_how");
    EXPECT_EQ(Script("{practice_panel get_score_part}").Int(), 1);
    EXPECT_EQ(Script("{practice_panel get_guide_part}").Int(), 1);
    student.Choose("how.lst", 0);
    student.UntilScreen("practice_screen");
    student.UntilSongMs(TheGameConfig->GetPracticeBounds().start + 4000);
    student.Look("practice_harmony");
    EXPECT_EQ(student.FinishRound(), "0%") << "nobody sang";
}

TEST(Practice, IsForSingersToo) {
    const TempFolder folder;
    Student student({.mMicrophones = SilentMicrophone(folder)});
    student.GoToTheSections(PadKind::Plain);
    const auto row = [](const char* list) {
        return Script(std::string("{with section_panel {") + list + " selected_sym}}").Sym();
    };
    student.Choose("sel_section.lst", 3);
    student.Choose("sel_section.lst", 3);
    EXPECT_EQ(row("how.lst"), "practice_sing");
    student.Choose("how.lst", 1);
    EXPECT_EQ(row("how.lst"), "guide_on");
    student.Look("practice_singer_how");
    student.Choose("how.lst", 0);
    student.UntilScreen("practice_screen");
    EXPECT_EQ(Script("{practice_panel get_guide_part}").Int(), 0);
    EXPECT_TRUE(Script("{practice_panel in_vocal_mode}").Int());
    student.UntilSongMs(TheGameConfig->GetPracticeBounds().start + 1000);
    student.Look("practice_singer");
    for (const auto& [message, part] : {std::pair("track_out", -1), {"track_in", 0}}) {
        Script(std::string("{practice_panel ") + message + "}");
        EXPECT_EQ(Script("{practice_panel get_guide_part}").Int(), part) << "the guide goes with the road";
    }
    EXPECT_EQ(student.FinishRound(), "0%") << "nobody sang";
    student.Until("the next round", [] { return !Script("{practice_panel get again_at}").Float(); });
    UserAt(0).GetPlayer()->SetAutoplay(true);
    EXPECT_EQ(student.FinishRound(), "100%");
    // The last phrase of a section may go on into the next; and where nobody sings, nobody has failed to.
    for (const auto& [section, percent] : {std::pair("7", "100%"), {"1", ""}}) {
        Script(std::string("{practice_panel begin ") + section + " " + section + " 1.0}");
        student.Frames(2);
        EXPECT_EQ(student.FinishRound(), percent);
    }
}

} // namespace

// The drum trainer and free drumming, through their screens.
#include "core/Task.h"
#include "game/Game.h"
#include "game/GemPlayer.h"
#include "game/SongDB.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/training/DrumTrainerPanel.h"
#include "synth/Sequence.h"
#include "synth/Synth.h"
#include "tests/flow/MenuVisit.h"

#include <array>
#include <utility>

namespace {

constexpr JoypadButton kPads[] = {kPadL1, kPadEast, kPadNorth, kPadWest, kPadSouth}; // by lane

class Drums : public testing::Test {
protected:
    void GoTo(const char* row, const char* screen) {
        PadsSetKind(0, PadKind::Guitar); // which becomes drums by itself where only they are played
        mVisit.Frames(2);
        Script("{ui goto_screen training_screen}");
        mVisit.UntilScreen("training_screen");
        mVisit.Look("training");
        Script(std::string("{with training_panel {next.lst set_selected ") + row + "}}");
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("matchmaking_screen");
        mVisit.Join(0);
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen(screen);
        mVisit.Frames(20);
    }
    void Choose(const char* list, int row) {
        Script("{with beat_panel {" + std::string(list) + " set_selected " + std::to_string(row) + "}}");
        mVisit.Frames(10);
        mVisit.Tap(0, kConfirm);
        mVisit.Frames(20);
    }

    // Hits every note as it comes, for some seconds.
    void Play(int seconds) {
        for (int frame = 0; frame < 60 * seconds; ++frame) {
            const float now = TheGame->GetSongMs() + 17;
            unsigned lanes = 0;
            for (int i = 0; i < TheSongDB->GetTotalGems(0); ++i) {
                const GameGem& note = TheSongDB->GetGem(0, i);
                if (note.mMs <= now && note.mMs > now - 17) lanes |= note.mSlots;
            }
            for (int lane = 0; lane < 5; ++lane) PadsSetButton(0, kPads[lane], lanes >> lane & 1);
            mVisit.Frames();
        }
        for (const JoypadButton pad : kPads) PadsSetButton(0, pad, false);
    }

    MenuVisit mVisit;
};

TEST_F(Drums, TheTrainerRepeatsABeatAndGoesFasterAfterCleanPasses) {
    GoTo("drum_trainer", "beat_screen");
    mVisit.Look("beats");
    Script("{game_panel focus_lost}"); // to another window and back, before choosing
    EXPECT_GE(Script("{drum_trainer_panel get_num_beats}").Int(), 12);
    Choose("beat.lst", 2);
    mVisit.Look("beats_how");
    Choose("how.lst", 1);
    mVisit.UntilScreen("trainer_screen");
    EXPECT_EQ(Script("{drum_trainer_panel tempo}").Int(), 68);
    Play(6);
    mVisit.TakePicture("trainer");
    mVisit.Until("a faster step", [this] {
        Play(1);
        return Script("{drum_trainer_panel get tempo_step}").Int() == 2;
    });
    mVisit.TakePicture("trainer_faster");
    EXPECT_TRUE(TheProfileMgr.GetProfile()->IsBeatComplete("first_rock", 2));
    EXPECT_FALSE(TheProfileMgr.GetProfile()->IsBeatComplete("first_rock", 3));
    EXPECT_EQ(Script("{drum_trainer_panel get_num_notes 2}").Int(), 8) << "hard hits are notes, too";
    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("beat_screen");
    Choose("beat.lst", 4);
    Choose("how.lst", 0);
    mVisit.UntilScreen("trainer_screen");
    const MBT first = TheSongDB->GetMBT(TheSongDB->GetGem(0, 0).mTick);
    EXPECT_EQ(TheSongDB->GetBeatsPerMeasure(0), 3);
    EXPECT_EQ(first.mBeat + first.mTick, 0) << "a waltz begins on its one";
    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("beat_screen");
    Choose("beat.lst", 11); // two columns
    Choose("how.lst", 0);
    mVisit.UntilScreen("trainer_screen");
    Play(6);
    mVisit.TakePicture("trainer_long");
    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("beat_screen");
    mVisit.Tap(0, kPadEast);
    mVisit.UntilScreen("training_screen");
    mVisit.Frames(30);
    EXPECT_FALSE(TheProfileMgr.GetProfile()->IsUnsaved());
}

// The trainer's song is ten minutes long, and goes on from its beginning.
TEST_F(Drums, TheTrainerNeverEnds) {
    GoTo("drum_trainer", "beat_screen");
    Choose("beat.lst", 2);
    Choose("how.lst", 1);
    mVisit.UntilScreen("trainer_screen");
    Play(12);
    const int hits = UserAt(0).GetPlayer()->GetTotalHits();
    float latest = 0;
    for (int frame = 0; frame < 10 * 60 * 60 && TheGame->GetSongMs() >= latest; ++frame) {
        latest = TheGame->GetSongMs();
        mVisit.Frames();
    }
    EXPECT_LT(TheGame->GetSongMs(), 1000);
    EXPECT_EQ(Script("{drum_trainer_panel tempo}").Int(), 68);
    Play(15); // with the same time to prepare
    EXPECT_GE(UserAt(0).GetPlayer()->GetTotalHits(), hits);
    EXPECT_GT(hits, 10);
}

// Four clicks are heard, and four numbers seen, on the beats before the first note: however late either
// comes.
TEST_F(Drums, TheTrainerCountsInOnTheBeat) {
    for (const auto& [sound, picture] : {std::pair(300.0f, 0.0f), {0.0f, 120.0f}}) {
        TheProfileMgr.SetExcessAudioLag(sound);
        TheProfileMgr.SetExcessVideoLag(picture);
        GoTo("drum_trainer", "beat_screen");
        Choose("beat.lst", 2);
        Choose("how.lst", 1);
        mVisit.UntilScreen("trainer_screen");
        constexpr float kBeatMs = 60000 / 68.0f;
        const float first = TheSongDB->GetGem(0, 0).mMs;
        for (int beat = 0; beat < 4; ++beat) {
            const char* const click = beat == 0 ? "metronome_1.cue" : "metronome.cue";
            const float due = first - (4 - static_cast<float>(beat)) * kBeatMs;
            float heard = 0, seen = 0;
            mVisit.Until("the count", [&, number = std::to_string(beat + 1)] {
                if (!heard && TheSynth->Find<Sequence>(click)->IsPlaying()) heard = TheGame->GetSongMs();
                if (!seen && Shown("drum_trainer_panel", {"count.lbl"}) == number)
                    seen = 1000 * TheTaskMgr.Seconds(TaskMgr::kSet);
                return heard && seen;
            });
            EXPECT_NEAR(heard, due, 20) << beat;
            EXPECT_NEAR(seen, due, 20) << beat;
            mVisit.Until("silence", [=] { return !TheSynth->Find<Sequence>(click)->IsPlaying(); });
        }
        mVisit.Tap(0, kPadStart);
        mVisit.UntilScreen("beat_screen");
        mVisit.Tap(0, kPadEast);
        mVisit.UntilScreen("training_screen");
    }
}

// Whoever misses nothing gets to the fastest step without a word of blame, also where a beat ends in a fill.
TEST_F(Drums, TheTrainerLeadsFromTheSlowestStepToTheFastest) {
    constexpr int kFirstFill = 9;
    GoTo("drum_trainer", "beat_screen");
    const auto speaks = [] { return Script("{drum_trainer_panel is_vo_playing}").Int() != 0; };
    EXPECT_TRUE(speaks());
    mVisit.Until("the end of the welcome", [=] { return !speaks(); });
    Choose("beat.lst", kFirstFill);
    Choose("how.lst", 0);
    mVisit.UntilScreen("trainer_screen");
    int seconds = 0;
    while (!TheProfileMgr.GetProfile()->IsBeatComplete("first_fill", 5) && seconds < 100) {
        Play(1);
        ++seconds;
        EXPECT_NE(Shown("drum_trainer_panel", {"pass.lbl"}), "Again") << "after " << seconds << " seconds";
    }
    EXPECT_LT(seconds, 100);
    EXPECT_EQ(Script("{drum_trainer_panel get tempo_step}").Int(), 4);
}

TEST_F(Drums, PadsSoundUntilTheBeatComes) {
    GoTo("drum_trainer", "beat_screen");
    Choose("beat.lst", 2);
    Choose("how.lst", 1);
    mVisit.UntilScreen("trainer_screen");
    const auto snareIs = [this](const char* cue) {
        PadsSetButton(0, kPads[1], true);
        mVisit.Frames(2);
        PadsSetButton(0, kPads[1], false);
        mVisit.Frames(2);
        return TheSynth->Find<Sequence>(cue)->IsPlaying();
    };
    EXPECT_TRUE(snareIs("snare.cue"));
    Script("{drum_trainer_panel set_drum_kit (kick.cue ride.cue tom1.cue tom2.cue crash.cue)}");
    EXPECT_TRUE(snareIs("ride.cue"));
}

TEST_F(Drums, FreeDrummingNamesTheKeysOfWhateverTakesAKitsPlace) {
    GoTo("freestyle", "freestyle_screen");
    for (const auto& [source, key] : {std::pair(PadSource::Instrument, ""), {PadSource::Controller, "LT"}}) {
        PadsDisconnect(0);
        mVisit.Frames(2);
        mVisit.Plug(PadKind::Drums, source);
        EXPECT_EQ(Shown("freestyle_panel", {"key1.lbl"}), key);
    }
}

TEST_F(Drums, FreeDrummingAnswersEveryPad) {
    GoTo("freestyle", "freestyle_screen");
    for (int lane = 0; lane < 5; ++lane) {
        PadsSetButton(0, kPads[lane], true);
        mVisit.Frames();
        EXPECT_TRUE(
            Script("{{{freestyle_panel loaded_dir} find hit" + std::to_string(lane) + ".anim} is_animating}")
                .Int())
            << lane;
        PadsSetButton(0, kPads[lane], false);
        mVisit.Frames();
    }
    mVisit.TakePicture("freestyle");
    EXPECT_EQ(mVisit.Screen(), "freestyle_screen") << "no pad leads away";

    // How often the metronome has sounded, on the one and on the other beats
    const auto clicks = [this](int frames) {
        std::array<int, 2> heard{};
        std::array<bool, 2> sounded{};
        constexpr const char* kCues[] = {"metronome_1.cue", "metronome.cue"};
        while (frames-- > 0) {
            mVisit.Frames();
            for (int i = 0; i < 2; ++i) {
                const bool sounds = TheSynth->Find<Sequence>(kCues[i])->IsPlaying();
                heard[i] += sounds && !std::exchange(sounded[i], sounds);
                sounded[i] = sounds;
            }
        }
        return heard;
    };
    EXPECT_EQ(clicks(60), (std::array{0, 0}));
    mVisit.Tap(0, kPadUp);
    EXPECT_EQ(clicks(350), (std::array{2, 7})) << "100 a minute, and one has been heard";
    for (int i = 0; i < 4; ++i) mVisit.Tap(0, kPadRight);
    clicks(60);
    const auto [ones, others] = clicks(600);
    EXPECT_NEAR(ones + others, 20, 1) << "120";

    PadsDisconnect(0);
    mVisit.Frames(3);
    EXPECT_EQ(PadsConnect(PadKind::Drums, PadSource::Instrument), 0);
    mVisit.Frames(3);
    PadsSetButton(0, kPads[1], true);
    mVisit.Frames();
    EXPECT_TRUE(Script("{{{freestyle_panel loaded_dir} find hit1.anim} is_animating}").Int())
        << "on another instrument";
    PadsSetButton(0, kPads[1], false);
    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("training_screen");
}

} // namespace

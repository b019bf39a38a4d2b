// The drum trainer and free drumming, through their screens.
#include "game/Game.h"
#include "game/GemPlayer.h"
#include "game/SongDB.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/training/DrumTrainerPanel.h"
#include "tests/flow/Visit.h"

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

    Visit mVisit;
};

TEST_F(Drums, TheTrainerRepeatsABeatAndGoesFasterAfterCleanPasses) {
    GoTo("drum_trainer", "beat_screen");
    mVisit.Look("beats");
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
    Script("{beat_panel leave}");
    mVisit.UntilScreen("training_screen");
    mVisit.Frames(30);
    EXPECT_FALSE(TheProfileMgr.GetProfile()->IsUnsaved());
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
    mVisit.Tap(0, kPadStart);
    mVisit.UntilScreen("training_screen");
}

} // namespace

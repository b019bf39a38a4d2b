// Calibration as people do it: whoever sees and hears late strikes late, and afterwards every note counts as
// they see and hear it.
#include "core/Config.h"
#include "game/Game.h"
#include "game/Player.h"
#include "game/SongDB.h"
#include "meta/profile/ProfileMgr.h"
#include "render/Anim.h"
#include "tests/flow/MenuVisit.h"
#include "ui/UI.h"
#include "ui/UIScreen.h"
#include "ui/UISlider.h"

#include <cmath>
#include <deque>
#include <random>

namespace {

constexpr float kFrameMs = 1000 / 59.94f;
constexpr float kCycleMs = 755;

// Milliseconds from the nearest beat, as the test's picture shows it: its note lands at frame 21.5625 of 50,
// and moves faster and faster.
float PhaseShownBy(const char* panel) {
    auto* const fall = dynamic_cast<RndAnimatable*>(
        Script(std::string("{{") + panel + " loaded_dir} find fall.tnm}").GetObj());
    const float part = fall->GetFrame() / 50;
    const float time = (-0.725f + std::sqrt(0.725f * 0.725f + 4 * 0.275f * part)) / (2 * 0.275f);
    return (time - 0.5f) * kCycleMs;
}

struct Human {
    float mHearsLate, mSeesLate; // milliseconds
    float mScatter = 12;
};

class Calibration : public testing::Test {
protected:
    // Strikes once a cycle until the panel is through.
    void Strike(const char* panel, float late, float scatter) {
        std::normal_distribution<float> hand(late, scatter);
        const std::string testing = std::string("{") + panel + " is_processing_input}";
        ASSERT_EQ(Script(testing).Int(), 1);
        float target = hand(mRandom), before = PhaseShownBy(panel);
        for (int frames = 0; frames < 60 * 60 && Script(testing).Int(); ++frames) {
            const float phase = PhaseShownBy(panel) + kFrameMs; // when a press of now arrives
            const bool due = before < target && phase >= target;
            if (phase < before) target = hand(mRandom);
            before = phase;
            PadsSetButton(0, kPadDown, due);
            mVisit.Frames();
        }
        PadsSetButton(0, kPadDown, false);
        mVisit.Frames(2);
    }

    void GoToTheTests() {
        PadsSetKind(0, PadKind::Guitar);
        mVisit.Frames(2);
        Script("{ui goto_screen training_screen}");
        mVisit.UntilScreen("training_screen");
        mVisit.Look("training");
        Script("{with training_panel {next.lst set_selected calibration}}");
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("calibration_screen");
        mVisit.Look("calibration");
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("cal_video_screen");
        mVisit.Frames(30);
    }

    MenuVisit mVisit;
    std::mt19937 mRandom{7};
};

// However far from the note a press may be, it may be as much early as late, as the player hears it.
void ExpectTheWholeWindow(Session& session, const Human& human) {
    session.Play("gaslight", {{.mPart = "guitar", .mDifficulty = kDifficultyEasy, .mAutoplay = false}});
    const Player& player = *TheGame->GetActivePlayer(0);
    const int track = player.GetTrackNum();
    constexpr JoypadButton kFrets[] = {kPadSouth, kPadEast, kPadNorth, kPadWest, kPadL1};
    constexpr float kWindowMs = 100, kDoubtMs = 11;
    constexpr float kOffsets[] = {-85, 85, -120, 0, 120, -50, 50};
    int tried = 0;
    for (int gem = 1; tried < 2 * static_cast<int>(std::size(kOffsets)); ++gem) {
        const GameGem &note = TheSongDB->GetGem(track, gem), &last = TheSongDB->GetGem(track, gem - 1),
                      &next = TheSongDB->GetGem(track, gem + 1);
        if (note.mMs - last.mMs < 400 || next.mMs - note.mMs < 400) continue;
        const float target = note.mMs + human.mHearsLate + kOffsets[tried++ % std::size(kOffsets)];
        session.UntilSongMs(target - 10 * kFrameMs);
        for (int lane = 0; lane < 5; ++lane) PadsSetButton(0, kFrets[lane], note.mSlots >> lane & 1);
        session.Until("the moment", [&] { return TheGame->GetSongMs() + 1.5f * kFrameMs >= target; });
        const int before = player.GetTotalHits();
        PadsSetButton(0, kPadDown, true);
        session.Frames();
        // People strike between two frames: on average half a frame before the press is seen.
        const float offset = TheGame->GetSongMs() - kFrameMs / 2 - human.mHearsLate - note.mMs;
        const bool hit = player.GetTotalHits() > before;
        PadsSetButton(0, kPadDown, false);
        session.Frames(2);
        for (const JoypadButton fret : kFrets) PadsSetButton(0, fret, false);
        if (std::abs(std::abs(offset) - kWindowMs) <= kDoubtMs) continue;
        EXPECT_EQ(hit, std::abs(offset) < kWindowMs) << "struck " << offset << " ms from the note";
    }
}

class CalibrationOf : public Calibration, public testing::WithParamInterface<Human> {};

TEST_P(CalibrationOf, PutsNotesWhereThePlayerSeesAndHearsThem) {
    const Human human = GetParam();
    GoToTheTests();
    for (const auto& [panel, late, picture] :
         {std::tuple("cal_video_panel", human.mSeesLate, "cal_video"),
          std::tuple("cal_audio_panel", human.mHearsLate, "cal_audio")}) {
        mVisit.Tap(0, kConfirm);
        Strike(panel, late, human.mScatter);
        EXPECT_EQ(Script(std::string("{") + panel + " get_test_quality}").Int(), 1);
        const std::string screen = mVisit.Screen();
        mVisit.Tap(0, kConfirm); // as whoever strikes with that key does, still in time
        mVisit.Frames(90);
        EXPECT_EQ(mVisit.Screen(), screen) << "the result can be read";
        mVisit.Look(std::string(picture) + "_done");
        mVisit.Tap(0, kConfirm);
        mVisit.Frames(40);
    }
    mVisit.UntilScreen("calibration_screen");
    mVisit.Frames(30);

    // The picture is ahead of the sound by as much as it comes later to the player. Presses are judged by the
    // time of the frame before.
    EXPECT_NEAR(TheProfileMgr.GetSongToTaskMgrMs(0), human.mSeesLate - human.mHearsLate, 10);
    EXPECT_NEAR(TheProfileMgr.GetSongToTaskMgrMs(0) + TheProfileMgr.GetSyncOffset(0),
                kFrameMs / 2 - human.mHearsLate, 10);

    // It lasts.
    EXPECT_FALSE(TheProfileMgr.AreGlobalOptionsDirty());
    const float ahead = TheProfileMgr.GetSongToTaskMgrMs(0), offset = TheProfileMgr.GetSyncOffset(0);
    TheProfileMgr.Terminate();
    TheProfileMgr.Init();
    Script("{use_save_screen 3}");
    mVisit.Frames(60);
    EXPECT_EQ(TheProfileMgr.GetSongToTaskMgrMs(0), ahead);
    EXPECT_EQ(TheProfileMgr.GetSyncOffset(0), offset);

    ExpectTheWholeWindow(mVisit, human);
}

TEST_F(Calibration, GivesNoResultForPressesAtRandom) {
    GoToTheTests();
    mVisit.Tap(0, kConfirm);
    std::uniform_int_distribution<int> pause(10, 60); // frames
    while (Script("{cal_video_panel is_processing_input}").Int()) {
        mVisit.Tap(0, kPadDown);
        mVisit.Frames(pause(mRandom));
    }
    EXPECT_EQ(Script("{cal_video_panel get_test_quality}").Int(), 0);
    mVisit.Frames(2);
    EXPECT_EQ(TheProfileMgr.GetExcessVideoLag(), 0);
    EXPECT_EQ(Shown("cal_video_panel", {"status.lbl"}), "That was too uneven to tell. Try again?");
}

// A gamepad has neither strings nor a green drum, whatever it was in the last song.
TEST_F(Calibration, AsksAGamepadForPressesThatCount) {
    mVisit.Plug(PadKind::Guitar, PadSource::Controller);
    for (const PadKind kind : {PadKind::Guitar, PadKind::Drums}) {
        PadsSetKind(0, kind);
        Script("{ui goto_screen calibration_screen}");
        mVisit.UntilScreen("calibration_screen");
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("cal_video_screen");
        EXPECT_EQ(Shown("cal_video_panel", {"cal_video_instructions.lbl"}),
                  "Press each time the note lands on its socket. There is no sound.");
        EXPECT_EQ(Shown("cal_video_panel", {"keys.pxy", "cap.lbl"}), "A");
        mVisit.Tap(0, kConfirm);
        mVisit.Until("a press that counts", [this] {
            mVisit.Tap(0, kPadSouth);
            mVisit.Frames(40);
            return Script("{cal_video_panel num_strikes}").Int() > 0;
        });
        mVisit.Tap(0, kCancel);
        mVisit.UntilScreen("calibration_screen");
    }
}

// Nobody else's keys would count there.
TEST_F(Calibration, IsLeftWithTheControllerThatTookIt) {
    mVisit.Plug(PadKind::Guitar, PadSource::Controller);
    GoToTheTests();
    mVisit.Tap(0, kConfirm);
    mVisit.Frames(30);
    PadsDisconnect(0);
    mVisit.UntilScreen("calibration_screen");
}

// Its light sensor sees the flash so many frames late, and its microphone hears the beep.
TEST_F(Calibration, AGuitarWithSensorsDoesItByItself) {
    PadsSetKind(0, PadKind::Guitar);
    mVisit.Frames(2);
    const DataArrayPtr sensors(DataNode(Symbol("is_tovrin_guitar")), DataNode(1));
    SystemConfig("joypad", "controllers", JoypadControllerTypePadNum(0))->Append(DataNode(sensors));
    float results[2][2];
    for (const int frames : {0, 6}) {
        Script("{calibration_screen set from options_screen}");
        Script("{ui goto_screen calibration_screen}");
        mVisit.UntilScreen("calibration_screen");
        EXPECT_EQ(Script("{calibration_panel have_tovrin_connected}").Int(), 1);
        Script("{with calibration_panel {mode.lst set_selected cal_auto}}");
        mVisit.Tap(0, kConfirm);
        mVisit.UntilScreen("cal_video_screen");
        mVisit.Look("cal_by_sensor");
        for (const char* const panel : {"cal_video_panel", "cal_audio_panel"}) {
            const bool video = std::string(panel) == "cal_video_panel";
            const std::string ask = std::string("{") + panel;
            mVisit.Tap(0, kConfirm);
            std::deque<bool> flashes(frames + 1);
            while (Script(ask + " is_processing_input}").Int()) {
                flashes.push_back(
                    Script("{{" + ask + " loaded_dir} find cal_hardware.grp} get showing}").Int());
                flashes.pop_front();
                PadsSetAxis(0, kAxisLX, !flashes.front() ? 0 : video ? 0.5f : -0.6f);
                mVisit.Frames();
            }
            EXPECT_EQ(Script(ask + " get_test_quality}").Int(), 1) << panel;
            results[frames > 0][video] = Script(ask + " get_test_result}").Float();
            mVisit.Frames(90);
            mVisit.Tap(0, kConfirm);
            mVisit.Frames(40);
        }
    }
    for (const int video : {0, 1}) EXPECT_NEAR(results[1][video] - results[0][video], 6 * kFrameMs, 2);
}

TEST_F(Calibration, TakesNumbersFromWhoeverKnowsThem) {
    Script("{ui goto_screen options_screen}");
    mVisit.UntilScreen("options_screen");
    mVisit.Look("options");
    Script("{with options_panel {next.lst set_selected calibration}}");
    mVisit.Tap(0, kConfirm);
    mVisit.UntilScreen("calibration_screen");
    Script("{with calibration_panel {mode.lst set_selected cal_numbers}}");
    mVisit.Tap(0, kConfirm);
    mVisit.UntilScreen("cal_numbers_screen");
    for (const JoypadButton button : {kPadRight, kPadRight, kPadDown, kPadLeft}) {
        mVisit.Tap(0, button);
        mVisit.Frames(10);
    }
    mVisit.Look("cal_numbers");
    EXPECT_EQ(TheProfileMgr.GetExcessVideoLag(), 10);
    EXPECT_EQ(TheProfileMgr.GetExcessAudioLag(), -5);

    // An editor's mouse hits a slider anywhere on its groove, which it shares with the others.
    PanelDir* const scene = TheUI->CurrentScreen()->FocusPanel()->LoadedDir();
    auto *const video = scene->Find<UISlider>("video.sld"), *const audio = scene->Find<UISlider>("audio.sld");
    float distance;
    Plane plane;
    for (const auto& [slider, other] : {std::pair(video, audio), std::pair(audio, video)}) {
        const Vector3 middle = slider->WorldXfm().v;
        for (const float x : {-95.0f, 0.0f, 95.0f, 150.0f}) {
            const Segment ray{{middle.x + x, -500, middle.z}, {middle.x + x, 500, middle.z}};
            EXPECT_EQ(slider->Collide(ray, distance, plane), x < 100 ? slider : nullptr) << x;
            EXPECT_EQ(other->Collide(ray, distance, plane), nullptr);
        }
        for (const int side : {-1, 0, 1}) {
            const Plane floor({0, 0, middle.z - 50.0f * side}, {0, 0, 1});
            EXPECT_EQ(slider->CollidePlane(floor), side);
        }
    }
    mVisit.Tap(0, kCancel);
    mVisit.UntilScreen("calibration_screen");
    mVisit.Tap(0, kCancel);
    mVisit.UntilScreen("options_screen");
}

TEST_F(Calibration, SaysWhatWasMissingAndEndsOnCancel) {
    GoToTheTests();
    const auto tryWith = [&](int strikes) {
        mVisit.Tap(0, kConfirm);
        mVisit.Frames(120);
        EXPECT_EQ(Script("{cal_video_panel is_processing_input}").Int(), 1);
        mVisit.Look("cal_counting_in");
        mVisit.Tap(0, kPadDown); // while it still counts in
        mVisit.Frames(180);
        for (int i = 0; i < strikes; ++i) {
            mVisit.Tap(0, kPadDown);
            mVisit.Frames(40);
        }
        mVisit.Until("the end", [] { return !Script("{cal_video_panel is_processing_input}").Int(); });
        EXPECT_EQ(Script("{cal_video_panel get_test_result}").Int(), 0);
        mVisit.Frames(2);
        return Shown("cal_video_panel", {"status.lbl"});
    };
    EXPECT_EQ(tryWith(0), "You did not strike. These keys count:");
    EXPECT_EQ(tryWith(2), "You stopped too soon to tell. Try again?");
    mVisit.Tap(0, kConfirm);
    mVisit.Frames(60);
    mVisit.Tap(0, kCancel);
    mVisit.UntilScreen("calibration_screen");
}

INSTANTIATE_TEST_SUITE_P(Humans, CalibrationOf,
                         testing::Values(Human{0, 0}, Human{60, 80}, Human{150, 0}, Human{150, 80}));

} // namespace

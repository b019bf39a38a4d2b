// The lessons as somebody takes them who has never played.
#include "beatmatch/TimeConversion.h"
#include "core/Config.h"
#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "game/Game.h"
#include "game/RovuUser.h"
#include "game/SongDB.h"
#include "game/VocalPlayer.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/shell/ContextChecker.h"
#include "meta/training/TutorialPanel.h"
#include "platform/Clock.h"
#include "platform/PadSources.h"
#include "platform/SoundFile.h"
#include "tests/TempFolder.h"
#include "tests/flow/MenuVisit.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <set>
#include <utility>

namespace {

const Player& ThePupil() { return *TheGame->GetActivePlayer(0); }
DataNode Ask(const char* question) { return TheTutorialPanel->Offer(Message(question)); }
std::string State() {
    return TheTutorialPanel ? TutorialPanel::GetTutorialStateString(TheTutorialPanel->GetTutorialState())
                            : "";
}

// The first player's keys. Each change is an event of its own, and the game takes only so many in a frame.
class Keys {
public:
    void Set(JoypadButton button, bool down) {
        if (down == mDown.contains(button)) return;
        PadsSetButton(0, button, down);
        down ? void(mDown.insert(button)) : void(mDown.erase(button));
    }

private:
    std::set<JoypadButton> mDown;
};

// Hands that do whatever a challenge wants, frame by frame.
class Hands : Keys {
public:
    explicit Hands(bool drums, bool lefty = false) : mDrums(drums), mLefty(lefty) {}

    void Frame() {
        ++mFrame;
        if (Ask("is_tuning").Int() == 1) { // a second for each fret, and three strums in it
            Hold(1 << mFrame / 60 % 5);
            Set(kPadUp, mFrame % 20 < 10);
        } else if (Ask("is_hopo_training").Int() == 1) { // one strum, three frets
            const int at = mFrame % 60;
            Hold(at < 12 ? 1 : at < 24 ? 3 : at < 36 ? 7 : 0);
            Set(kPadUp, at > 3 && at < 10);
        } else if (TheGame->IsPaused()) { // each pad once
            Hold(mFrame % 20 < 10 ? 1 << mFrame / 20 % 5 : 0);
        } else {
            PlayNotes();
        }
    }
    void Rest() {
        Hold(0);
        Set(kPadUp, false);
        Set(kPadSelect, false);
    }

private:
    void PlayNotes() {
        const float now = Script("{current_game judged_ms}").Float();
        const GameGemList& gems = TheSongDB->GetGemList(ThePupil().GetTrackNum());
        if (now < mLast) mNext = 0; // the song has jumped back
        mLast = now;
        while (mNext < gems.NumGems() && gems.GetGem(mNext).mMs < now - 30) ++mNext;
        const bool plays = mNext < gems.NumGems() && gems.GetGem(mNext).mMs <= now + 10;
        if (!mDrums) Set(kPadUp, plays);
        if (!mDrums) Set(kPadSelect, ThePupil().CanDeployStarPower());
        if (plays) {
            const GameGem& gem = gems.GetGem(mNext++);
            Hold(gem.mSlots);
            mHeldUntil = gem.mMs + (gem.mIgnoreDuration ? 60 : gem.mDurationMs);
        } else if (now > mHeldUntil) {
            Hold(0);
        }
    }
    void Hold(int lanes) {
        static constexpr JoypadButton kFrets[] = {kPadSouth, kPadEast, kPadNorth, kPadWest, kPadL1};
        static constexpr JoypadButton kPads[] = {kPadL1, kPadEast, kPadNorth, kPadWest, kPadSouth};
        for (int lane = 0; lane < 5; ++lane)
            Set(!mDrums ? kFrets[lane] : kPads[mLefty && lane > 0 ? 5 - lane : lane], lanes >> lane & 1);
    }

    const bool mDrums, mLefty;
    int mFrame = 0;
    int mNext = 0;
    float mLast = 0, mHeldUntil = 0;
};

class Pupil : public MenuVisit {
public:
    explicit Pupil(const char* instrument, const Machine& machine = {}, bool onKeyboard = true)
        : MenuVisit(machine), mInstrument(instrument) {
        if (onKeyboard)
            StartKeyboardPads();
        else
            PadsConnect(PadKind::Guitar, PadSource::Controller);
        Frames(2);
    }

    void Begin(int level, bool lefty = false) {
        StartBand({{mInstrument, kDifficultyEasy, false}});
        GotoScreen("lesson_screen");
        UntilScreen("lesson_screen");
        Frames(20);
        if (lefty) Tap(0, kPadNorth);
        TakePicture("lessons_" + std::string(mInstrument));
        for (int i = 0; i < level; ++i) {
            Tap(0, kPadDown);
            Frames(15);
        }
        Tap(0, kPadSouth);
        UntilScreen("tutorial_screen");
    }
    // To the menu of the pause, and on with its row, by number
    void Pause(int row = 0) {
        Tap(0, kPadStart);
        UntilScreen("pause_screen");
        Frames(30);
        while (row-- > 0) {
            Tap(0, kPadDown);
            Frames(15);
        }
        Tap(0, kPadSouth);
        Frames(30);
    }
    // Asked in every frame, it takes a picture of all that is said, once that has been there for a while.
    void Look() {
        if (!TheTutorialPanel) return;
        const std::string said =
            std::string(Ask("get_lesson").GetObj()->Name()) + "_" + State() + "_" + Property("line");
        mSince = said == mSaid ? mSince + 1 : 0;
        mSaid = said;
        if (mSince == 100) TakePicture(std::to_string(100 + mPictures++) + said);
    }

private:
    static std::string Property(const char* name) { return TheTutorialPanel->Property(name)->Sym().Str(); }

    const char* mInstrument;
    std::string mSaid;
    int mSince = 0, mPictures = 0;
};

std::string Said() { return TheTutorialPanel ? TheTutorialPanel->Property("line")->Sym().Str() : ""; }

// What is shown to play with: the lanes' keys by their caps, others by what they do
std::string KeysShown() {
    std::string keys;
    for (const char* const piece :
         {"key0.pxy", "key1.pxy", "key2.pxy", "key3.pxy", "key4.pxy", "more0.pxy"}) {
        const std::string cap =
            std::string("{{") + TheTutorialPanel->Name() + " loaded_dir} find " + piece + "}";
        if (!Script("{" + cap + " get showing}").Int()) continue;
        keys += Shown(TheTutorialPanel->Name(), {piece, *piece == 'k' ? "cap.lbl" : "purpose.lbl"}) + " ";
    }
    return keys;
}

// Whether the big ending shows icons, as it does for several players
bool IsCompared() {
    return Script("{do ($bonus {{track_panel loaded_dir} find ending_bonus})"
                  " {&& {{$bonus find card.grp} get showing} {{$bonus find drum.lbl} get showing}}}")
        .Int();
}

bool IsFinished(const char* level) { return TheProfileMgr.GetProfile()->IsLessonComplete(level); }

struct Level {
    const char* mInstrument;
    int mNumber;
    const char* mName;
};
std::ostream& operator<<(std::ostream& out, const Level& level) { return out << level.mName; }

class Lessons : public testing::TestWithParam<Level> {};

TEST_P(Lessons, ArePassedByPlaying) {
    const Level& level = GetParam();
    Pupil pupil(level.mInstrument);
    TheProfileMgr.SetExcessAudioLag(150 * static_cast<float>(level.mNumber));
    pupil.Begin(level.mNumber);
    const bool drums = std::string(level.mInstrument) == "drum";
    Hands hands(drums);
    bool hasSpoken = false;
    int tried = 0; // for so many frames
    pupil.Until("the last lesson", [&] {
        tried = State() == "challenge" ? tried + 1 : 0;
        if (tried == 60) { // nobody has to begin anew after a pause
            hands.Rest();
            pupil.Frames(2);
            pupil.Pause();
            EXPECT_EQ(State(), "challenge");
        }
        if (State() == "challenge") hands.Frame();
        pupil.Look();
        if (Said() == "your_turn") {
            EXPECT_EQ(KeysShown(), drums ? "D F J K Pedal " : "1 2 3 4 5 Strum ");
        } else if (State() == "post_success") {
            EXPECT_FALSE(IsCompared()) << "nobody else plays";
        }
        hasSpoken = hasSpoken || (TheTutorialPanel && Ask("is_vo_playing").Int());
        EXPECT_NE(State(), "post_fail") << Ask("get_lesson").GetObj()->Name();
        return !TheTutorialPanel || State() == "post_fail";
    });
    EXPECT_TRUE(hasSpoken);
    EXPECT_TRUE(IsFinished(level.mName));
    pupil.Frames(300);
    EXPECT_FALSE(TheProfileMgr.GetProfile()->IsUnsaved());
    EXPECT_EQ(pupil.Screen(), "lesson_screen");
    EXPECT_EQ(Script("{with lessons_panel {level.lst selected_pos}}").Int(), level.mNumber == 0 ? 1 : 0)
        << "the first that isn't finished";
}

// The pads stay where they are; notes change sides.
TEST(Lesson, SpeaksToLeftHandedDrummers) {
    Pupil pupil("drum", {.mWidescreen = false});
    pupil.Begin(0, true);
    Hands hands(true, true);
    pupil.Until("the red or the green one", [&] {
        if (State() == "challenge") hands.Frame();
        pupil.Look();
        return Ask("get_lesson").GetObj()->Name() == std::string("lesson_foot_and_hand");
    });
    EXPECT_TRUE(UserAt(0).GetGameplayOptions()->GetLefty());
}

class Idling : public testing::TestWithParam<Level> {};

const std::set<std::string> kNeedEnergy = {"g_deploy", "d_fill_now", "v_shout_now"};

// Each lesson ends by itself, says what to do better, and can be left out.
TEST_P(Idling, PassesNoLesson) {
    const Level& level = GetParam();
    const TempFolder folder;
    Pupil pupil(level.mInstrument, {.mMicrophones = SilentMicrophone(folder)});
    pupil.Begin(level.mNumber);
    std::set<std::string> failed, taken;
    while (TheTutorialPanel) {
        pupil.Until("the end of a lesson", [&] {
            if (State() == "challenge") {
                taken.insert(Ask("get_lesson").GetObj()->Name());
                EXPECT_FALSE(kNeedEnergy.contains(Said())) << "there is none";
            }
            return !TheTutorialPanel || pupil.Screen() == "tutorial_fail_screen";
        });
        if (!TheTutorialPanel) break;
        failed.insert(Ask("get_lesson").GetObj()->Name());
        pupil.TakePicture("failed_" + std::string(Ask("get_lesson").GetObj()->Name()));
        pupil.Frames(10);
        for (int row = 0; row < 2; ++row) { // to the next lesson
            pupil.Tap(0, kPadDown);
            pupil.Frames(15);
        }
        pupil.Tap(0, kPadSouth);
        pupil.Frames(30);
    }
    EXPECT_EQ(failed, taken);
    EXPECT_FALSE(IsFinished(level.mName));
    pupil.Frames(30);
    EXPECT_EQ(pupil.Screen(), "lesson_screen");
}

constexpr Level kLevels[] = {{"guitar", 0, "guitar_1"}, {"guitar", 1, "guitar_2"}, {"guitar", 2, "guitar_3"},
                             {"drum", 0, "drums_1"},    {"drum", 1, "drums_2"},    {"vocals", 0, "vocals_1"},
                             {"vocals", 1, "vocals_2"}};
std::string NameOf(const testing::TestParamInfo<Level>& info) { return info.param.mName; }

INSTANTIATE_TEST_SUITE_P(All, Lessons, testing::ValuesIn(kLevels, kLevels + 5), NameOf);
INSTANTIATE_TEST_SUITE_P(All, Idling, testing::ValuesIn(kLevels), NameOf);

// ---- Interruptions

// From the start screen to the first lesson, by keys alone
void ComeIn(MenuVisit& visit) {
    visit.UseKeyboard();
    visit.UntilScreen("start_screen");
    Script("{with start_panel {next.lst set_selected_simulate_scroll training}}");
    visit.Frames(20);
    visit.Keys({kEnter});
    visit.UntilScreen("training_screen");
    visit.Keys({kEnter});
    visit.UntilScreen("matchmaking_screen");
    visit.Join(0);
    visit.Frames(30);
    visit.Keys({kEnter});
    visit.UntilScreen("lesson_screen");
}

TEST(Lesson, CanBeLeftAtAnyMoment) {
    MenuVisit visit;
    ComeIn(visit);
    visit.Frames(20);
    visit.Keys({kEnter});
    visit.UntilScreen("loading_screen");
    visit.Keys({kEscape});
    visit.UntilScreen("lesson_screen");
    for (const char* moment : {"enter", "script", "challenge", "timeline"}) {
        if (std::string(moment) == "timeline") visit.Keys({kDown}); // the next level shows something first
        visit.Frames(20);
        visit.Keys({kEnter});
        visit.UntilScreen("tutorial_screen");
        visit.Until(moment, [&] { return State() == moment || std::string(moment) == "enter"; });
        visit.Frames(60);
        visit.Keys({kEscape});
        visit.UntilScreen("pause_screen");
        visit.TakePicture(std::string("pause_") + moment);
        visit.Frames(60);
        visit.Keys({kDown});
        visit.Frames(15);
        visit.Keys({kDown});
        visit.Frames(15);
        visit.Keys({kEnter});
        visit.UntilScreen("lesson_screen");
        EXPECT_EQ(TheTutorialPanel, nullptr);
        EXPECT_EQ(TheGame, nullptr);
        EXPECT_FALSE(Script("{guitar_lessons is_vo_playing}").Int());
        EXPECT_FALSE(UserAt(0).IsAutoplay());
    }
    visit.Keys({kEscape});
    visit.UntilScreen("matchmaking_screen");
    visit.Keys({kEscape});
    visit.UntilScreen("matchmaking_screen");
    visit.Keys({kEscape});
    visit.UntilScreen("training_screen");
}

TEST(Lesson, WaitsForALostControllerAndGoesOn) {
    Pupil pupil("guitar");
    pupil.Begin(1);
    for (const char* moment : {"script", "challenge"}) {
        pupil.Until(moment, [&] { return State() == moment; });
        pupil.Frames(30);
        PadsDisconnect(0);
        pupil.UntilScreen("pause_screen");
        pupil.Frames(60);
        EXPECT_EQ(pupil.Loudness(), 0) << moment;
        EXPECT_EQ(State(), moment);
        ASSERT_EQ(PadsConnect(PadKind::Guitar, PadSource::Controller), 0);
        pupil.Frames(10);
        pupil.Tap(0, kPadStart);
        pupil.UntilScreen("tutorial_screen");
        EXPECT_EQ(State(), moment);
    }
}

// A guitar that is lost in the midst of a drill, and a gamepad in its place, which has nothing to strum: what
// is asked fits whoever goes on.
TEST(Lesson, IsExplainedAnewToWhoeverGoesOnWithAnotherController) {
    MenuVisit pupil;
    pupil.Plug(PadKind::Guitar, PadSource::Instrument);
    pupil.StartBand({{"guitar", kDifficultyEasy, false}});
    pupil.GotoScreen("lesson_screen");
    pupil.UntilScreen("lesson_screen");
    pupil.Frames(20);
    pupil.Tap(0, kConfirm);
    const auto tryDrill = [&](const char* lesson, const char* task) {
        pupil.Until(task, [] { return State() == "challenge"; });
        pupil.Frames(30);
        EXPECT_EQ(Ask("get_lesson").GetObj()->Name(), std::string(lesson));
        EXPECT_EQ(Said(), task);
    };
    const auto goOnWith = [&](PadSource source) {
        PadsDisconnect(0);
        pupil.UntilScreen("pause_screen");
        pupil.Frames(70);
        pupil.Plug(PadKind::Guitar, source);
        pupil.Tap(0, kPadStart);
        pupil.UntilScreen("tutorial_screen");
    };
    tryDrill("lesson_frets", "g_tune");
    goOnWith(PadSource::Controller);
    tryDrill("lesson_frets", "g_touch");
    EXPECT_EQ(KeysShown(), "LT LB RB RT A ");
    goOnWith(PadSource::Instrument);
    tryDrill("lesson_frets", "g_tune");

    // Without strums there are no hammer-ons to learn.
    Script("{guitar_lessons take_level guitar_3}");
    Script("{guitar_lessons set lesson -1}");
    Script("{guitar_lessons goto_next_lesson}");
    tryDrill("lesson_hammer_drill", "g_hammer_how");
    goOnWith(PadSource::Controller);
    tryDrill("lesson_hammer_ons", "your_turn");
}

TEST(Lesson, RepeatsWhatADrillAsksFor) {
    Pupil pupil("drum");
    pupil.Begin(0);
    pupil.UntilScreen("tutorial_fail_screen");
    EXPECT_EQ(Said(), "d_try_hint");
    pupil.Frames(20);
    pupil.Tap(0, kPadSouth);
    pupil.Until("the next try", [] { return State() == "challenge"; });
    EXPECT_EQ(Said(), "d_try");
}

// Whoever has passed the last lesson needn't stay for the goodbye, and may try it once more.
TEST(Lesson, StaysPassedWhateverHappensInTheGoodbye) {
    Pupil pupil("guitar");
    pupil.Begin(1);
    const auto hurryTo = [&](const char* state) {
        pupil.Until(state, [=] {
            if (State() != state)
                Script(State() == "script" ? "{guitar_lessons next_step}" : "{guitar_lessons skip_state}");
            return State() == state;
        });
    };
    const auto lesson = [] { return std::string(Ask("get_lesson").GetObj()->Name()); };
    hurryTo("level_outro");
    EXPECT_TRUE(IsFinished("guitar_2"));
    pupil.Pause(1);
    EXPECT_EQ(State(), "script") << "nobody finishes the goodbye first";
    EXPECT_EQ(lesson(), "lesson_chords");
    hurryTo("level_outro");
    pupil.Pause(2);
    pupil.UntilScreen("lesson_screen");
    EXPECT_TRUE(IsFinished("guitar_2"));
    pupil.Frames(20);
    pupil.Tap(0, kPadSouth);
    pupil.UntilScreen("tutorial_screen");
    hurryTo("level_outro");
    pupil.UntilScreen("lesson_screen");
    EXPECT_TRUE(IsFinished("guitar_1"));
    pupil.Frames(20);
    pupil.Tap(0, kPadSouth);
    pupil.UntilScreen("tutorial_screen");
    pupil.Until("the first words after a level that has ended", [] { return State() == "script"; });
}

TEST(Lesson, LeavesThePupilTheirOwnMicrophone) {
    const TempFolder folder;
    Pupil pupil("vocals", {.mMicrophones = SilentMicrophone(folder)});
    pupil.Begin(1);
    pupil.Until("the microphone's check", [] { return State() == "challenge"; });
    Script("{vocal_lessons skip_lesson}");
    pupil.Until("the harmony", [] { return State() == "challenge"; });
    const auto& player = dynamic_cast<const VocalPlayer&>(ThePupil());
    EXPECT_EQ(player.GetSinger(0)->GetAutoplayToPart(), -1);
    EXPECT_EQ(player.GetSinger(1)->GetAutoplayToPart(), 1);
}

// A controller strikes its notes by the frets alone, and its buttons lie below the road from left to right.
TEST(Lesson, NamesWhatIsInThePupilsHands) {
    Pupil pupil("guitar", {}, false);
    Script("{profile_mgr set_performance_mode 1}"); // to play by heart is for those who know how
    pupil.Begin(0, true);
    pupil.Until("the tuning", [] { return Ask("is_tuning").Int() == 1; });
    EXPECT_EQ(KeysShown(), "A RT RB LB LT ");
    const VIPicture picture = pupil.TakePicture("lefty_controller");
    const uint8_t* const socket = picture.At(517, 367);
    EXPECT_GT(socket[1], socket[0] + 50) << "green, on the right";
    for (const char* const time : {"the first", "the second"}) {
        pupil.Until("the tuning", [] { return Ask("is_tuning").Int() == 1; });
        pupil.Frames(90);
        EXPECT_EQ(State(), "challenge") << time;
        pupil.Tap(0, kPadL2); // LT
        EXPECT_EQ(Script("{elem {guitar_lessons get touched} 0}").Int(), 4) << "orange, on the left";
        for (const JoypadButton fret : {kPadL1, kPadR1, kPadR2, kPadSouth}) pupil.Tap(0, fret);
        pupil.Frames(90);
        EXPECT_EQ(State(), "post_success") << time;
        pupil.Pause(1);
    }

    const std::string said = Script(R"({do ($said "")
        {foreach $level {guitar_lessons get levels}
           {foreach $name {{object $level} get lessons}
              {do ($lesson {object $name})
                 {if {guitar_lessons has_keys {$lesson get needs}}
                    {set $said {sprint $said {localize {guitar_lessons caption_of {$lesson get hint}}} "\n"}}
                    {foreach $step {$lesson get steps}
                       {if {guitar_lessons has_keys {elem $step 1}}
                          {set $said {sprint $said {localize {guitar_lessons caption_of {elem $step 0}}} "\n"}}}}}}}}
        $said})")
                                 .Str();
    EXPECT_GT(std::ranges::count(said, '\n'), 20);
    EXPECT_EQ(said.find("trum"), std::string::npos) << said;
    const DataArrayPtr tips(
        DataReadString("tips (tip_strum (strums 1)) (tip_hit (strums 0))", ScriptTrust::kDisc));
    EXPECT_EQ(RandomContextSensitiveItem(tips), "tip_hit");
}

TEST(Lesson, BeginsAgainWithItsTimelinesReadAnew) {
    Pupil pupil("guitar");
    pupil.Begin(1);
    pupil.Until("the explanation", [] { return State() == "script"; });
    Script("{guitar_lessons reload_level}");
    EXPECT_EQ(State(), "enter");
    pupil.Until("the explanation", [] { return State() == "script"; });
    pupil.Until("the try", [] { return State() == "challenge"; });
}

TEST(Lesson, GoesOnWithoutAVoice) {
    Pupil pupil("drum");
    SystemConfig("sound", "tutorial", "streaming_vo")->FindArray("events")->Resize(1);
    pupil.Begin(1);
    int frames = 0;
    pupil.Until("the try", [&] { return ++frames, State() == "challenge"; });
    EXPECT_GT(frames, 60 * 30) << "there was time to read, and the teacher played";
    pupil.UntilScreen("tutorial_fail_screen");
}

// ---- Singing. A scripted microphone is written before the program starts, so the voice learns a level by
// heart: each time it gets one challenge further, and notes when what should have been sung.

using Voice = std::vector<float>; // the pitch of every frame, 0 for silence

void Write(const Voice& voice, const std::string& path) {
    constexpr int kRate = 16000, kFramesPerSecond = 60;
    std::vector<float> samples(voice.size() * kRate / kFramesPerSecond + 1);
    double phase = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const size_t frame = i * kFramesPerSecond / kRate;
        const float pitch = frame < voice.size() ? voice[frame] : 0;
        phase += 440 * std::exp2((pitch - 69) / 12) / kRate;
        if (pitch > 0) samples[i] = 0.5f * static_cast<float>(std::fmod(phase, 1.0) - 0.5);
    }
    SoundFileWriter(path, 1, kRate).Write(samples);
}

float WantedPitch() {
    constexpr float kAnyPitch = 60, kAheadMs = 40; // for the voice to be heard
    const VocalNoteList& notes = *TheSongDB->GetVocalNoteList(0);
    const float ms = TheGame->GetSongMs() + kAheadMs;
    const bool spoken = notes.NoteAt(ms) && notes.PitchAt(ms) == 0;
    const bool shouts =
        !notes.NoteAt(ms) && Ask("get_lesson").GetObj()->Name() == std::string("lesson_shout");
    return TheGame->IsPaused() || spoken || shouts ? kAnyPitch : notes.PitchAt(ms);
}

bool IsTambourineDue() {
    const auto& singer = dynamic_cast<const VocalPlayer&>(ThePupil());
    return std::ranges::any_of(singer.TambourineGems(), [](int tick) {
        return std::abs(TickToMs(static_cast<float>(tick)) - TheGame->GetSongMs()) < 20;
    });
}

// Answers whether the voice knew all of the level; if not, it knows more now.
bool SingLevel(const Level& level, Voice& voice, const std::string& path) {
    Pupil pupil("vocals", {.mMicrophones = "0:" + path});
    pupil.Begin(level.mNumber);
    Keys keys;
    const size_t known = voice.size();
    bool learns = false, hasPaused = false;
    int spoken = 0;
    pupil.Until("the last lesson", [&] {
        pupil.Look();
        if (!TheTutorialPanel) return true;
        if (State() == "challenge" && !std::exchange(hasPaused, true)) { // which listens on after it
            pupil.Pause();
            EXPECT_EQ(State(), "challenge");
        }
        if (State() != "challenge") {
            EXPECT_TRUE(learns || State() != "post_fail") << Ask("get_lesson").GetObj()->Name();
            return learns || State() == "post_fail";
        }
        if (!TheGame->IsPaused()) keys.Set(kPadSouth, IsTambourineDue());
        const size_t now = static_cast<size_t>(ClockFrame());
        learns = now >= known;
        if (learns) {
            voice.resize(now + 1);
            voice[now] = WantedPitch();
        }
        return learns && TheGame->IsPaused() && ++spoken == 120; // where any sound will do
    });
    EXPECT_EQ(IsFinished(level.mName), !learns);
    return !learns;
}

class Singing : public testing::TestWithParam<Level> {};

TEST_P(Singing, IsLearntByAVoice) {
    constexpr int kLearns = 10, kKnowsAll = 11; // what no failure ends with
    const std::filesystem::path folder = TempFolder::MakeFolder();
    const std::string sound = folder / "voice.wav", notes = folder / "voice";
    Voice voice;
    bool knows = false;
    for (int round = 0; round < 10 && !knows && !HasFailure(); ++round) {
        Write(voice, sound);
        const pid_t child = fork(); // the program starts only once in a process
        if (child == 0) {
            const bool all = SingLevel(GetParam(), voice, sound);
            std::ofstream(notes, std::ios::binary)
                .write(reinterpret_cast<const char*>(voice.data()),
                       std::streamsize(voice.size() * sizeof(float)));
            std::fflush(nullptr);
            _exit(HasFailure() ? EXIT_FAILURE : all ? kKnowsAll : kLearns);
        }
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFEXITED(status));
        knows = WEXITSTATUS(status) == kKnowsAll;
        ASSERT_TRUE(knows || WEXITSTATUS(status) == kLearns);
        voice.resize(std::filesystem::file_size(notes) / sizeof(float));
        std::ifstream(notes, std::ios::binary)
            .read(reinterpret_cast<char*>(voice.data()), std::streamsize(voice.size() * sizeof(float)));
    }
    EXPECT_TRUE(knows);
    std::filesystem::remove_all(folder);
}

INSTANTIATE_TEST_SUITE_P(All, Singing, testing::ValuesIn(kLevels + 5, std::end(kLevels)), NameOf);

} // namespace

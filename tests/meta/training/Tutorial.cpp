#include "tests/TempFolder.h"
#include "tests/ui/Interface.h"

#include "core/BufStream.h"
#include "core/DataFile.h"
#include "core/MemStream.h"
#include "meta/training/TutorialPanel.h"
#include "synth/Faders.h"

namespace {

// A panel that notes what its script hears, with one lesson and one challenge.
class Tutorial : public Interface {
protected:
    void SetUp() override {
        Interface::SetUp();
        Yrn::Object::Register<Fader>();
        panel = Make<TutorialPanel>("lessons", R"(
            (heard "") (ready 0)
            (hear ($what) {set [heard] {sprint [heard] $what " "}})
            (end_invalid) (end_enter {$this hear end_enter}) (begin_enter {$this hear begin_enter})
            (update_lesson_data {$this hear update})
            (begin_lesson_intro {$this hear intro}) (end_lesson_intro)
            (begin_timeline {$this hear timeline}) (end_timeline {$this hear end_timeline})
            (begin_challenge {$this hear challenge}) (end_challenge)
            (begin_post_success {$this hear success}) (end_post_success) (goto_next_lesson {$this hear next})
            (begin_post_fail {$this hear fail}) (end_post_fail)
            (push_fail_screen {$this hear push}) (begin_fail_screen) (end_fail_screen)
            (begin_going_interactive) (end_going_interactive) (interactive_transition_done [ready])
            (begin_script {$this hear script}) (end_script)
            (begin_level_outro) (end_level_outro) (begin_invalid) (level_done {$this hear done})
            (get_timelines '((first) (other (0.0 hear never)) (first (0.5 hear one) (0.5 hear {+ 1 1})
               (1.0 jump) (2.0 hear three)) (second (0.0 hear s1) (0.2 skip_state))))
            (get_timeline_file "lessons/first.dta") (reload {$this hear reloaded})
            (jump {$this set_timeline_name second} {$this set_state 11}))");
        lesson = Make<TutorialLesson>("lesson", R"(
            (song '') (timeline first) (challenge_timeout 3.0) (challenge_finish_time 1.0))");
        challenge = Make<TutorialChallenge>(
            "challenge", "(running 1) (passed 0) (is_running [running]) (success [passed])");
        panel->CheckLoad();
        panel->FinishLoad();
        panel->Enter();
        Run("{lessons set_lesson lesson}");
        Run("{lessons set_challenge challenge}");
    }
    void TearDown() override {
        panel->Exit();
        Interface::TearDown();
    }

    // What the script has heard in the next seconds.
    std::string Poll(double seconds) {
        for (int frame = 0; frame < seconds * 60; ++frame) {
            ClockNextFrame();
            panel->Poll();
        }
        const std::string heard = panel->Property("heard")->Str();
        panel->SetProperty("heard", DataNode(""));
        return heard;
    }

    TutorialPanel* panel;
    TutorialLesson* lesson;
    TutorialChallenge* challenge;
};

TEST_F(Tutorial, ALessonGoesFromItsIntroductionThroughTimelinesToTheChallenge) {
    EXPECT_EQ(Poll(1), "");
    panel->SetTutorialState(TutorialPanel::kEnter);
    EXPECT_EQ(Poll(1), "update begin_enter ") << "no game is there";
    panel->SetTutorialState(TutorialPanel::kLessonIntro);
    EXPECT_EQ(Poll(0.4), "end_enter intro timeline ");
    EXPECT_EQ(Poll(0.4), "one 2 ") << "arguments are evaluated when their time has come";
    EXPECT_EQ(Poll(1), "end_timeline timeline s1 end_timeline challenge ")
        << "each timeline begins with its first event";
    challenge->SetProperty("running", DataNode(0));
    challenge->SetProperty("passed", DataNode(1));
    EXPECT_EQ(Poll(0.9), "") << "the success has to last";
    EXPECT_EQ(Poll(0.2).substr(0, 13), "success next ");
}

TEST_F(Tutorial, AChallengeFailsWhenItsTimeIsOverOrItsSuccessDoesNotLast) {
    panel->SetTutorialState(TutorialPanel::kChallenge);
    EXPECT_EQ(Poll(2.9), "challenge ");
    EXPECT_EQ(Poll(0.2), "fail push ");
    EXPECT_EQ(panel->GetTutorialState(), TutorialPanel::kFailScreen);

    challenge->SetProperty("running", DataNode(0));
    challenge->SetProperty("passed", DataNode(1));
    panel->SetTutorialState(TutorialPanel::kChallenge);
    EXPECT_EQ(Poll(0.5), "challenge ");
    challenge->SetProperty("passed", DataNode(0));
    EXPECT_EQ(Poll(0.1), "fail push ");
}

TEST_F(Tutorial, AQueuedStateWaitsForTheNextStep) {
    panel->SetTutorialState(TutorialPanel::kGoingInteractive);
    panel->SetProperty("ready", DataNode(1));
    Poll(0.1);
    EXPECT_EQ(panel->GetTutorialState(), TutorialPanel::kGoingInteractive) << "nothing is queued";
    panel->SetProperty("ready", DataNode(0));
    Run("{lessons set_next_state_string script}");
    EXPECT_EQ(Poll(0.1), "");
    panel->SetProperty("ready", DataNode(1));
    EXPECT_EQ(Poll(0.1), "script ");
    EXPECT_STREQ(Run("{lessons get_next_state_string}").Str(), "invalid");
}

TEST_F(Tutorial, APauseStopsTheClockAndTheLevelsEndEverything) {
    panel->SetTutorialState(TutorialPanel::kChallenge);
    Poll(1);
    panel->SetPaused(true);
    EXPECT_EQ(Poll(10), "");
    panel->SetPaused(false);
    EXPECT_NEAR(panel->TutorialSeconds(), 1, 0.05);
    EXPECT_EQ(Poll(1.9), "");
    EXPECT_EQ(Poll(0.2), "fail push ");
    panel->SetTutorialState(TutorialPanel::kLevelOutro);
    EXPECT_EQ(Poll(1), "done ");
    EXPECT_EQ(panel->GetTutorialState(), TutorialPanel::kInvalid);
    panel->Exit();
    panel->Enter();
    panel->SetTutorialState(TutorialPanel::kLessonIntro);
    EXPECT_EQ(Poll(0.1), "intro timeline ") << "another level goes on as the first one did";
}

// While a lesson is written, its file is read anew: here from where the disc keeps it, in its compiled form.
TEST_F(Tutorial, ATimelineCanBeReadAgain) {
    TempFolder folder;
    Run("{lessons reload_timeline}");
    EXPECT_EQ(Poll(0.1), "update begin_enter ") << "a file that is not there changes nothing";

    char text[] = "(timelines ((first (0.0 hear fresh))))";
    BufStream in(text, sizeof(text) - 1, kLittleEndian);
    const DataArrayPtr source(DataReadSource(&in));
    MemStream compiled(kLittleEndian);
    DataWriteCompiled(compiled, source);
    folder.Write("lessons/gen/first.dtb", {compiled.Buffer(), size_t(compiled.Size())});
    Run("{lessons reload_level}");
    panel->SetTutorialState(TutorialPanel::kLessonIntro);
    EXPECT_EQ(Poll(0.1), "end_enter update begin_enter reloaded end_enter intro timeline fresh ");
}

// Each arrow has a companion among its target's neighbours, with the lowest number that is free.
TEST_F(Tutorial, ArrowsKeepTheirPlacesAndGoWithTheirTargets) {
    auto* const street = Make<RndDir>("street");
    RndMesh* lamps[4];
    for (int i = 0; i < 4; ++i) {
        lamps[i] = new RndMesh;
        lamps[i]->SetName(("lamp" + std::to_string(i)).c_str(), street);
    }
    const auto companions = [street] {
        std::string found;
        for (const char* name : {"callback0", "callback1", "callback2", "callback3"})
            found += street->TryFind<RndDrawCallback>(name) ? '1' : '0';
        return found;
    };
    TutorialArrows arrows;
    for (int i = 0; i < 3; ++i) arrows.PointArrow(nullptr, kArrowAbove, lamps[i], 0.1f);
    EXPECT_EQ(companions(), "1110");
    arrows.RemoveArrow(lamps[1]);
    arrows.RemoveArrow(lamps[3]); // has none
    arrows.Draw();
    arrows.Draw();
    EXPECT_EQ(companions(), "1010");
    arrows.PointArrow(nullptr, kArrowAbove, lamps[3], 0.1f);
    EXPECT_EQ(companions(), "1110");

    delete lamps[0];
    arrows.Draw();
    EXPECT_EQ(companions(), "0110");
    delete street;
    arrows.Draw();
    arrows.PointGemArrow(nullptr, kArrowAbove, 7, 9, 0.1f); // at a note that nobody has
    arrows.Draw();
}

} // namespace

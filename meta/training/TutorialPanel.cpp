#include "meta/training/TutorialPanel.h"

#include "core/DataFile.h"
#include "core/DataUtl.h"
#include "core/MakeString.h"
#include "core/Msg.h"
#include "core/Task.h"
#include "game/Game.h"
#include "game/Player.h"
#include "system/Joypad.h"

#include <algorithm>
#include <limits>

TutorialPanel* TheTutorialPanel = nullptr;

static constexpr float kNotYet = std::numeric_limits<float>::max();

// ---- States by name

// From kInvalid on
static constexpr const char* kStateNames[] = {
    "invalid",   "enter",        "level_intro", "level_outro", "lesson_intro",      "song_playing",
    "challenge", "post_success", "post_fail",   "script",      "going_interactive", "going_non_interactive",
    "timeline",  "fail_screen",
};

const char* TutorialPanel::GetTutorialStateString(TutorialState state) {
    const bool named = state >= kInvalid && state <= kFailScreen;
    return named ? kStateNames[state - kInvalid] : "";
}

TutorialPanel::TutorialState TutorialPanel::GetTutorialStateFromString(const char* name) {
    const auto found =
        std::ranges::find_if(kStateNames, [name](const char* known) { return Symbol(known) == name; });
    return found == std::end(kStateNames) ? kInvalid
                                          : static_cast<TutorialState>(found - kStateNames + kInvalid);
}

// ---- Coming and going

void TutorialPanel::Enter() {
    FindAmbientCue();
    StopAutoplayBRE();
    JoypadSubscribe(this);
    SetupJoypadMapping();
    mStopwatch.Restart();
    mSeconds = 0;
    TheTaskMgr.SetTutorialSeconds(0, false);
    TheTutorialPanel = this;
    mLevelDone = false;
    UIPanel::Enter();
}

void TutorialPanel::Exit() {
    mAmbientPlaying = false;
    mAmbientCue = nullptr;
    StopAutoplayBRE();
    JoypadUnsubscribe(this);
    mController.reset();
    mState = kInvalid;
    TheTutorialPanel = nullptr;
    mArrows.ClearAllArrows();
    UIPanel::Exit();
}

void TutorialPanel::Draw() {
    UIPanel::Draw();
    if (mState != kInvalid) mArrows.Draw();
}

void TutorialPanel::SetPaused(bool paused) {
    if (paused && mStopwatch.Running()) {
        mStopwatch.Stop();
        TheTaskMgr.SetTutorialSeconds(TheTaskMgr.TutorialSeconds(), false); // no time passes
    } else if (!paused && !mStopwatch.Running()) {
        mStopwatch.Start();
    }
    if (mVoice) mVoice->SetPaused(paused);
    PauseAmbientLoop(paused);
    UIPanel::SetPaused(paused);
}

void TutorialPanel::PollClock() {
    mSeconds = mStopwatch.SplitMs() / 1000;
    TheTaskMgr.SetTutorialSeconds(mSeconds, false);
}

void TutorialPanel::Poll() {
    if (mLevelDone) return;
    if (!Paused()) {
        PollClock();
        if (mVoice) mVoice->Poll();
        for (int lane = 0; mAutoplay.mActive && lane < kNumLanes; ++lane) PollAutoplayBRE(lane);
        PollState();
    }
    UIPanel::Poll();
}

// ---- From state to state

void TutorialPanel::SetTutorialState(TutorialState state) {
    mNextState = kInvalid;
    if (mState == kTimeline) mEvents.clear();
    Send(Message(MakeString("end_%s", GetTutorialStateString(mState))));
    mState = state;
    if (state == kEnter) Send(Message("update_lesson_data"));
    if (state == kChallenge) {
        mChallengeStart = mSeconds;
        mFirstSuccess = kNotYet;
    }
    if (state == kTimeline) BeginTimeline();
    Send(Message(MakeString("begin_%s", GetTutorialStateString(state))));
}

// A state that the script has queued takes the successor's place.
void TutorialPanel::GoOn(TutorialState successor) {
    if (successor != kInvalid) SetTutorialState(mNextState != kInvalid ? mNextState : successor);
}

void TutorialPanel::PollState() { GoOn(PollSuccessor()); }
void TutorialPanel::SkipState() { GoOn(SkipSuccessor()); }

// What the state leads to by now; kInvalid while it lasts.
TutorialPanel::TutorialState TutorialPanel::PollSuccessor() {
    const bool speaking = mVoice && mVoice->HasStream();
    switch (mState) {
    case kEnter:
        return TheGame && TheGame->IsReady() && !TheGame->IsWaiting() ? kLessonIntro : kInvalid;
    case kLevelIntro:
        return speaking ? kInvalid : kLessonIntro;
    case kLevelOutro:
        if (!speaking) FinishLevel();
        return kInvalid;
    case kLessonIntro:
        return speaking ? kInvalid : AfterIntro();
    case kChallenge:
        return JudgeChallenge();
    case kPostSuccess:
        if (!speaking) Send(Message("goto_next_lesson"));
        return kInvalid;
    case kPostFail:
        if (speaking) return kInvalid;
        Send(Message("push_fail_screen"));
        return kFailScreen;
    case kGoingInteractive:
        return OnceDone("interactive_transition_done");
    case kGoingNonInteractive:
        return OnceDone("non_interactive_transition_done");
    case kTimeline:
        PollTimeline();
        return kInvalid;
    default:
        return kInvalid;
    }
}

TutorialPanel::TutorialState TutorialPanel::SkipSuccessor() {
    switch (mState) {
    case kLevelIntro:
        return kLessonIntro;
    case kLessonIntro:
        return AfterIntro();
    case kTimeline:
    case kSongPlaying:
        return kChallenge;
    case kChallenge:
        return kPostSuccess;
    default:
        return kInvalid;
    }
}

TutorialPanel::TutorialState TutorialPanel::AfterIntro() {
    if (!mLesson) return kInvalid;
    if (const Symbol timeline = mLesson->GetTimeline(); timeline != Symbol()) {
        mTimelineName = timeline;
        return kTimeline;
    }
    return mLesson->GetSong() != Symbol() ? kSongPlaying : kInvalid;
}

void TutorialPanel::FinishLevel() {
    SetTutorialState(kInvalid);
    Send(Message("level_done"));
    mLevelDone = true;
}

// A success counts only if it lasts for the lesson's finish time.
TutorialPanel::TutorialState TutorialPanel::JudgeChallenge() {
    if (!mLesson || !mChallenge) return kInvalid;
    const Player* const player = TheGame ? TheGame->GetActivePlayer(0) : nullptr;
    const bool songGoesOn = !player || player->GetPercentComplete() < 100;
    if (mChallenge->IsRunning() && mSeconds - mChallengeStart <= mLesson->GetChallengeTimeout() && songGoesOn)
        return kInvalid;
    if (!mChallenge->Success()) return kPostFail;
    mFirstSuccess = std::min(mFirstSuccess, mSeconds);
    return mSeconds - mFirstSuccess >= mLesson->GetChallengeFinishTime() ? kPostSuccess : kInvalid;
}

// ---- Timelines

void TutorialPanel::BeginTimeline() {
    const auto reloaded = mLesson ? mReloadedTimelines.find(mLesson->Name()) : mReloadedTimelines.end();
    if (reloaded != mReloadedTimelines.end()) {
        const DataArray* const first = reloaded->second->Array(0);
        return ParseTimeline(first ? first->Array(1) : nullptr);
    }
    const DataNode timelines = Send(Message("get_timelines"));
    ParseTimeline(timelines.Array());
}

// The list's first timeline of the name that has events: ((name (seconds message ...) ...) ...)
void TutorialPanel::ParseTimeline(const DataArray* timelines) {
    mEvents.clear();
    mNextEvent = 0;
    mTimelineStart = mSeconds;
    for (int i = 0; timelines && i < timelines->Size() && mEvents.empty(); ++i) {
        const DataArray* const timeline = timelines->Array(i);
        if (!timeline || timeline->Sym(0) != mTimelineName) continue;
        for (int event = 1; event < timeline->Size(); ++event) {
            DataArray* const command = timeline->Array(event);
            if (!command) continue;
            command->AddRef();
            mEvents.push_back({command->Float(0), DataArrayPtr(command)});
        }
    }
}

// One event a frame at most. It may start another timeline, which must find its own first event.
void TutorialPanel::PollTimeline() {
    if (mNextEvent >= mEvents.size() || mSeconds - mTimelineStart < mEvents[mNextEvent].mTime) return;
    const DataArrayPtr event = mEvents[mNextEvent++].mCommand;
    const DataArrayPtr message(new DataArray(event->Size()));
    message->Node(1) = DataNode(event->Sym(1));
    {
        const DataThisScope scope(this);
        for (int i = 2; i < event->Size(); ++i) message->Node(i) = event->Value(i);
    }
    Send(message);
}

void TutorialPanel::ReloadTimeline() {
    if (!mLesson) return;
    const DataNode file = Send(Message("get_timeline_file"));
    mReloadedTimelines.erase(mLesson->Name());
    if (DataArray* const read = DataReadFile(file.Str()))
        mReloadedTimelines.insert({mLesson->Name(), DataArrayPtr(read)});
    SetTutorialState(kEnter);
}

void TutorialPanel::ReloadLevel() {
    ReloadTimeline();
    Send(Message("reload"));
}

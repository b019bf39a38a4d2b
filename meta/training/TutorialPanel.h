#pragma once
// The panel that teaches: it leads one player through a level's lessons while a song is loaded in the game.
//
// The panel keeps the order of things. A lesson has an introduction, then a timeline of commands or a song,
// then a challenge that is passed or not. Every change of state is told to the panel's script
// ("end_timeline", "begin_challenge"), which does the visible work: it says which lesson comes, plays the
// song, shows the screens. For that the panel offers it voices, faders, arrows, the player's controller and
// questions about the notes.
//
// The sources go by subject: TutorialPanel.cpp has the states and timelines, TutorialPanelServices.cpp what
// the script works with. GuitarTutorialPanel and its kin add what one instrument needs.

#include "beatmatch/BeatMatchController.h"
#include "beatmatch/BeatMatchControllerSink.h"
#include "core/DataArray.h"
#include "core/Timer.h"
#include "game/RovuUser.h"
#include "meta/training/TutorialArrow.h"
#include "meta/training/TutorialLesson.h"
#include "meta/training/VoiceMgr.h"
#include "synth/Faders.h"
#include "synth/Sfx.h"
#include "ui/UIPanel.h"

#include <array>
#include <map>
#include <memory>
#include <vector>

class GemPlayer;

class TutorialPanel : public UIPanel, public BeatMatchControllerSink {
    OBJECT_CLASS(TutorialPanel, "TutorialPanel", UIPanel);

public:
    // The numbers belong to the scripts. As a next state, kInvalid stands for none.
    enum TutorialState : int {
        kInvalid = -1,
        kEnter,
        kLevelIntro,
        kLevelOutro,
        kLessonIntro,
        kSongPlaying,
        kChallenge,
        kPostSuccess,
        kPostFail,
        kScript,
        kGoingInteractive,
        kGoingNonInteractive,
        kTimeline,
        kFailScreen,
    };
    static const char* GetTutorialStateString(TutorialState state);
    static TutorialState GetTutorialStateFromString(const char* name);

    TutorialPanel();
    ~TutorialPanel() override;

    void Load() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;
    void Poll() override;
    void Draw() override;
    void SetPaused(bool paused) override;

    // ---- The lesson

    TutorialState GetTutorialState() const { return mState; }
    void SetTutorialState(TutorialState state);
    void SetNextState(TutorialState state) { mNextState = state; }
    void SkipState(); // what is to come next, at once
    float TutorialSeconds() const { return mSeconds; }

    // ---- For the script

    LocalRovuUser* GetTutorialUser() const { return mUser; }
    BeatMatchController* GetController() const { return mController.get(); }
    bool IsLefty() const;
    void PlayVO(Symbol name);
    void EnableController();
    void DisableController();

protected:
    // What leads a singer by ear
    virtual void UpdateGuideTrack(Symbol /*song*/) {}
    virtual void PauseGuideTrack() {}
    virtual void UnpauseGuideTrack() {}
    virtual void EnableGuideTrack(int /*track*/) {}
    virtual void ModifyGuidePitch(int /*semitones*/) {}

private:
    // Of a timeline: (seconds message arguments ...)
    struct Event {
        float mTime;
        DataArrayPtr mCommand;
    };

    // ---- The lesson: TutorialPanel.cpp

    void PollClock();
    void PollState();
    TutorialState PollSuccessor();
    TutorialState SkipSuccessor();
    void GoOn(TutorialState successor);
    TutorialState AfterIntro();
    TutorialState JudgeChallenge();
    TutorialState OnceDone(const char* question) {
        return Send(Message(question)).Int() ? mNextState : kInvalid;
    }
    void FinishLevel();

    void BeginTimeline();
    void ParseTimeline(const DataArray* timelines);
    void PollTimeline();
    void ReloadTimeline();
    void ReloadLevel();

    // ---- Services: TutorialPanelServices.cpp

    void SetupJoypadMapping();
    void FindAmbientCue();
    void StartAmbientLoop();
    void StopAmbientLoop();
    void PauseAmbientLoop(bool pause);
    void FadeSong(float db, float seconds) { mSongFader->DoFade(db, seconds * 1000); }
    void StartAutoplayBRE(float maxInterval, bool drumSounds);
    void StopAutoplayBRE();
    void PollAutoplayBRE(int lane);
    void GenerateAutoplayBRETimes(int lane);
    float GetGemTime(int gem) const;
    void SetUsesHarmony(bool harmony);
    void PointArrow(ArrowDirection direction, RndTransformable* target, float distance);
    void PointGemArrow(ArrowDirection direction, int gem, int slot, float distance);

    TutorialState mState = kInvalid;
    TutorialState mNextState = kInvalid; // queued by the script, for when the panel would move on anyway
    bool mLevelDone = false;
    ObjPtr<LocalRovuUser> mUser{this};
    ObjPtr<TutorialLesson> mLesson{this};
    ObjPtr<TutorialChallenge> mChallenge{this};

    // The tutorial's clock, in seconds
    Timer mStopwatch;
    float mSeconds = 0;
    float mChallengeStart = 0;
    float mFirstSuccess = 0; // of the challenge

    std::vector<Event> mEvents; // of the present timeline
    size_t mNextEvent = 0;
    Symbol mTimelineName;
    float mTimelineStart = 0;
    std::map<Symbol, DataArrayPtr> mReloadedTimelines; // by lesson

    std::unique_ptr<VoiceMgr> mVoice; // while the panel is loaded
    std::unique_ptr<Fader> mSongFader;
    ObjPtr<Sfx> mAmbientCue{this};
    bool mAmbientPlaying = false;
    std::unique_ptr<BeatMatchController> mController; // while the panel is up
    TutorialArrows mArrows;

    // Plays a fill or an ending for the player to watch: each lane at moments of its own.
    struct AutoplayBRE {
        bool mActive = false;
        bool mDrumSounds = false;
        float mMaxInterval = 0;             // seconds from swing to swing of a lane
        std::array<float, kNumLanes> mNext; // by lane
        int mGem = 0;                       // counts the swings
    } mAutoplay;
};

extern TutorialPanel* TheTutorialPanel; // while one is up

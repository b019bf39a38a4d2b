#pragma once
// The screen that players see while their data is loaded and saved. It is pushed over another one with a
// "mode", goes through its steps, asks where something is in the way, and says "on_done" to its script, which
// pops it.
//
// At each step the script is told what to show: "update_save_game", "update_save_confirm_overwrite" and so
// on. Where that is a question, the component "option1.btn" is the first answer, and any other the second.

#include "core/ObjPtr.h"
#include "core/Timer.h"
#include "game/RovuUser.h"
#include "meta/shell/RovuScreen.h"
#include "system/Memcard.h"

#include <array>

class ButtonDownMsg;

class SaveScreen : public RovuScreen {
    OBJECT_CLASS(SaveScreen, "SaveScreen", RovuScreen);

public:
    void Enter(UIScreen* from) override;
    void Exit(UIScreen* to) override;
    bool Exiting() override { return mState == kExiting || RovuScreen::Exiting(); }
    void Poll() override;

    bool IsReasonToAutoload() const;
    bool IsReasonToAutosave() const;
    // While several consoles are on one screen, where a failure is for the next save to show; and at the end
    // of the program.
    void SaveUnseen();
    bool WouldLoseByQuitting() const;                 // as automatic saving is off, or has just failed
    const char* GetDialogTitle() const { return ""; } // its questions stand without a heading

private:
    enum Mode {
        kModeAutoload = 0,
        kModeAutosave = 1,
        kModeSave = 2,
        kModeLoad = 3,
        kModeAutosaveDisabled = 4
    };
    enum State {
        kIdle,
        kStart,
        kAutosaveNotice,
        // With the storage
        kAutoload,
        kFirstSave,
        kSave,
        kManualSave,
        kManualLoad,
        // Questions and notices
        kAutoloadCorrupt,
        kAutoloadObsolete,
        kAutoloadFuture,
        kConfirmOverwrite,
        kNoSpace,
        kNoInodes,
        kContinueWithoutSave,
        kSaveFailed,
        kLoadFailed,
        kUnknownFailure,
        kAutosaveDisabled,
        kConfirmLoad,
        kManualLoadNoFile,
        kManualLoadCorrupt,
        // The end
        kFinish, // an answer in the table below: what remains to be done in this mode
        kDone,
        kExiting,
    };
    struct Step {
        State mState;
        const char* mMessage;  // to the script
        State mFirst, mSecond; // where the answers lead
    };
    struct Outcome {
        MCResult mResult;
        State mState;
    };
    static const Step kSteps[];
    static const Outcome kSaveOutcomes[], kAutoloadOutcomes[], kManualLoadOutcomes[];
    static const Step* FindStep(State state);
    static State After(const Outcome* outcomes, MCResult result); // the last one is for all others

    // Steps
    void SetState(State state);
    void Begin();
    void BeginAutoload();
    void Finish();
    void FinishAutoload();
    void Succeed();
    void DisableAutosave();
    void OnResult(MCResult result);
    void ActOnResult(MCResult result);
    void Answer(bool first);
    void Tell(const char* message);
    bool CanSave() const;
    bool HasUnsaved() const; // what a load would undo
    bool IsSaving() const { return mState == kSave || mState == kFirstSave || mState == kManualSave; }
    bool CanBackOut() const { return mState == kConfirmLoad; }

    // Whether this is a player's first time with an instrument, or with the game
    enum FirstTime { kFirstDrum, kFirstGuitar, kFirstVocals, kFirstCalibrate, kNumFirstTimes };
    void InitFirstTimeFlags();
    void LoadFirstTimeFlags();

    void KeepConfirmation(const ButtonDownMsg& press);
    DataNode OnButtonDown(Args args);
    DataNode OnSelect();
    DataNode OnSelectDone(Args args);
    DataNode OnPadChanged();
    DataNode OnSigninChanged();

    int mMode = kModeAutoload;
    State mState = kIdle;
    Timer mStateTime;
    State mSelectedIn = kIdle; // the question that an answer was picked for
    State mQuestion = kIdle;   // that "continue without saving?" returns to
    bool mWaiting = false;     // for the storage
    bool mSavingUnseen = false;
    bool mFailedUnseen = false; // the last time
    MCResult mResult = kMCNoError;
    ObjPtr<LocalRovuUser> mUser{this};       // whose data it is; null for everybody's
    ObjPtr<LocalRovuUser> mManualUser{this}; // who asked
    bool mAutoloaded = false;
    bool mFirstAutoload = true;
    std::array<bool, kNumFirstTimes> mFirstTime{};
};

#include "meta/profile/SaveScreen.h"

#include "core/Dir.h"
#include "game/SongMgr.h"
#include "meta/profile/MemcardMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "system/JoypadMsgs.h"
#include "system/PlatformMgr.h"
#include "ui/UI.h"
#include "ui/UIMsgs.h"

#include <algorithm>

// ---- The way through it

// What each step shows, and where the answers lead. Where there is one answer, both lead there. Who merely
// wants nothing written now turns nothing off: the game goes on to save by itself if it did so before.
const SaveScreen::Step SaveScreen::kSteps[] = {
    {kAutosaveNotice, "update_autoload_autosave_warning", kAutoload, kAutoload},
    {kAutoload, "update_autoload_load", kIdle, kIdle},
    {kFirstSave, "update_save_game_nand_09", kIdle, kIdle},
    {kSave, "update_save_game", kIdle, kIdle},
    {kManualSave, "update_save_game", kIdle, kIdle},
    {kManualLoad, "update_manualload_load", kIdle, kIdle},
    {kAutoloadCorrupt, "update_autoload_corrupt", kSave, kAutosaveDisabled},
    {kAutoloadObsolete, "update_autoload_obsolete", kSave, kAutosaveDisabled},
    {kAutoloadFuture, "update_autoload_future", kSave, kAutosaveDisabled},
    {kConfirmOverwrite, "update_save_confirm_overwrite", kSave, kFinish},
    {kNoSpace, "update_save_not_enough_space_wii", kContinueWithoutSave, kIdle},
    {kNoInodes, "update_save_not_enough_inodes_wii", kContinueWithoutSave, kIdle},
    {kContinueWithoutSave, "update_confirm_continue_no_save_wii", kAutosaveDisabled, kIdle},
    {kSaveFailed, "update_save_failed", kAutosaveDisabled, kAutosaveDisabled},
    {kLoadFailed, "update_load_failed", kAutosaveDisabled, kAutosaveDisabled},
    {kUnknownFailure, "update_unknown_nand_failure", kAutosaveDisabled, kAutosaveDisabled},
    {kAutosaveDisabled, "update_autosave_disabled", kFinish, kFinish},
    {kConfirmLoad, "update_manualload_confirm_unsaved", kManualLoad, kFinish},
    {kManualLoadNoFile, "update_manualload_no_file", kFinish, kFinish},
    {kManualLoadCorrupt, "update_manualload_corrupt", kAutosaveDisabled, kAutosaveDisabled},
};

// The last line of each is for every other failure.
const SaveScreen::Outcome SaveScreen::kSaveOutcomes[] = {
    {kMCFileExists, kConfirmOverwrite}, {kMCNoSpace, kNoSpace},   {kMCNoInodes, kNoInodes},
    {kMCUnknown, kUnknownFailure},      {kMCFailed, kSaveFailed},
};
const SaveScreen::Outcome SaveScreen::kAutoloadOutcomes[] = {
    {kMCCorrupt, kAutoloadCorrupt}, {kMCNoFile, kFirstSave},  {kMCObsolete, kAutoloadObsolete},
    {kMCFuture, kAutoloadFuture},   {kMCNoSpace, kNoSpace},   {kMCNoInodes, kNoInodes},
    {kMCUnknown, kUnknownFailure},  {kMCFailed, kLoadFailed},
};
const SaveScreen::Outcome SaveScreen::kManualLoadOutcomes[] = {
    {kMCCorrupt, kManualLoadCorrupt}, {kMCNoFile, kManualLoadNoFile}, {kMCObsolete, kAutoloadObsolete},
    {kMCFuture, kAutoloadFuture},     {kMCNoSpace, kNoSpace},         {kMCNoInodes, kNoInodes},
    {kMCUnknown, kUnknownFailure},    {kMCFailed, kLoadFailed},
};

const SaveScreen::Step* SaveScreen::FindStep(State state) {
    const Step* const step = std::find_if(std::begin(kSteps), std::end(kSteps),
                                          [state](const Step& s) { return s.mState == state; });
    return step == std::end(kSteps) ? nullptr : step;
}

SaveScreen::State SaveScreen::After(const Outcome* outcomes, MCResult result) {
    while (outcomes->mResult != result && outcomes->mResult != kMCFailed) ++outcomes;
    return outcomes->mState;
}

// ---- The script's face

const Messages<SaveScreen> SaveScreen::kMessages = {
    {"is_reason_to_autoload", &SaveScreen::IsReasonToAutoload},
    {"is_reason_to_autosave", &SaveScreen::IsReasonToAutosave},
    {"save_unseen", &SaveScreen::SaveUnseen},
    {"would_lose_by_quitting", &SaveScreen::WouldLoseByQuitting},
    {"can_back_out", &SaveScreen::CanBackOut},
    {"has_loaded",
     [](SaveScreen& self) { return self.mState == kManualLoad; }}, // at "update_manualload_done"
    {"has_saved_game", [](SaveScreen&) { return TheMemcardMgr.SaveFileExists(); }},
    {"answer", [](SaveScreen& self, Args args) { self.Answer(args.Bool(0)); }}, // in a player's place
    {"set_manual_user", [](SaveScreen& self, Args args) { self.mManualUser = args.Obj<LocalRovuUser>(0); }},
    {"show_first_time_drum", [](SaveScreen& self) { return self.mFirstTime[kFirstDrum]; }},
    {"show_first_time_guitar", [](SaveScreen& self) { return self.mFirstTime[kFirstGuitar]; }},
    {"show_first_time_vocals", [](SaveScreen& self) { return self.mFirstTime[kFirstVocals]; }},
    {"show_first_time_calibrate", [](SaveScreen& self) { return self.mFirstTime[kFirstCalibrate]; }},
    {"clear_first_time_drum", [](SaveScreen& self) { self.mFirstTime[kFirstDrum] = false; }},
    {"clear_first_time_guitar", [](SaveScreen& self) { self.mFirstTime[kFirstGuitar] = false; }},
    {"clear_first_time_vocals", [](SaveScreen& self) { self.mFirstTime[kFirstVocals] = false; }},
    {"clear_first_time_calibrate", [](SaveScreen& self) { self.mFirstTime[kFirstCalibrate] = false; }},
    {"button_down", &SaveScreen::OnButtonDown},
    {"component_select", &SaveScreen::OnSelect},
    {"component_select_done", &SaveScreen::OnSelectDone},
    {"joypad_connect", &SaveScreen::OnPadChanged},
    {"signin_changed", &SaveScreen::OnSigninChanged},
    {"storage_changed", [](SaveScreen&) { return 1; }},
    {"memcard_result",
     [](SaveScreen& self, Args args) {
         self.OnResult(static_cast<MCResult>(args.Int(0)));
         return 1;
     }},
};
const Properties<SaveScreen> SaveScreen::kProperties;

void SaveScreen::Tell(const char* message) {
    const bool aboutUser = mState == kAutoloadObsolete || mState == kAutoloadFuture || mState == kConfirmLoad;
    if (!aboutUser) return void(Offer(Message(message)));
    const char* const name = mUser ? mUser->UserName() : "";
    const int player = mUser ? mUser->GetPadNum() + 1 : -1;
    Offer(Message(message, DataNode(name), DataNode(player)));
}

// ---- Coming and going

void SaveScreen::Enter(UIScreen* from) {
    ThePlatformMgr.AddSink(this, SigninChangedMsg::Type());
    ThePlatformMgr.AddSink(this, StorageChangedMsg::Type());
    const DataNode* const mode = TryProperty("mode");
    mMode = mode ? mode->Int() : kModeAutoload;
    mUser = nullptr;
    SetState(kStart);
    RovuScreen::Enter(from);
}

void SaveScreen::Exit(UIScreen* to) {
    ThePlatformMgr.RemoveSink(this, SigninChangedMsg::Type());
    ThePlatformMgr.RemoveSink(this, StorageChangedMsg::Type());
    SetState(kExiting);
    RovuScreen::Exit(to);
}

bool SaveScreen::IsReasonToAutoload() const { return !mAutoloaded || TheProfileMgr.GetNewlySignedIn(); }

// Without the players' leave nothing is written, not even the numbers of their downloads.
bool SaveScreen::IsReasonToAutosave() const {
    const Profile* const profile = TheProfileMgr.GetProfile();
    const bool mayWrite = profile && profile->GetSaveState() == kSaveStateAutosave;
    return CanSave() && mayWrite &&
           (TheProfileMgr.GetShouldAutosave() || TheProfileMgr.GlobalOptionsNeedsSave() ||
            TheSongMgr->SongCacheNeedsWrite());
}

bool SaveScreen::HasUnsaved() const {
    return TheProfileMgr.GetProfile()->IsUnsaved() || TheProfileMgr.AreGlobalOptionsDirty();
}

bool SaveScreen::WouldLoseByQuitting() const {
    const bool saves = TheProfileMgr.GetProfile()->GetSaveState() != kSaveStateNoAutosave && !mFailedUnseen;
    return CanSave() && !saves && HasUnsaved();
}

void SaveScreen::SaveUnseen() {
    if (!IsReasonToAutosave() || TheMemcardMgr.IsBusy()) return;
    mSavingUnseen = true;
    TheMemcardMgr.OnSaveGame(TheProfileMgr.GetProfile(), true);
}

bool SaveScreen::CanSave() const { return !TheProfileMgr.AreAllSongsUnlocked(); }

// ---- Steps

void SaveScreen::SetState(State state) {
    if (state == mState) return;
    mState = state;
    mStateTime.Restart();
    Profile* const profile = TheProfileMgr.GetProfile();
    if (state == kStart || state == kDone) Offer(Message("update_clear"));
    if (state == kAutosaveNotice) mAutoloaded = true;
    if (state == kAutosaveDisabled) DisableAutosave();
    if (const Step* step = FindStep(state)) Tell(step->mMessage);
    if (IsSaving()) {
        if (!CanSave()) return Finish();
        mWaiting = true;
        TheMemcardMgr.OnSaveGame(profile, state != kManualSave);
    }
    if (state == kAutoload || state == kManualLoad) {
        mWaiting = true;
        TheMemcardMgr.OnLoadGame(profile);
    }
    if (state == kDone) {
        Offer(Message("on_done"));
        TheMemcardMgr.SaveLoadAllComplete();
    }
}

void SaveScreen::Poll() {
    RovuScreen::Poll();
    constexpr float kStartMs = 250;
    constexpr float kReadableMs = 1000; // for the notice that data is being saved
    const float ms = mStateTime.SplitMs();
    if (mState == kStart && ms >= kStartMs && !mSavingUnseen) return Begin();
    if (IsSaving() && !mWaiting && ms >= kReadableMs) return ActOnResult(mResult);
    if (mState == kExiting && !mWaiting) SetState(kIdle);
}

void SaveScreen::Begin() {
    if (mMode != kModeAutoload && mMode != kModeAutosave) mUser = mManualUser.Ptr();
    switch (mMode) {
    case kModeAutoload:
        return BeginAutoload();
    case kModeAutosave:
        return SetState(IsReasonToAutosave() ? kSave : kDone);
    case kModeSave:
        return SetState(kManualSave);
    case kModeLoad:
        return SetState(HasUnsaved() ? kConfirmLoad : kManualLoad);
    case kModeAutosaveDisabled:
        return SetState(kAutosaveDisabled);
    default:
        return SetState(kDone);
    }
}

void SaveScreen::BeginAutoload() {
    InitFirstTimeFlags();
    if (!IsReasonToAutoload()) return FinishAutoload();
    SetState(mAutoloaded ? kAutoload : kAutosaveNotice);
}

void SaveScreen::Finish() {
    if (mMode == kModeAutoload) return FinishAutoload();
    if (mMode == kModeLoad) Tell("update_manualload_done");
    SetState(kDone);
}

// What the load itself has changed is saved at once; what changes during that waits for the next occasion.
void SaveScreen::FinishAutoload() {
    LoadFirstTimeFlags();
    if (mState != kSave && CanSave() && TheProfileMgr.GlobalOptionsNeedsSave()) return SetState(kSave);
    TheProfileMgr.HandleProfileLoadComplete();
    SetState(kDone);
}

static void SetSaveStates(ProfileSaveState state) {
    TheMemcardMgr.SaveLoadProfileComplete(TheProfileMgr.GetProfile(), state);
    TheProfileMgr.SetGlobalOptionsSaveState(state);
}

void SaveScreen::DisableAutosave() { SetSaveStates(kSaveStateNoAutosave); }

void SaveScreen::Succeed() {
    SetSaveStates(kSaveStateAutosave);
    Finish();
}

// ---- The storage's answers

// Saving takes its time to be read; a load goes on at once.
void SaveScreen::OnResult(MCResult result) {
    mFailedUnseen = mSavingUnseen && result != kMCNoError;
    if (std::exchange(mSavingUnseen, false)) {
        if (result == kMCNoError) SetSaveStates(kSaveStateAutosave);
        return;
    }
    mWaiting = false;
    mResult = result;
    if (mState == kAutoload || mState == kManualLoad) ActOnResult(result);
}

void SaveScreen::ActOnResult(MCResult result) {
    if (result == kMCNoError) return Succeed();
    SetState(After(IsSaving()            ? kSaveOutcomes
                   : mState == kAutoload ? kAutoloadOutcomes
                                         : kManualLoadOutcomes,
                   result));
}

// ---- The players' answers

void SaveScreen::Answer(bool first) {
    const Step* const step = FindStep(mState);
    if (!step) return; // nothing was asked
    const State next = first ? step->mFirst : step->mSecond;
    if (next == kContinueWithoutSave) mQuestion = mState;
    if (next == kFinish) return Finish();
    if (next != kIdle) return SetState(next);
    if (mState == kContinueWithoutSave) return SetState(mQuestion);
    ThePlatformMgr.WiiShutdown(kQuitDataManager); // to make room
}

DataNode SaveScreen::OnSelect() {
    mSelectedIn = mState;
    return DataNode::Unhandled();
}

DataNode SaveScreen::OnSelectDone(Args args) {
    const Step* const step = FindStep(mState);
    const bool asks = step && !IsSaving() && mState != kAutoload && mState != kManualLoad;
    if (!asks || mState != mSelectedIn) return DataNode::Unhandled();
    TheUI->BottomScreen()->Offer(Message("clear_button_press")); // of before the question
    const Yrn::Object* const component = args.Obj(0);
    Answer(component && Symbol(component->Name()) == "option1.btn");
    return 1;
}

// Whoever is in a hurry has meant the menu beneath, which gets the press once the players' data is there.
void SaveScreen::KeepConfirmation(const ButtonDownMsg& press) {
    const bool loads = mState == kStart || mState == kAutoload;
    if (mMode == kModeAutoload && loads && press.GetAction() == kActionConfirm)
        TheUI->BottomScreen()->Offer(Message("register_user_confirm", DataNode(press.GetUser())));
}

DataNode SaveScreen::OnButtonDown(Args args) {
    KeepConfirmation(ButtonDownMsg(args.Message()));
    if (mState == kStart || mState == kExiting || mState == kIdle || mState == kDone) return 1;
    if (!CanBackOut() || ButtonDownMsg(args.Message()).GetAction() != kActionCancel)
        return DataNode::Unhandled();
    SetState(kDone);
    return 1;
}

DataNode SaveScreen::OnPadChanged() {
    const bool gone = mUser && !mUser->IsJoypadConnected();
    if (CanBackOut() && gone) SetState(kDone);
    return DataNode::Unhandled();
}

// Whoever holds a controller here shares the one profile, so nobody's data goes with them.
DataNode SaveScreen::OnSigninChanged() { return 1; }

// ---- First times

void SaveScreen::InitFirstTimeFlags() {
    mFirstTime.fill(false);
    if (!mFirstAutoload) return;
    mFirstTime[kFirstCalibrate] = true;
    Yrn::Object* const splash = ObjectDir::sMainDir->FindObject("splash_panel");
    const DataNode* const last = splash ? splash->TryProperty("last_user") : nullptr;
    const auto* const user = last ? dynamic_cast<LocalRovuUser*>(last->GetObj()) : nullptr;
    const ControllerType holds = user ? user->ConnectedControllerType() : kControllerNone;
    if (holds == kControllerNone) return;
    mFirstTime[holds] = true;
    TheProfileMgr.SetPlayedBefore(holds);
}

// Who has played here before needs no introduction.
void SaveScreen::LoadFirstTimeFlags() {
    if (!std::exchange(mFirstAutoload, false)) return;
    if (!TheProfileMgr.GetPlayedBefore(kControllerNone))
        return TheProfileMgr.SetPlayedBefore(kControllerNone);
    mFirstTime[kFirstCalibrate] = false;
    for (const int controller : {kControllerDrum, kControllerGuitar, kControllerMic}) {
        mFirstTime[controller] = mFirstTime[controller] && !TheProfileMgr.GetPlayedBefore(controller);
        if (mFirstTime[controller]) TheProfileMgr.SetPlayedBefore(controller);
    }
}

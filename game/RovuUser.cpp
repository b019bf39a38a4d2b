#include "game/RovuUser.h"

#include "core/BinStream.h"
#include "core/Config.h"
#include "core/DataArray.h"
#include "game/GameHost.h"
#include "game/Player.h"
#include "game/RovuUserMgr.h"
#include "platform/PadSources.h"
#include "system/Joypad.h"
#include "system/PlatformMgr.h"

const Messages<RovuUser> RovuUser::kMessages = {
    {"get_track_sym", &RovuUser::GetTrackSym},
    {"set_track_type", [](RovuUser& user, Args args) { user.SetTrackType(args.Sym(0)); }},
    {"get_difficulty", &RovuUser::GetDifficulty},
    {"get_difficulty_sym", [](RovuUser& user) { return DifficultyToSym(user.GetDifficulty()); }},
    {"set_difficulty", [](RovuUser& user, Args args) { user.SetDifficulty(args.Sym(0)); }},
    {"get_controller_sym", &RovuUser::GetControllerSym},
    {"get_gameplay_options", [](RovuUser& user) { return user.GetGameplayOptions(); }},
    {"get_slot", &RovuUser::GetSlot},
    {"is_participating", &RovuUser::IsParticipating},
    {"get_player", &RovuUser::GetPlayer},
};
const Properties<RovuUser> RovuUser::kProperties;

const Messages<LocalRovuUser> LocalRovuUser::kMessages = {
    {"connected_controller_type", &LocalRovuUser::ConnectedControllerType},
};
const Properties<LocalRovuUser> LocalRovuUser::kProperties;
const Messages<RemoteRovuUser> RemoteRovuUser::kMessages;
const Properties<RemoteRovuUser> RemoteRovuUser::kProperties;

void RovuUser::Changed(SyncMask group) {
    if (IsLocal() && TheSession->HasUser(this)) TheSession->UpdateUserData(this, group);
}

// ---- What is played

const char* RovuUser::GetTrackIcon() const {
    static constexpr const char* kIcons[] = {"D", "B", "G", "V", ""};
    return kIcons[mTrackType];
}

void RovuUser::SetTrackType(TrackType type) {
    if (type == mTrackType) return;
    mTrackType = type;
    Changed(kSyncPart);
}

void RovuUser::SetDifficulty(Difficulty difficulty) {
    if (difficulty == mDifficulty || difficulty >= kNumDifficulties) return;
    mDifficulty = difficulty;
    Changed(kSyncPart);
}

void RovuUser::SetControllerType(ControllerType type) {
    if (type == mControllerType) return;
    mControllerType = type;
    Changed(kSyncPart);
}

void RovuUser::SetPreferredScoreType(ScoreType type) {
    if (type == mPreferredScoreType) return;
    mPreferredScoreType = type;
    Changed(kSyncPart);
}

GameplayOptions* RovuUser::GetGameplayOptions() {
    GameplayOptions* const saved = TheProfiles->GetGameplayOptions(*this);
    return saved ? saved : &mGameplayOptions;
}

// ---- The place in the band

void RovuUser::SetSlot(int slot) {
    if (slot == mSlot) return;
    mSlot = slot;
    Changed(kSyncSlot);
}

bool RovuUser::IsSittingOutFromMissingPart() const {
    return !IsParticipating() && TheRovuUserMgr->GetNumParticipants() < RovuUserMgr::kNumSlots;
}

void RovuUser::SetNetUIState(int state) {
    if (state == mNetUIState) return;
    mNetUIState = state;
    Changed(kSyncNetUIState);
}

int RovuUser::GetPad() {
    const LocalUser* local = GetLocalUser();
    return local ? local->GetPadNum() : -1;
}

void RovuUser::Reset() {
    User::Reset();
    mTrackType = kTrackNone;
    mControllerType = kControllerNone;
    mDifficulty = kDifficultyEasy;
    mPreferredScoreType = kScoreVocals;
    mSlot = -1;
    mNetUIState = 0;
    mAutoplay = mControllerLocked = mPadLost = false;
    mGameplayOptions.Reset();
}

// ---- What other machines are told

void RovuUser::SyncSave(BinStream& stream, unsigned mask) const {
    User::SyncSave(stream, mask);
    const auto byte = [](int value) { return static_cast<unsigned char>(value); };
    if (mask & kSyncPart)
        stream << byte(mTrackType) << byte(mControllerType) << byte(mDifficulty) << byte(mPreferredScoreType)
               << GetCurrentInstrumentCareerScore() << byte(GetCurrentHardcoreIconLevel());
    if (mask & kSyncNetUIState) stream << byte(mNetUIState);
    if (mask & kSyncSlot) stream << byte(mSlot);
}

void RemoteRovuUser::SyncLoad(BinStream& stream, unsigned mask) {
    RemoteUser::SyncLoad(stream, mask);
    const bool plays = GetPlayer() != nullptr; // then the part and the place stay as they are
    if (mask & kSyncPart) {
        unsigned char track, controller, difficulty, score, level;
        int career;
        stream >> track >> controller >> difficulty >> score >> career >> level;
        if (track > kTrackNone || controller > kControllerNone || difficulty >= kNumDifficulties ||
            score > kNumScoreTypes)
            return stream.SetFail();
        if (!plays) {
            mTrackType = static_cast<TrackType>(track);
            mControllerType = static_cast<ControllerType>(controller);
            mDifficulty = static_cast<Difficulty>(difficulty);
            mPreferredScoreType = static_cast<ScoreType>(score);
        }
        mCareerScore = career;
        mHardcoreIconLevel = level;
    }
    unsigned char state, slot;
    if (mask & kSyncNetUIState) {
        stream >> state;
        mNetUIState = state;
    }
    if (mask & kSyncSlot) {
        stream >> slot;
        if (!plays) mSlot = slot < RovuUserMgr::kNumSlots ? slot : -1;
    }
}

void RemoteRovuUser::Reset() {
    RovuUser::Reset();
    RemoteUser::Reset();
}

// ---- At this machine

ControllerType LocalRovuUser::ConnectedControllerType() const {
    if (!IsJoypadConnected()) return kControllerNone;
    int type = kControllerNone;
    if (const DataArray* instruments = SystemConfig("joypad", "instrument_mapping"))
        instruments->FindData(JoypadControllerTypePadNum(GetPadNum()), type);
    return static_cast<ControllerType>(type);
}

bool LocalRovuUser::CanBeAnyInstrument() const {
    return IsJoypadConnected() && PadsSource(GetPadNum()) != PadSource::Instrument;
}

void LocalRovuUser::TakeInstrument(ControllerType instrument) const {
    constexpr PadKind kKinds[] = {PadKind::Drums, PadKind::Guitar, PadKind::Plain};
    PadsSetKind(GetPadNum(), kKinds[instrument]);
}

bool LocalRovuUser::TakeUpInstrument() const {
    if (ConnectedControllerType() == mControllerType) return true;
    if (CanBeAnyInstrument() && mControllerType != kControllerNone) TakeInstrument(mControllerType);
    return false;
}

bool LocalRovuUser::CanSaveData(bool asGuestToo) const {
    return asGuestToo || !ThePlatformMgr.IsUserAGuest(this);
}

int LocalRovuUser::GetCurrentHardcoreIconLevel() const { return TheProfiles->GetHardcoreIconLevel(*this); }
int LocalRovuUser::GetCurrentInstrumentCareerScore() const { return TheProfiles->GetCareerScore(*this); }

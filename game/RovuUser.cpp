#include "game/RovuUser.h"

const Messages<RovuUser> RovuUser::kMessages = {
    {"get_track_type", &RovuUser::GetTrackType},
    {"get_track_sym", &RovuUser::GetTrackSym},
    {"set_track_type", [](RovuUser& user, Args args) { user.SetTrackType(SymToTrackType(args.Sym(0))); }},
    {"get_difficulty", &RovuUser::GetDifficulty},
    {"set_difficulty", &RovuUser::SetDifficulty},
    {"get_slot", &RovuUser::GetSlot},
    {"is_participating", &RovuUser::IsParticipating},
};
const Properties<RovuUser> RovuUser::kProperties;
const Messages<LocalRovuUser> LocalRovuUser::kMessages;
const Properties<LocalRovuUser> LocalRovuUser::kProperties;
const Messages<RemoteRovuUser> RemoteRovuUser::kMessages;
const Properties<RemoteRovuUser> RemoteRovuUser::kProperties;

void RovuUser::SetTrackType(TrackType type) {
    mTrackType = type;
    mTrackSym = TrackTypeToSym(type);
}

int RovuUser::GetPad() {
    const LocalUser* local = GetLocalUser();
    return local ? local->GetPadNum() : -1;
}

void RovuUser::Reset() {
    User::Reset();
    SetTrackType(kTrackNone);
    mDifficulty = kDifficultyEasy;
    mControllerSym = Symbol();
    mSlot = -1;
    mAutoplay = false;
}

void RemoteRovuUser::Reset() {
    RovuUser::Reset();
    RemoteUser::Reset();
}

#include "net/screens/SessionFindingPanel.h"

#include "core/Contains.h"
#include "core/Task.h"
#include "game/GameConfig.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "net/Matchmaker.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "synth/Synth.h"
#include "system/PlatformMgr.h"

#include <algorithm>

const Messages<SessionFindingPanel> SessionFindingPanel::kMessages = {
    {"set_joining_user",
     [](SessionFindingPanel& panel, Args args) { panel.SetJoiningUser(args.Obj<LocalRovuUser>(0)); }},
    {"start_building_session", &SessionFindingPanel::StartBuildingSession},
    {"set_joining_presence", [](SessionFindingPanel& panel) { panel.SetPresenceInfo(kJoining); }},
    {"set_joining_pads_from_session", &SessionFindingPanel::SetJoiningPadsFromSession},
    {"set_session_mgr_auto_join_candidates", &SessionFindingPanel::SetSessionMgrAutoJoinCandidates},

    // From the session
    {"add_local_user_result_msg",
     [](SessionFindingPanel& panel, Args args) { panel.OnSessionBuilt(args.Bool(0)); }},
    {"join_result", &SessionFindingPanel::OnJoinResult},
    {"processed_join_request", &SessionFindingPanel::OnProcessedJoinRequest},
};
const Properties<SessionFindingPanel> SessionFindingPanel::kProperties;

static constexpr float kPatience = 3; // seconds in which a search finds nothing

static constexpr const char* kUserAdded = "add_local_user_result_msg";

// Whoever holds an instrument, when nobody has said who is to go.
static LocalRovuUser* FindPlayer() {
    std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalNonParticipantsWithAnyController();
    return users.empty() ? nullptr : users.front();
}

void SessionFindingPanel::Enter() {
    UIPanel::Enter();
    TheSessionMgr->AddSink(this, kUserAdded);
    TheNetSession->AddSink(this, JoinResultMsg::Type());
    TheNetSession->AddSink(this, ProcessedJoinRequestMsg::Type());
    if (!mJoiningUser) SetJoiningUser(FindPlayer());
    Tell("check_disconnect");
    TheNetSession->IsDisabled() ? StartBuildingSession() : StartSearching();
}

void SessionFindingPanel::Poll() {
    UIPanel::Poll();
    const bool searches = TheSessionMgr->GetMatchmaker()->IsFinding() && !TheNetSession->IsBusy();
    if (searches && TheNetSession->IsLocal() && TheTaskMgr.UISeconds() > mPatienceEnds) {
        mPatienceEnds = TheTaskMgr.UISeconds() + kPatience;
        TakeOtherInstrument();
    }
    TryOtherInstrument();
}

void SessionFindingPanel::Exit() {
    mJoiningUser = nullptr;
    mNextInstrument = kControllerNone;
    mRefused.clear();
    mJoiningPads.clear();
    TheSessionMgr->GetMatchmaker()->CancelFind();
    TheSessionMgr->RemoveSink(this, kUserAdded);
    TheNetSession->RemoveSink(this, JoinResultMsg::Type());
    TheNetSession->RemoveSink(this, ProcessedJoinRequestMsg::Type());
    UIPanel::Exit();
}

bool SessionFindingPanel::Ask(const char* question) {
    const DataNode answer = Offer(Message(question));
    return answer.Type() != kDataUnhandled && answer.Int() != 0;
}

// ---- Who joins

void SessionFindingPanel::SetJoiningUser(LocalRovuUser* user) {
    mJoiningUser = user;
    if (user) mJoiningTrack = user->GetTrackType();
}

void SessionFindingPanel::SetJoiningPadsFromSession() {
    mJoiningPads.clear();
    for (const LocalRovuUser* user : TheRovuUserMgr->GetLocalParticipants())
        mJoiningPads.push_back(user->GetPadNum());
}

void SessionFindingPanel::SetSessionMgrAutoJoinCandidates() {
    std::vector<int> pads = mJoiningPads;
    std::erase_if(pads, [this](int pad) {
        return (mJoiningUser && pad == mJoiningUser->GetPadNum()) || !ThePlatformMgr.HasOnlinePrivilege(pad);
    });
    TheSessionMgr->SetPossibleAutoJoinPads(pads);
}

// ---- What the player reads

static Symbol TokenOfFailure(const SessionFindingPanel::JoinFailure& failure) {
    switch (failure.mError) {
    case kJoinNotHost:
    case kJoinHostBusy:
    case kJoinNoAnswer:
    case kJoinAlreadyThere:
    case kJoinNotConnected:
        return "finding_presence_cannot_connect";
    case kJoinNoRoom:
        return "finding_presence_no_room";
    case kJoinOtherMode:
        return "finding_presence_wrong_mode";
    case kJoinNotAuthentic:
        break;
    default:
        return Symbol();
    }
    constexpr int kNotRovuMember = 3;
    switch (failure.mCustomError) {
    case RovuNetGameData::kJoiningForbidden:
    case RovuNetGameData::kPrivate:
        return "finding_presence_no_joining_allowed";
    case RovuNetGameData::kNoRoomForInstrument:
        return TheGameMode->Has("is_rovu_arrangement") ? "finding_presence_rovu_instrument_mismatch"
                                                       : "finding_presence_h2h_instrument_mismatch";
    case kNotRovuMember:
        return "finding_presence_not_rovu_member";
    default:
        return Symbol();
    }
}

Symbol SessionFindingPanel::GetPresenceToken(PresenceInfo info, const JoinFailure* failure) {
    switch (info) {
    case kSearching:
        return "finding_presence_searching";
    case kJoinFailed:
        return failure ? TokenOfFailure(*failure) : "finding_presence_cannot_connect";
    case kJoining:
        return "finding_presence_joining";
    case kJoined:
        return "finding_presence_success";
    case kNoInstrument:
        return "finding_presence_no_instrument";
    case kNoPrivilege:
        return "finding_presence_no_multiplayer_privilege";
    case kMissingMic:
        return "finding_presence_missing_mic";
    }
    return Symbol();
}

void SessionFindingPanel::SetPresenceInfo(PresenceInfo info, const JoinFailure* failure) {
    Offer(Message("set_presence", GetPresenceToken(info, failure)));
}

void SessionFindingPanel::GiveUp(PresenceInfo problem) {
    if (Ask("manual_retry")) {
        SetPresenceInfo(problem);
        Tell("enable_retry");
    } else {
        Offer(Message("exit_due_to_error", GetPresenceToken(problem, nullptr)));
    }
}

// ---- The way to a band

void SessionFindingPanel::StartBuildingSession() {
    if (!mJoiningUser) return GiveUp(kNoInstrument);
    const ControllerType controller = mJoiningUser->ConnectedControllerType();
    if (controller == kControllerNone) return GiveUp(kNoInstrument);
    if (TheGameConfig->IsMissingMic(mJoiningUser, false)) return GiveUp(kMissingMic);
    if (!ThePlatformMgr.UserHasOnlinePrivilege(mJoiningUser) || ThePlatformMgr.IsUserAGuest(mJoiningUser))
        return GiveUp(kNoPrivilege);
    SetPresenceInfo(kSearching);
    if (TrackTypeToControllerType(mJoiningTrack) != controller)
        mJoiningTrack = ControllerTypeToTrackType(controller);
    TheSessionMgr->AddLocalUser(mJoiningUser);
}

void SessionFindingPanel::OnSessionBuilt(bool success) {
    if (!success || !mJoiningUser) return GiveUp(kJoinFailed);
    mJoiningUser->SetSlot(0);
    if (Ask("save_user_settings")) mJoiningUser->SetTrackType(mJoiningTrack);
    Ask("join_invited_session") ? JoinInvite() : StartSearching();
}

void SessionFindingPanel::StartSearching() {
    Matchmaker* matchmaker = TheSessionMgr->GetMatchmaker();
    SetPresenceInfo(kSearching);
    mPatienceEnds = TheTaskMgr.UISeconds() + kPatience;
    matchmaker->UpdateMatchmakingSettings();
    matchmaker->FindPlayers(false, Ask("force_non_leader"));
}

void SessionFindingPanel::JoinInvite() {
    TheSessionMgr->GetMatchmaker()->UpdateMatchmakingSettings();
    TheNetSession->Join(TheNet.GetSearcher()->GetLastInviteResult());
    Tell("matchmaker_update");
}

// After a failure the matchmaker goes on to the next band, if it searches.
DataNode SessionFindingPanel::OnJoinResult(Args args) {
    const JoinFailure result = {args.Int(0), args.Int(1)};
    if (result.mError == kJoinAccepted) {
        SetPresenceInfo(kJoined);
        if (!Ask("advance_when_joined")) Tell("advance");
    } else if (result.mError == kJoinNotAuthentic &&
               result.mCustomError == RovuNetGameData::kNoRoomForInstrument && TakeOtherInstrument()) {
        SetPresenceInfo(kJoining);
    } else if (Ask("manual_retry")) {
        SetPresenceInfo(kJoinFailed, &result);
        Tell("enable_retry");
    } else if (!TheSessionMgr->GetMatchmaker()->IsFinding()) { // it was an invitation
        Offer(Message("exit_due_to_error", GetPresenceToken(kJoinFailed, &result)));
    }
    return DataNode(1);
}

DataNode SessionFindingPanel::OnProcessedJoinRequest(Args args) {
    if (args.Bool(0) && Ask("advance_when_joined")) Tell("advance");
    return DataNode(1);
}

// ---- Whoever may be anything becomes what the band still lacks: all instruments are tried, each with a new
// session.

bool SessionFindingPanel::TakeOtherInstrument() {
    if (!mJoiningUser || !mJoiningUser->CanBeAnyInstrument()) return false;
    mRefused.push_back(mJoiningUser->ConnectedControllerType());
    for (const ControllerType instrument : {kControllerGuitar, kControllerDrum, kControllerMic}) {
        const bool lacksMic = instrument == kControllerMic && TheSynth->NumConnectedMics() == 0;
        if (Contains(mRefused, instrument) || lacksMic) continue;
        mNextInstrument = instrument;
        return true;
    }
    mRefused.clear(); // for the next round
    return false;
}

void SessionFindingPanel::TryOtherInstrument() {
    if (mNextInstrument == kControllerNone || !mJoiningUser) return;
    if (!TheNetSession->IsDisabled()) {
        TheSessionMgr->GetMatchmaker()->CancelFind();
        TheNetSession->Clear();
        mJoiningUser->TakeInstrument(mNextInstrument);
    } else if (mJoiningUser->ConnectedControllerType() == mNextInstrument ||
               !mJoiningUser->IsJoypadConnected()) {
        mNextInstrument = kControllerNone;
        StartBuildingSession();
    }
}

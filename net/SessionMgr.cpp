#include "net/SessionMgr.h"

#include "core/Dir.h"
#include "game/GameMode.h"
#include "game/RovuUserMgr.h"
#include "net/Matchmaker.h"
#include "net/MenuHost.h"
#include "net/NetGameData.h"
#include "net/NetSession.h"
#include "net/PlayerLists.h"
#include "system/Joypad.h"
#include "system/PlatformMgr.h"

#include <algorithm>
#include <utility>

SessionMgr* TheSessionMgr = nullptr;

const Messages<SessionMgr> SessionMgr::kMessages = {
    {"add_local_user", &SessionMgr::AddLocalUser},
    {"remove_local_user", &SessionMgr::RemoveLocalUser},
    {"update_rovu_leader", &SessionMgr::UpdateRovuLeader},
    {"get_leader_user", &SessionMgr::GetLeaderUser},
    {"has_leader_user", [](SessionMgr& manager) { return manager.GetLeaderUser() != nullptr; }},
    {"set_leader_user", &SessionMgr::SetLeaderUser},
    {"is_leader_local", [](SessionMgr&) { return IsLeaderLocal(); }},
    {"is_adding_user", &SessionMgr::IsAddingUser},
    {"is_preserving_session", &SessionMgr::IsPreservingSession},
    {"session_ready", &SessionMgr::OnSessionReady},
    {"add_user_result", &SessionMgr::OnAddUserResult},
    {"signin_changed", &SessionMgr::OnSigninChanged},
};
const Properties<SessionMgr> SessionMgr::kProperties;

SessionMgr::SessionMgr()
    : mMatchmaker(std::make_unique<Matchmaker>()), mRules(std::make_unique<RovuNetGameData>()),
      mRemotePlayers(std::make_unique<RemotePlayersProvider>()),
      mSessionPlayers(std::make_unique<SessionPlayersProvider>()) {
    TheSessionMgr = this;
    TheNetMessageFactory.Register<KickPlayerMsg>();
    SetName("session_mgr", ObjectDir::sMainDir);
}

SessionMgr::~SessionMgr() { TheSessionMgr = nullptr; }

void SessionMgr::Poll() {
    if (mSeats.Poll()) {
        mMatchmaker->UpdateMatchmakingSettings(); // the band needs others now
        TheMenus->UpdateLobby();
        TheMenus->UpdateMultiFocusScreen();
    }
    mMatchmaker->Poll();
}

DataNode SessionMgr::Unanswered(DataArray* message, bool warn) {
    const DataNode answer = mRules->Offer(message);
    return answer.Type() != kDataUnhandled ? answer : MsgSource::Unanswered(message, warn);
}

void KickPlayerMsg::Dispatch() { TheMenus->TriggerDisbandEvent(kDisbandKicked); }

// ---- What a user keeps through a new session

SessionMgr::SavePlayer SessionMgr::Save(LocalRovuUser* user) {
    const GameplayOptions* options = user->GetGameplayOptions();
    return {user,
            user->GetSlot(),
            user->GetControllerType(),
            user->GetTrackType(),
            user->GetDifficulty(),
            user->GetPreferredScoreType(),
            options->GetLefty(),
            options->GetVocalStyle(),
            user->IsAutoplay()};
}

// Controllers that cannot become another one, and singers' pads, stay what they are.
static void ApplyControllerLock(LocalRovuUser* user) {
    const int pad = user->GetPadNum();
    const Symbol type = JoypadControllerTypePadNum(pad);
    const bool locked =
        type == "wii_kvguitar" || type == "wii_kvdrums" || user->ConnectedControllerType() == kControllerMic;
    user->SetControllerLocked(locked);
    if (locked) LockWiiJoypad(pad);
}

void SessionMgr::Restore(const SavePlayer& player) {
    player.mUser->SetControllerType(player.mController);
    player.mUser->SetTrackType(player.mTrack);
    player.mUser->SetDifficulty(player.mDifficulty);
    player.mUser->SetPreferredScoreType(player.mScore);
    player.mUser->GetGameplayOptions()->SetLefty(player.mLefty);
    player.mUser->GetGameplayOptions()->SetVocalStyle(player.mVocalStyle);
    player.mUser->SetAutoplay(player.mAutoplay);
    player.mUser->SetSlot(player.mSlot);
    ApplyControllerLock(player.mUser);
}

// ---- Users come in

void SessionMgr::StartPending(const SavePlayer& player, PendingKind kind) {
    mPending = player;
    mPendingKind = kind;
    ThePlatformMgr.AddSink(this, SigninChangedMsg::Type());
    TheNetSession->AddSink(this, kind == kFurtherUser ? AddUserResultMsg::Type() : SessionReadyMsg::Type());
}

// Before anybody is told: they may add the next one at once.
SessionMgr::SavePlayer SessionMgr::TakePending() {
    ThePlatformMgr.RemoveSink(this, SigninChangedMsg::Type());
    TheNetSession->RemoveSink(this, AddUserResultMsg::Type());
    TheNetSession->RemoveSink(this, SessionReadyMsg::Type());
    return std::exchange(mPending, {});
}

void SessionMgr::TellResult(LocalRovuUser* user) { Offer(AddLocalUserResultMsg(user != nullptr, user)); }

void SessionMgr::AddLocalUser(LocalRovuUser* user) {
    const bool first = TheNetSession->NumUsers() == 0;
    if (!user || mPending.mUser || TheNetSession->HasUser(user) ||
        (!first && TheNetSession->NumOpenSlots() <= 0))
        return TellResult(nullptr);
    SavePlayer player = Save(user);
    player.mController = user->ConnectedControllerType();
    if (first) {
        StartPending(player, kFirstUser);
        TheNetSession->Reset(user, true);
        if (TheGameMode->InMode("story"))
            UpdateRovuLeader();
        else
            SetLeaderUser(user);
        Offer(Message("wait_for_session"));
        return;
    }
    StartPending(player, kFurtherUser);
    ApplyControllerLock(user);
    user->SetControllerType(player.mController);
    if (const RovuUser* host = TheRovuUserMgr->GetRovuUser(TheNetSession->GetLocalHost()))
        user->SetNetUIState(host->GetNetUIState());
    TheNetSession->AddLocalUser(user);
}

DataNode SessionMgr::OnAddUserResult(Args args) {
    if (!mPending.mUser || mPendingKind != kFurtherUser) return DataNode::Unhandled();
    const SavePlayer player = TakePending();
    const bool isIn = args.Bool(0);
    if (isIn && player.mHasGone) TheNetSession->RemoveLocalUser(player.mUser);
    TellResult(isIn && !player.mHasGone ? player.mUser : nullptr);
    return DataNode(0);
}

DataNode SessionMgr::OnSessionReady(Args args) {
    if (!mPending.mUser || mPendingKind == kFurtherUser) return DataNode::Unhandled();
    const bool rebuilt = mPendingKind == kRebuild;
    const SavePlayer player = TakePending();
    const std::vector<SavePlayer> others = std::exchange(mSavedPlayers, {});
    if (!args.Bool(0)) {
        TellResult(nullptr);
        return DataNode(0);
    }
    Restore(player);
    for (const SavePlayer& other : others) {
        TheNetSession->AddLocalUser(other.mUser);
        Restore(other);
    }
    if (TheGameMode->InMode("story"))
        UpdateRovuLeader();
    else
        SetLeaderUser(player.mUser);
    if (rebuilt)
        TheMenus->UpdateLobby();
    else
        TellResult(player.mUser);
    Export(Message("session_ready_complete_msg", static_cast<Yrn::Object*>(player.mUser)), true);
    return DataNode(0);
}

// Unplugging a controller signs its user out. Whoever waits for the session learns that it won't come, and
// those who are left get one of their own.
DataNode SessionMgr::OnSigninChanged(Args args) {
    if (!mPending.mUser) return DataNode::Unhandled();
    const auto isGone = [signedIn = args.Int(0), changed = args.Int(1)](const SavePlayer& player) {
        const int pad = player.mUser->GetPadNum();
        return (changed >> pad & 1) ? !(signedIn >> pad & 1) : player.mHasGone;
    };
    std::erase_if(mSavedPlayers, isGone);
    mPending.mHasGone = isGone(mPending);
    if (!mPending.mHasGone || mPendingKind == kFurtherUser) return DataNode(0);
    TakePending();
    std::vector<SavePlayer> others = std::exchange(mSavedPlayers, {});
    const SavePlayer host = TakeNewHost(others, mLeader);
    if (host.mUser) {
        Rebuild(host, std::move(others));
    } else {
        TheNetSession->Clear();
        TellResult(nullptr);
    }
    return DataNode(0);
}

// ---- Users leave

void SessionMgr::RemoveLocalUser(LocalRovuUser* user) {
    if (!user) return;
    const bool isLeader = user == mLeader;
    const bool isHost = TheNetSession->GetLocalHost() == user;
    if (isLeader || isHost) mMatchmaker->CancelFind();
    UnlockWiiJoypad(user->GetPadNum());
    if (!isHost) {
        std::erase_if(mSavedPlayers, [user](const SavePlayer& saved) { return saved.mUser == user; });
        if (isLeader) ClearLeader();
        TheNetSession->RemoveLocalUser(user);
        if (isLeader && TheNetSession->IsLocal())
            SetLeaderUser(TheRovuUserMgr->GetRovuUser(TheNetSession->GetLocalHost()));
        return;
    }

    // The session ends with the user who holds it. The others get a new one.
    const bool leaderIsRemote = mLeader && !mLeader->IsLocal();
    if (leaderIsRemote && TheGameMode->InMode("story")) TheMenus->TriggerDisbandEvent(kDisbandStoryHostLeft);
    std::vector<SavePlayer> others = SaveOthers(user);
    const SavePlayer host = TakeNewHost(others, mLeader);
    if (mPending.mUser) TakePending();
    mSavedPlayers.clear();
    if (host.mUser && !TheMenus->HasActiveTransitionEvent()) {
        mIsBandKept = TheNetSession->IsLocal();
        Rebuild(host, std::move(others));
        mIsBandKept = false;
    } else {
        TheNetSession->Clear();
    }
}

void SessionMgr::Rebuild(const SavePlayer& host, std::vector<SavePlayer> others) {
    TheNetSession->Clear();
    mSavedPlayers = std::move(others);
    StartPending(host, kRebuild);
    TheNetSession->Reset(host.mUser, true);
}

void SessionMgr::StartBand(const std::vector<LocalRovuUser*>& users) {
    if (users.empty() || mPending.mUser) return;
    std::vector<SavePlayer> others;
    for (LocalRovuUser* user : users) others.push_back(Save(user));
    const SavePlayer host = TakeNewHost(others, users.front());
    if (host.mUser) Rebuild(host, std::move(others));
}

std::vector<SessionMgr::SavePlayer> SessionMgr::SaveOthers(const LocalRovuUser* leaving) const {
    std::vector<SavePlayer> others = mSavedPlayers; // who still waits for the session before
    std::vector<LocalUser*> users;
    TheNetSession->GetLocalUserList(users);
    for (LocalUser* user : users)
        if (user != leaving) others.push_back(Save(TheRovuUserMgr->GetLocalRovuUser(user)));
    return others;
}

// The leader if possible. Some modes want no guest; with nobody else there is no new session.
SessionMgr::SavePlayer SessionMgr::TakeNewHost(std::vector<SavePlayer>& players, const RovuUser* leader) {
    const bool noGuest = TheGameMode->Has("guest_not_first");
    auto host = players.end();
    if (!TheGameMode->InMode("story"))
        host = std::find_if(players.begin(), players.end(),
                            [leader](const SavePlayer& player) { return player.mUser == leader; });
    if (host == players.end())
        host = std::find_if(players.begin(), players.end(), [noGuest](const SavePlayer& player) {
            return !noGuest || !ThePlatformMgr.IsUserAGuest(player.mUser);
        });
    if (host == players.end()) return {};
    const SavePlayer taken = *host;
    players.erase(host);
    return taken;
}

// ---- The leader

void SessionMgr::SetLeaderUser(RovuUser* user) {
    if (user == mLeader) return;
    const bool handsOver = user && !user->IsLocal() && IsLeaderLocal();
    mLeader = user;
    if (handsOver) mSeats.HandOver();
}

void SessionMgr::SetLeader(const UserGuid& user) {
    SetLeaderUser(user.IsNull() ? nullptr : TheRovuUserMgr->TryGetRovuUser(user));
}

void SessionMgr::UpdateRovuLeader() {
    if (!TheGameMode->InMode("story") || !TheGameMode->Has("choose_leader_from_rovu") ||
        TheNetSession->IsDisabled() || !TheNetSession->IsLocal())
        return;
    if (!mLeader || !TheNetSession->HasUser(mLeader))
        SetLeaderUser(TheRovuUserMgr->GetRovuUser(TheNetSession->GetLocalHost()));
}

bool IsLeaderLocal() {
    RovuUser* leader = TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
    return leader ? leader->IsLocal() : !TheNetSession || TheNetSession->IsLocal();
}

#include "net/SyncGameStartPanel.h"

#include "core/Contains.h"
#include "game/Game.h"
#include "game/RovuUserMgr.h"
#include "net/MenuHost.h"
#include "net/NetSession.h"
#include "net/NetSync.h"
#include "net/SessionMgr.h"

SyncGameStartPanel* TheSyncGameStartPanel = nullptr;

const Messages<SyncGameStartPanel> SyncGameStartPanel::kMessages = {
    {"start_sync", [](SyncGameStartPanel& panel) { panel.StartSync(false); }},
    {"start_sync_with_external_block", [](SyncGameStartPanel& panel) { panel.StartSync(true); }},
    {"clear_external_block", [](SyncGameStartPanel& panel) { panel.mExternalBlock = false; }},
    {"is_synced", &SyncGameStartPanel::IsSynced},
    {"sync_start_game",
     [](SyncGameStartPanel& panel) {
         panel.mState = kSynced;
         return 1;
     }},
    {"remote_user_left", &SyncGameStartPanel::OnRemoteUserLeft},
};
const Properties<SyncGameStartPanel> SyncGameStartPanel::kProperties;

SyncGameStartPanel::SyncGameStartPanel() {
    TheSyncGameStartPanel = this;
    if (!TheNetSession) return;
    TheNetSession->AddSink(this, SyncStartGameMsg::Type());
    TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
}

SyncGameStartPanel::~SyncGameStartPanel() {
    if (TheSyncGameStartPanel == this) TheSyncGameStartPanel = nullptr;
}

void SyncGameStartPanel::StartSync(bool externalBlock) {
    mExternalBlock = externalBlock;
    mState = kNotStarted;
}

void SyncGameStartPanel::Load() {
    UIPanel::Load();
    StartSync(false);
}

bool SyncGameStartPanel::IsLoaded() { return UIPanel::IsLoaded() && IsSynced(); }

bool SyncGameStartPanel::IsSynced() {
    const bool isCalledAway = TheNetSync && TheNetSync->HasPendingScreen(); // by a leader who has turned back
    if (TheMenus->HasActiveTransitionEvent() || isCalledAway) return true;  // no song will start
    // A song that is there, and that nobody else has to load, starts without losing frames.
    for (State before = kSynced; before != mState;) {
        before = mState;
        Advance();
    }
    if (mState == kReported && ++mPollsSinceReport >= kPollsBetweenReports) ReportReady();
    if (mState == kReported && !mWaitingUsers.empty())
        TheNetSession->LosePatience(mWaitingUsers.front()->StationID(), mSinceReady);
    return mState == kSynced;
}

void SyncGameStartPanel::Advance() {
    if (mState == kNotStarted) {
        ListWaitingUsers();
    } else if (mState == kLoading) {
        // A song that cannot be played holds nobody up.
        if (TheGame && (TheGame->IsReady() || TheGame->Failed())) mState = kReady;
    } else if (mState == kReady && !mExternalBlock) {
        mState = kReported;
        mSinceReady.Restart();
        ReportReady();
    } else if (mState == kStarting && TheNetSession->GetState() < NetSession::kArbitrating) {
        TheNetSession->StartGame(); // the session was busy, or the countdown has been ended
    }
}

void SyncGameStartPanel::ListWaitingUsers() {
    mState = kLoading;
    mWaitingUsers.clear();
    if (IsLeaderLocal()) TheNetSession->GetUserList(mWaitingUsers);
}

void SyncGameStartPanel::ReportReady() {
    mPollsSinceReport = 0;
    const std::vector<LocalRovuUser*> users = TheRovuUserMgr->GetLocalRovuUsersInSession();
    const std::vector<RovuUser*> ready(users.begin(), users.end());
    if (IsLeaderLocal())
        SetUsersReady(ready);
    else
        TheNetSession->SendMsg(TheSessionMgr->GetLeaderUser(), StartGameReadyMsg(ready), kPacketReliable);
}

void SyncGameStartPanel::SetUsersReady(const std::vector<RovuUser*>& users) {
    if (mState == kNotStarted) ListWaitingUsers();
    const size_t ready =
        std::erase_if(mWaitingUsers, [&users](const User* waiting) { return Contains(users, waiting); });
    if (ready > 0) CheckAllSynced();
}

void SyncGameStartPanel::CheckAllSynced() {
    if (!mWaitingUsers.empty() || mState == kNotStarted) return;
    mState = kStarting;
    TheNetSession->StartGame();
}

DataNode SyncGameStartPanel::OnRemoteUserLeft(Args args) {
    if (IsLeaderLocal() && mState != kStarting && mState != kSynced) SetUsersReady({args.Obj<RovuUser>(0)});
    return DataNode(1);
}

// ---- The report

StartGameReadyMsg::StartGameReadyMsg(const std::vector<RovuUser*>& users) {
    for (const RovuUser* user : users) mUsers.push_back(user->GetUserGuid());
}

void StartGameReadyMsg::Dispatch() {
    if (!TheSyncGameStartPanel || !IsLeaderLocal()) return;
    std::vector<RovuUser*> users;
    for (const UserGuid& id : mUsers) users.push_back(TheRovuUserMgr->TryGetRovuUser(id));
    TheSyncGameStartPanel->SetUsersReady(users);
}

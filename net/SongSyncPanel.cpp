#include "net/SongSyncPanel.h"

#include "core/Contains.h"
#include "game/ContentMgr.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "net/GameMessages.h"
#include "net/MenuHost.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"

SongSyncPanel* SongSyncPanel::sInstance = nullptr;

const Messages<SongSyncPanel> SongSyncPanel::kMessages = {
    {"remote_user_left", &SongSyncPanel::OnRemoteUserLeft},
};
const Properties<SongSyncPanel> SongSyncPanel::kProperties;

SongSyncPanel::~SongSyncPanel() {
    if (sInstance == this) sInstance = nullptr;
}

void SongSyncPanel::Load() {
    UIPanel::Load();
    TheContentMgr->StartRefresh();
    TheMenus->AllowContentLoadingPanel(true);
    TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
    // Whoever has just left may still have a seat, but sends nothing any more.
    for (RovuUser* user : TheRovuUserMgr->GetRovuUsersInSession())
        if (!user->IsLocal()) mWaitingUsers.push_back(user);
}

void SongSyncPanel::FinishLoad() {
    UIPanel::FinishLoad();
    TheMenus->AllowContentLoadingPanel(false);
}

void SongSyncPanel::Unload() {
    if (TheNetSession) TheNetSession->RemoveSink(this, RemoteUserLeftMsg::Type());
    mReported = mReady = mDone = false;
    mWaitingUsers.clear();
    UIPanel::Unload();
}

bool SongSyncPanel::IsLoaded() {
    if (!TheContentMgr->RefreshDone()) return false;
    if (!mReported) Report();
    if (mReported && !mWaitingUsers.empty())
        TheNetSession->LosePatience(mWaitingUsers.front()->StationID(), mSinceReport);
    return mDone && UIPanel::IsLoaded();
}

void SongSyncPanel::Report() {
    if (IsLeaderLocal()) {
        TheSongMgr->ResetSharedSongs();
        TheNetSession->SendMsgToAll(ReadyForSongsMsg(), kPacketReliable);
        mReported = true;
        mSinceReport.Restart();
        CheckForAdvance();
    } else if (mReady) {
        TheSongMgr->SendSongsToLeader();
        mReported = true;
    }
}

void SongSyncPanel::CheckForAdvance() {
    if (!mWaitingUsers.empty() || !TheContentMgr->RefreshDone()) return;
    TheSongMgr->SendSharedSongList();
    mDone = true;
}

// ---- From other consoles

void SongSyncPanel::ReadyForSongs() { mReady = true; }
void SongSyncPanel::SyncedSongs() { mDone = true; }

void SongSyncPanel::ProcessedSongs(const std::vector<UserGuid>& users) {
    std::erase_if(mWaitingUsers,
                  [&users](const User* waiting) { return Contains(users, waiting->GetUserGuid()); });
    CheckForAdvance();
}

DataNode SongSyncPanel::OnRemoteUserLeft(Args args) {
    const User* user = args.Obj<User>(0);
    const bool wasWaitedFor = std::erase(mWaitingUsers, user) > 0;
    if (IsLeaderLocal()) {
        if (wasWaitedFor) CheckForAdvance();
    } else if (user == TheSessionMgr->GetLeaderUser()) {
        mReported = mDone = true; // with what this console has
    }
    return DataNode(1);
}

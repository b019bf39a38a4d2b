#include "net/PlayerLists.h"

#include "core/Dir.h"
#include "game/RovuUserMgr.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"
#include "render/Dir.h"
#include "system/PlatformMgr.h"
#include "ui/UILabel.h"
#include "ui/UIListLabel.h"
#include "ui/UIListMesh.h"

#include <algorithm>

const Messages<RemotePlayersProvider> RemotePlayersProvider::kMessages = {
    {"kick_player", &RemotePlayersProvider::KickPlayer},
    {"toggle_mute_status", &RemotePlayersProvider::ToggleMuteStatus},
    {"set_show_mute_status",
     [](RemotePlayersProvider& provider, Args args) { provider.mShowMuteStatus = args.Bool(0); }},
    {"cleanup", &RemotePlayersProvider::CleanUp},
    {"refresh_player_list", &RemotePlayersProvider::RefreshUserList},
    {"get_size", &RemotePlayersProvider::NumData},
    {"get_name",
     [](RemotePlayersProvider& provider, Args args) {
         const int row = args.Int(0);
         return row >= 0 && row < provider.NumData() ? provider.mUsers[row]->UserName() : "";
     }},
    {"remote_user_left", &RemotePlayersProvider::RefreshUserList},
};
const Properties<RemotePlayersProvider> RemotePlayersProvider::kProperties;

const Messages<SessionPlayersProvider> SessionPlayersProvider::kMessages = {
    {"show_gamercard", [](SessionPlayersProvider&) {}}, // there are none
    {"cleanup", [](SessionPlayersProvider& provider) { provider.mUsers.clear(); }},
    {"refresh_player_list", &SessionPlayersProvider::RefreshUserList},
    {"remote_user_left", &SessionPlayersProvider::RefreshUserList},
};
const Properties<SessionPlayersProvider> SessionPlayersProvider::kProperties;

// Names are other people's words, never a token or a format.
static void ShowName(const std::vector<RovuUser*>& users, int row, UILabel* label) {
    const bool exists = row >= 0 && row < static_cast<int>(users.size());
    label->SetDisplayText(exists ? users[row]->UserName() : "", true);
}

// ---- Players at other consoles

RemotePlayersProvider::RemotePlayersProvider() {
    SetName("remote_players_provider", ObjectDir::sMainDir);
    TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
}

RemotePlayersProvider::~RemotePlayersProvider() {
    if (TheNetSession) TheNetSession->RemoveSink(this, RemoteUserLeftMsg::Type());
}

void RemotePlayersProvider::CleanUp() {
    mUsers.clear();
    mShowMuteStatus = false;
}

void RemotePlayersProvider::RefreshUserList() {
    mUsers = TheRovuUserMgr->GetRovuUsersInSession();
    std::erase_if(mUsers, [](RovuUser* user) { return user->IsLocal(); });
}

void RemotePlayersProvider::KickPlayer(int row) {
    if (row >= 0 && row < NumData()) TheNetSession->SendAway(mUsers[row]->StationID());
}

void RemotePlayersProvider::InitData(RndDir* scene) {
    mChecked = scene->TryFind<RndMat>("checked.mat");
    mUnchecked = scene->TryFind<RndMat>("unchecked.mat");
    RefreshUserList();
}

void RemotePlayersProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (slot->Matches("name"))
        ShowName(mUsers, data, label);
    else
        label->SetTextToken(Symbol());
}

RndMat* RemotePlayersProvider::Mat(int, int data, UIListMesh* slot) const {
    if (!slot->Matches("check")) return slot->DefaultMat();
    if (!mShowMuteStatus) return nullptr;
    return IsMuted(data) ? mChecked : mUnchecked;
}

// ---- Everybody

SessionPlayersProvider::SessionPlayersProvider() {
    SetName("session_players_provider", ObjectDir::sMainDir);
    TheNetSession->AddSink(this, RemoteUserLeftMsg::Type());
}

SessionPlayersProvider::~SessionPlayersProvider() {
    if (TheNetSession) TheNetSession->RemoveSink(this, RemoteUserLeftMsg::Type());
}

void SessionPlayersProvider::RefreshUserList() {
    mUsers = TheRovuUserMgr->GetRovuUsers();
    std::erase_if(mUsers, [](RovuUser* user) {
        // Whoever left at another console still has a place for a moment, or until the song is over.
        const bool playsHere = user->IsLocal() && user->IsParticipating();
        return !(TheNetSession->HasUser(user) || playsHere) ||
               ThePlatformMgr.IsGuestOnlineID(&user->GetOnlineID());
    });
}

void SessionPlayersProvider::Text(int, int data, UIListLabel* slot, UILabel* label) const {
    if (slot->Matches("name")) ShowName(mUsers, data, label);
}

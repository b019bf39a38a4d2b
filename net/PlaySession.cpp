#include "net/PlaySession.h"

#include "game/Player.h"
#include "net/GameMessages.h"
#include "net/NetSession.h"
#include "net/SessionMgr.h"

bool PlaySession::IsLocal() const { return TheNetSession->IsLocal(); }
bool PlaySession::IsInGame() const { return TheNetSession->IsInGame(); }
bool PlaySession::HasUser(const User* user) const { return TheNetSession->HasUser(user); }
RovuUser* PlaySession::GetLeaderUser() const {
    return TheSessionMgr ? TheSessionMgr->GetLeaderUser() : nullptr;
}
void PlaySession::SetInvitesAllowed(bool allowed) { TheNetSession->SetInvitesAllowed(allowed); }
MsgSource* PlaySession::GetSource() const { return TheNetSession; }
void PlaySession::UpdateUserData(User* user, unsigned groups) { TheNetSession->UpdateUserData(user, groups); }

bool PlaySession::EndGame(int result) {
    const bool inGame = TheNetSession->IsInGame();
    TheNetSession->EndGame(result, false);
    return inGame;
}

void PlaySession::SetUserTrackType(RovuUser* remote, Symbol track) {
    if (remote) TheNetSession->SendMsg(remote, SetUserTrackTypeMsg(remote, track), kPacketReliable);
}

void PlaySession::SetUserDifficulty(RovuUser* remote, Symbol difficulty) {
    if (remote) TheNetSession->SendMsg(remote, SetUserDifficultyMsg(remote, difficulty), kPacketReliable);
}

// The copy of a remote user changes at once, so that nobody asks twice.
void PlaySession::ReassignUserTrackType(RovuUser* user, TrackType track) {
    if (!user) return;
    ReassignUserTrackTypeMsg message(user, track);
    if (user->IsLocal()) return message.Dispatch();
    TheNetSession->SendMsg(user, message, kPacketReliable);
    user->SetTrackType(track);
}

void PlaySession::SendDuelTracks() { TheNetSession->SendMsgToAll(H2HSetTrackTypesMsg(), kPacketReliable); }

// The copies of other consoles' players say nothing.
void PlaySession::SendGameplay(User* to, const RovuUser& player, bool reliable, int opcode, int a, int b,
                               int c) {
    if (!player.GetPlayer() || player.GetPlayer()->IsNet()) return;
    const PlayerGameplayMsg message(&player, opcode, a, b, c);
    const PacketType type = reliable ? kPacketReliable : kPacketUnreliable;
    if (to)
        TheNetSession->SendMsg(to, message, type);
    else
        TheNetSession->SendMsgToAll(message, type);
}

void PlaySession::SendSongsToLeader(const std::vector<Symbol>& own) {
    std::vector<LocalUser*> users;
    TheNetSession->GetLocalUserList(users);
    std::vector<UserGuid> ids;
    for (const LocalUser* user : users) ids.push_back(user->GetUserGuid());
    TheNetSession->SendMsg(GetLeaderUser(), LocalSongsMsg(ids, own), kPacketReliable);
}

void PlaySession::SendSharedSongs(const std::vector<Symbol>& shared) {
    if (!TheNetSession->IsLocal()) TheNetSession->SendMsgToAll(SharedSongsMsg(shared), kPacketReliable);
}

void PlaySession::SendStats(const RovuUser& player, int score, const Stats& stats) {
    TheNetSession->SendMsgToAll(PlayerStatsMsg(&player, score, stats), kPacketReliable);
}

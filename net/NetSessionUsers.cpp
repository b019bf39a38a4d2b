// Who takes part: users of this console, those who join with theirs, and those who leave.

#include "core/Contains.h"
#include "game/RovuUserMgr.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "net/NetLink.h"
#include "net/NetMessenger.h"
#include "net/NetSession.h"
#include "net/SessionMessages.h"
#include "net/SessionMgr.h"
#include "net/SyncMessages.h"

#include <algorithm>

// ---- The list

bool NetSession::HasUser(const User* user) const { return mState != kNone && Contains(mUsers, user); }

void NetSession::GetUserList(std::vector<User*>& users) const {
    users.insert(users.end(), mUsers.begin(), mUsers.end());
}

void NetSession::GetLocalUserList(std::vector<LocalUser*>& users) const {
    for (User* user : mUsers)
        if (LocalUser* local = user->GetLocalUser()) users.push_back(local);
}

int NetSession::NumOpenSlots() const {
    const NetGameData* rules = TheNet.GetGameData();
    return rules ? rules->GetNumPlayersAllowed() - NumUsers() : 0;
}

void NetSession::AddLocalToSession(LocalUser* user) {
    user->UpdateOnlineID();
    user->SetStationID(TheNetLink->LocalStation());
    if (!Contains(mUsers, user)) mUsers.push_back(user);
}

void NetSession::RemoveFromSession(const User* user) { std::erase(mUsers, user); }

// ---- Users of this console

void NetSession::AddLocalUser(LocalUser* user) {
    if (!user || IsBusy() || IsDisabled() || HasUser(user)) return Tell(AddUserResultMsg(false));
    user->SetStationID(TheNetLink->LocalStation());
    user->UpdateOnlineID();
    if (!IsHost()) {
        SetState(kAddingUser);
        mUserToAdd = user;
        mDeadline = mJoinTimer.Ms() + static_cast<float>(mJoinWaitMs);
        return SendToHost(AddUserRequestMsg(user));
    }
    AddLocalToSession(user);
    SendMsgToAll(NewUserMsg(user), kPacketReliable);
    Tell(AddUserResultMsg(true));
}

void NetSession::OnMsg(const AddUserResponseMsg& response) {
    if (mState != kAddingUser) return;
    if (response.mAccepted && response.mUser != mUserToAdd->GetUserGuid())
        return; // nobody asked for that one
    if (response.mAccepted) AddLocalToSession(mUserToAdd);
    SetState(kInSession);
    Tell(AddUserResultMsg(response.mAccepted));
}

void NetSession::RemoveLocalUser(LocalUser* user) {
    if (!user) return;
    RemoveFromSession(user);
    if (mState != kNone) SendToHostOrClients(UserLeftMsg(user));
    user->Reset();
}

void NetSession::UpdateUserData(User* user, unsigned dirtyMask) {
    if (mState != kNone && !IsJoining() && TheNetLink->HasSession())
        SendToHostOrClients(UpdateUserDataMsg(user, dirtyMask));
}

// ---- Users of other consoles. Each takes one of a fixed number of remote users; those without an id are
// free.

bool NetSession::IsNewUser(const UserGuid& id) const { return !id.IsNull() && !TheUserMgr->TryGetUser(id); }

static void Free(RemoteUser* user) {
    user->Reset();
    user->SetUserGuid(gNullUserGuid);
}

// Lets in all or none. Without a station the users' own data says where they play.
std::vector<RemoteUser*> NetSession::TakeIn(const std::vector<Newcomer>& newcomers,
                                            std::optional<unsigned> station) {
    std::vector<RemoteUser*> users;
    TheUserMgr->GetRemoteUsers(users);
    std::erase_if(users, [](const RemoteUser* user) { return !user->GetUserGuid().IsNull(); });
    if (users.size() < newcomers.size()) return {};
    users.resize(newcomers.size());
    bool complete = true;
    for (size_t i = 0; i < users.size(); ++i) {
        NetBlock::Reader data(newcomers[i].mData);
        users[i]->SetUserGuid(newcomers[i].mID);
        users[i]->SyncLoad(data, kWholeUser);
        if (station) users[i]->SetStationID(*station);
        complete &= !data.Fail();
    }
    if (!complete) {
        std::for_each(users.begin(), users.end(), Free);
        return {};
    }
    mUsers.insert(mUsers.end(), users.begin(), users.end());
    return users;
}

void NetSession::Welcome(const std::vector<RemoteUser*>& users) {
    for (RemoteUser* user : users) {
        if (IsHost()) SendToAllClientsExcept(NewUserMsg(user), kPacketReliable, user->StationID());
        Tell(NewRemoteUserMsg(user));
    }
}

void NetSession::OnMsg(const NewUserMsg& message) {
    if (IsDisabled() || IsJoining() || !IsNewUser(message.mUser.mID)) return;
    Welcome(TakeIn({message.mUser}, std::nullopt));
}

void NetSession::OnMsg(const UpdateUserDataMsg& message) {
    User* user = TheUserMgr->TryGetUser(message.mUser);
    RemoteUser* remote = user && HasUser(user) ? user->GetRemoteUser() : nullptr;
    if (!remote) return;
    const unsigned station = remote->StationID(); // is no matter of the user's
    NetBlock::Reader data(message.mData);
    remote->SyncLoad(data, message.mMask);
    remote->SetStationID(station);
    if (data.Fail()) return;
    if (IsHost()) SendToAllClientsExcept(message, kPacketReliable, station);
    Tell(RemoteUserUpdatedMsg(remote));
}

void NetSession::ProcessUserLeftMsg(const UserGuid& id) {
    User* user = TheUserMgr->TryGetUser(id);
    if (!user || user->IsLocal() || !Contains(mUsers, user)) return;
    Tell(RemovingRemoteUserMsg(user));
    const UserLeftMsg message(user);
    RemoveFromSession(user);
    if (IsHost()) SendToAllClientsExcept(message, kPacketReliable, user->StationID());
    Tell(RemoteUserLeftMsg(user));
    FreeDepartedUsers();
}

// A user who left during a song keeps the player until the song is gone.
void NetSession::FreeDepartedUsers() const {
    if (!TheRovuUserMgr) return;
    for (RemoteRovuUser* user : TheRovuUserMgr->GetRemoteRovuUsers())
        if (!user->GetUserGuid().IsNull() && !user->GetPlayer() && !Contains(mUsers, user)) Free(user);
}

void NetSession::RemoveClient(unsigned station) {
    TheNetLink->FlushStation(station);
    for (const User* user : std::vector<User*>(mUsers))
        if (user->StationID() == station) ProcessUserLeftMsg(user->GetUserGuid());
    SetDoneArbitrating(station);
}

void NetSession::SendAway(unsigned station) {
    TheNetMessenger.DeliverMsg(station, KickPlayerMsg(), kPacketReliable);
    if (IsHost()) RemoveClient(station);
}

// Nothing else ends such a wait, and nobody's keys do anything meanwhile.
void NetSession::LosePatience(unsigned station, Timer& sinceReady) {
    constexpr float kPatienceMs = 60000; // no console that is merely slow needs that long
    if (IsHost() && sinceReady.SplitMs() > kPatienceMs) SendAway(station);
}

void NetSession::RemoveRemoteUsers() {
    for (const User* user : std::vector<User*>(mUsers)) ProcessUserLeftMsg(user->GetUserGuid());
}

// ---- Joining: the host's side

NetSession::JoinVerdict NetSession::CheckJoinable(const std::vector<Newcomer>& newcomers,
                                                  const NetBlock& authentication) const {
    if (!IsHost()) return {kJoinNotHost};
    if (IsBusy() && mState != kAskingToJoin) return {kJoinHostBusy};
    const int joining = static_cast<int>(newcomers.size());
    if (joining == 0 || NumOpenSlots() < joining) return {kJoinNoRoom};
    for (auto user = newcomers.begin(); user != newcomers.end(); ++user) {
        const bool twice = std::any_of(newcomers.begin(), user,
                                       [user](const Newcomer& other) { return other.mID == user->mID; });
        if (twice || !IsNewUser(user->mID)) return {kJoinUserIsMember};
    }
    JoinVerdict verdict;
    NetBlock::Reader declared(authentication);
    if (!TheNet.GetGameData()->AuthenticateJoin(declared, joining, verdict.mCustomError))
        verdict.mError = kJoinNotAuthentic;
    return verdict;
}

bool NetSession::OnMsg(const JoinRequestMsg& request) {
    if (IsJoining()) return false; // unanswered: the joiner will find somebody else
    const unsigned joiner = TheNetMessenger.LastSender();
    JoinVerdict verdict = CheckJoinable(request.mUsers, request.mAuthentication);
    if (verdict.mError == kJoinAccepted && request.mModeID != mSettings.ModeID()) verdict = {kJoinOtherMode};
    std::vector<RemoteUser*> users;
    if (verdict.mError == kJoinAccepted) users = TakeIn(request.mUsers, joiner);
    if (verdict.mError == kJoinAccepted && users.empty()) verdict = {kJoinNoRoom};
    if (!users.empty()) {
        Welcome(users);
        verdict.mCustomError = 0;
    }
    TheNetMessenger.DeliverMsg(joiner, JoinResponseMsg(verdict.mError, verdict.mCustomError),
                               kPacketReliable);
    if (!users.empty()) IntroduceSession(joiner, users.front());
    Tell(ProcessedJoinRequestMsg(!users.empty()));
    return !users.empty();
}

// The joiner learns who else is there, and gets a copy of every mirrored object.
void NetSession::IntroduceSession(unsigned joiner, const User* first) {
    for (const User* user : mUsers)
        if (user->StationID() != joiner)
            TheNetMessenger.DeliverMsg(joiner, NewUserMsg(user), kPacketReliable);
    TheSyncStore.SyncUser(first);
    SendToAllClientsExcept(SyncUserMsg(first), kPacketReliable, joiner);
    TheNetMessenger.DeliverMsg(joiner, SyncAllMsg(), kPacketReliable);
}

bool NetSession::OnMsg(const AddUserRequestMsg& request) {
    const unsigned station = TheNetMessenger.LastSender();
    std::vector<RemoteUser*> users;
    if (CheckJoinable({request.mUser}, request.mAuthentication).mError == kJoinAccepted)
        users = TakeIn({request.mUser}, station);
    Welcome(users);
    const AddUserResponseMsg response =
        users.empty() ? AddUserResponseMsg() : AddUserResponseMsg(users.front());
    TheNetMessenger.DeliverMsg(station, response, kPacketReliable);
    return !users.empty();
}

// ---- Joining: the joiner's side

void NetSession::Join(const NetSearchResult* result) {
    if (!result) return;
    if (mData == result->mData) return Tell(JoinResultMsg(kJoinAlreadyThere, 0));
    if (!IsLocal()) return Tell(JoinResultMsg(kJoinNotAlone, 0));
    mPendingData = result->mData;
    SetState(kAskingToJoin);
    if (std::unique_ptr<Job> job = PrepareAskToJoinJob()) return QueueAwaited(std::move(job));
    OnAskToJoinJobComplete(true);
}

// Where others are on their way here, the lobby does not agree: they would find nobody.
void NetSession::OnAskToJoinJobComplete(bool success) {
    if (!success || !IsLocal()) {
        Stay();
        return Tell(JoinResultMsg(kJoinNotConnected, 0));
    }
    SetState(kJoinCreating);
    TheNetLink->CloseSession();
    OpenLinkSession(false);
}

void NetSession::Stay() {
    mJobs.CancelJob(std::exchange(mAwaitedJob, kNoJob));
    FinishJoin(JoinResponseMsg(kJoinNotConnected, 0));
    mPendingData.reset();
    SetState(kInSession);
}

void NetSession::GiveUpJoining() {
    if (mState == kAskingToJoin) return OnAskToJoinJobComplete(false);
    if (!IsJoining() || mState == kJoinRefused) return;
    mJobs.CancelJob(std::exchange(mAwaitedJob, kNoJob)); // which may say that it has failed
    if (mState != kJoinRefused) FinishJoining(JoinResponseMsg(kJoinNotConnected, 0));
}

void NetSession::OnConnectSessionJobComplete(bool success) {
    if (!success) return FinishJoining(JoinResponseMsg(kJoinNotConnected, 0));
    SetState(kAwaitingResponse);
    SendToHost(JoinRequestMsg(mUsers, mSettings.ModeID()));
    mDeadline = mJoinTimer.Ms() + static_cast<float>(mJoinWaitMs);
}

void NetSession::OnMsg(const JoinResponseMsg& response) {
    if (mState == kAwaitingResponse) FinishJoining(response); // otherwise it comes too late
}

void NetSession::FinishJoining(const JoinResponseMsg& response) {
    const JoinResultMsg result(response.mError, response.mCustomError);
    FinishJoin(response);
    if (!response.Joined()) {
        mPendingData.reset();
        SetState(kJoinRefused);
        mPendingJoinResult = result;
        TheNetLink->CloseSession();
        return OpenLinkSession(true);
    }
    mData = *std::exchange(mPendingData, std::nullopt);
    for (User* user : mUsers) AddLocalToSession(user->GetLocalUser()); // at the station that it is now
    SetState(kInSession);
    Tell(result);
}

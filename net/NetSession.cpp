#include "net/NetSession.h"

#include "core/Config.h"
#include "core/Contains.h"
#include "core/DataArray.h"
#include "core/Dir.h"
#include "game/RovuUserMgr.h"
#include "net/GameMessages.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "net/NetLink.h"
#include "net/NetMessenger.h"
#include "net/SessionMessages.h"
#include "platform/OS.h"
#include "system/Joypad.h"

#include <algorithm>

NetSession* TheNetSession = nullptr;

const Messages<NetSession> NetSession::kMessages = {
    {"clear", &NetSession::Clear},
    {"reset", [](NetSession& session,
                 Args args) { session.Reset(args.Obj<LocalUser>(0), args.Size() < 2 || args.Bool(1)); }},
    {"disconnect", &NetSession::Disconnect},
    {"is_disabled", &NetSession::IsDisabled},
    {"is_busy", &NetSession::IsBusy},
    {"is_joining", &NetSession::IsJoining},
    {"is_in_game", &NetSession::IsInGame},
    {"is_local", &NetSession::IsLocal},
    {"num_users", &NetSession::NumUsers},
    {"num_open_slots", &NetSession::NumOpenSlots},
    {"get_local_host", [](NetSession& session) -> Yrn::Object* { return session.GetLocalHost(); }},
    {"has_user", [](NetSession& session, Args args) { return session.HasUser(args.Obj<User>(0)); }},
    {"add_local_user", &NetSession::AddLocalUser},
    {"remove_local_user", &NetSession::RemoveLocalUser},
    {"end_game", [](NetSession& session, Args args) { session.EndGame(args.Int(0), false); }},
    {"restart_game", // has the other consoles begin the song again, as this one does
     [](NetSession& session) { session.SendMsgToAll(RestartGameMsg(), kPacketReliable); }},
    {"set_invites_allowed", &NetSession::SetInvitesAllowed},
    {"send_msg", // {session send_msg $user (object message ...) 1}
     [](NetSession& session, Args args) {
         session.SendMsg(args.Obj<User>(0), DataArrayMsg(args.Array(1)), PacketType(args.Int(2) != 0));
         return 1;
     }},
    {"send_msg_to_all",
     [](NetSession& session, Args args) {
         session.SendMsgToAll(DataArrayMsg(args.Array(0)), PacketType(args.Int(1) != 0));
         return 1;
     }},
};
const Properties<NetSession> NetSession::kProperties;

NetSession::NetSession() {
    RegisterMessages();
    TheNetSession = this;
    SetName("session", ObjectDir::sMainDir);
    if (const DataArray* settings = SystemConfig("net", "session")) {
        settings->FindData("join_wait_time", mJoinWaitMs);
        settings->FindData("game_start_delay", mStartDelayMs);
        TheNetLink->SetTimeouts(settings->FindInt("connection_timeout"),
                                settings->FindInt("max_connection_silence"));
    }
    mJoinTimer.Start();
}

NetSession::~NetSession() {
    mJobs.CancelAllJobs();
    TheNetLink->CloseSession();
    TheNetSession = nullptr;
}

void NetSession::Poll() {
    mJoinTimer.Split();
    mJobs.Poll();
    if (mState == kDoneArbitrating && !mJobs.HasJob(mAwaitedJob)) BeginGameStartCountdown();
    if (mState == kCountingDown && mStartTime && TheNetLink->SessionTime() >= *mStartTime) {
        StartSession();
        Tell(SyncStartGameMsg());
    }
    if (mDeadline > 0 && mJoinTimer.Ms() >= mDeadline) {
        if (mState == kAwaitingResponse) FinishJoining(JoinResponseMsg(kJoinNoAnswer, 0));
        if (mState == kAddingUser) OnMsg(AddUserResponseMsg());
    }
    for (unsigned station : TheNetLink->TakeDepartedStations()) RemoveClient(station);
    if (!mArbitrating.empty()) LosePatience(mArbitrating.front(), mSinceArbitration);
    FreeDepartedUsers();
}

// ---- States

bool NetSession::IsBusy() const {
    return mState == kCreating || mState == kRegistering || mState == kAskingToJoin ||
           mState == kAddingUser || IsJoining();
}

bool NetSession::IsHost() const {
    if (mState == kNone || mState == kAddingUser || IsJoining()) return false;
    return mState == kCreating || mState == kRegistering || !TheNetLink->HasSession() ||
           TheNetLink->IsMaster();
}

bool NetSession::IsLocal() const {
    if (mState == kNone) return true;
    return IsHost() && std::all_of(mUsers.begin(), mUsers.end(), [](User* user) { return user->IsLocal(); });
}

void NetSession::SetState(SessionState state) {
    const bool wasBusy = IsBusy();
    mState = state;
    mAwaitedJob = kNoJob;
    mDeadline = 0;
    if (IsBusy() != wasBusy) Tell(SessionBusyMsg());
}

void NetSession::QueueAwaited(std::unique_ptr<Job> job) {
    const int id = job->ID();
    mJobs.QueueJob(std::move(job));
    mAwaitedJob = id;
}

// ---- A session of this console's own

static bool IsPlayedAtOneMachine() { return !TheNet.GetGameData() || TheNet.GetGameData()->IsLocalNetwork(); }

namespace {

// Makes what the stations share. Play at one machine does without.
class OpenSessionJob : public Job {
public:
    explicit OpenSessionJob(bool own) : mOwn(own) {}
    void Start() override {}
    bool IsFinished() override { return IsPlayedAtOneMachine() || TheNetLink->OpenSession(mOwn); }
    void Cancel(Yrn::Object*) override {}
    void OnCompletion(Yrn::Object*) override { TheNetSession->OnCreateSessionJobComplete(); }

private:
    const bool mOwn;
};

class MakeOfflineSessionJob : public Job {
public:
    void Start() override {}
    bool IsFinished() override { return true; }
    void Cancel(Yrn::Object*) override { TheNetSession->OnRegisterSessionJobComplete(false); }
    void OnCompletion(Yrn::Object*) override { TheNetSession->OnRegisterSessionJobComplete(true); }
};

// For callers who cannot go on without the answer.
template <class F> void WaitFor(F isDone) {
    while (!isDone()) {
        OSSleepTicks(10 * kOSTicksPerMillisecond);
        TheNetLink->Wait();
    }
}

} // namespace

std::unique_ptr<Job> NetSession::PrepareRegisterHostSessionJob() {
    return std::make_unique<MakeOfflineSessionJob>();
}

void NetSession::OpenLinkSession(bool own) { QueueAwaited(std::make_unique<OpenSessionJob>(own)); }

void NetSession::Reset(LocalUser* host, bool viaJobQueue) {
    if (!host) return;
    Clear();
    mLocalHost = host;
    mPendingData.reset();
    mData = {};
    if (viaJobQueue) {
        SetState(kCreating);
        return OpenLinkSession(true);
    }
    SetState(kRegistering);
    OpenSessionJob open(true);
    WaitFor([&] { return open.IsFinished(); });
    const std::unique_ptr<Job> job = PrepareRegisterHostSessionJob();
    if (!job) return OnRegisterSessionJobComplete(false);
    job->Start();
    WaitFor([&] { return job->IsFinished(); });
    job->OnCompletion(this);
}

void NetSession::OnCreateSessionJobComplete() {
    for (User* user : mUsers) user->SetStationID(TheNetLink->LocalStation()); // nobody else is in yet
    switch (mState) {
    case kCreating:
        SetState(kRegistering);
        if (std::unique_ptr<Job> job = PrepareRegisterHostSessionJob()) return QueueAwaited(std::move(job));
        return OnRegisterSessionJobComplete(false);
    case kJoinCreating:
        SetState(kConnecting);
        if (std::unique_ptr<Job> job = PrepareConnectSessionJob()) return QueueAwaited(std::move(job));
        return OnConnectSessionJobComplete(false);
    case kJoinRefused:
        SetState(kInSession);
        if (const auto result = std::exchange(mPendingJoinResult, std::nullopt)) Tell(*result);
        return;
    default:
        return;
    }
}

void NetSession::OnRegisterSessionJobComplete(bool success) {
    mAwaitedJob = kNoJob;
    if (success) {
        SetState(kInSession);
        AddLocalToSession(mLocalHost);
    } else {
        Clear();
    }
    Tell(SessionReadyMsg(success));
}

void NetSession::TerminateSession() {
    if (mState == kAskingToJoin) Stay();
    if (mState == kAddingUser) {
        SetState(kInSession);
        Tell(AddUserResultMsg(false));
    }
    // A cancelled job may say so, and somebody may queue another one for it.
    while (mAwaitedJob != kNoJob) mJobs.CancelJob(std::exchange(mAwaitedJob, kNoJob));
    const SessionState state = mState;
    if (state == kCreating || state == kArbitrating || IsJoining()) SetState(kNone);
    if (state == kCreating) Tell(SessionReadyMsg(false));
    if (state == kPlaying) EndSession(false);
    if (state == kDoneArbitrating || state == kCountingDown) SetState(kInSession);
    mStartTime.reset();
    TheNetLink->CloseSession();
    mPendingJoinResult.reset();
    mArbitrating.clear();
}

void NetSession::Clear() {
    TerminateSession();
    SetState(kNone);
    RemoveRemoteUsers();
    std::vector<LocalUser*> locals;
    GetLocalUserList(locals);
    for (LocalUser* user : locals) RemoveLocalUser(user);
    DeleteSession();
    if (TheNet.GetGameData()) TheNet.GetGameData()->Reset();
    std::vector<User*> everybody;
    if (TheUserMgr) TheUserMgr->GetUsers(everybody);
    for (User* user : everybody) user->Reset();
    UnlockAllWiiJoypads();
    mSettings.Clear();
    Tell(SessionDisabledMsg());
}

void NetSession::Disconnect() {
    TerminateSession();
    RemoveRemoteUsers();
    DeleteSession();
}

// ---- Sending

void NetSession::SendMsg(const User* user, const NetMessage& message, PacketType type) {
    if (user && TheNetLink->HasSession()) TheNetMessenger.DeliverMsg(user->StationID(), message, type);
}

void NetSession::SendMsgToAll(const NetMessage& message, PacketType type) {
    SendToAllClientsExcept(message, type, TheNetLink->LocalStation());
}

// One copy for each console, however many play there.
void NetSession::SendToAllClientsExcept(const NetMessage& message, PacketType type, unsigned station) {
    if (!TheNetLink->HasSession()) return;
    std::vector<unsigned> served = {TheNetLink->LocalStation(), station};
    for (const User* user : mUsers) {
        if (Contains(served, user->StationID())) continue;
        served.push_back(user->StationID());
        TheNetMessenger.DeliverMsg(user->StationID(), message, type);
    }
}

void NetSession::SendToHost(const NetMessage& message) {
    if (TheNetLink->HasSession())
        TheNetMessenger.DeliverMsg(TheNetLink->MasterStation(), message, kPacketReliable);
}

void NetSession::SendToHostOrClients(const NetMessage& message) {
    if (IsHost())
        SendMsgToAll(message, kPacketReliable);
    else
        SendToHost(message);
}

// ---- Whose messages are believed

bool NetSession::IsStationInSession(unsigned station) const {
    return std::any_of(mUsers.begin(), mUsers.end(),
                       [station](const User* user) { return user->StationID() == station; });
}

// The users are the station's own. For one who has left, the leader's console goes on with the player. Who
// names nobody speaks for nobody.
static bool SpeaksFor(const NetSession& session, unsigned station, const std::vector<UserGuid>& users) {
    return !users.empty() && std::all_of(users.begin(), users.end(), [&](const UserGuid& id) {
        RovuUser* user = TheRovuUserMgr->TryGetRovuUser(id);
        if (!user || user->IsLocal()) return false;
        if (session.HasUser(user)) return user->StationID() == station;
        return user->GetPlayer() && session.IsLeaderStation(station);
    });
}

bool NetSession::IsHostStation(unsigned station) const { return station == TheNetLink->MasterStation(); }

bool NetSession::IsLeaderStation(unsigned station) const {
    const RovuUser* leader = TheSession->GetLeaderUser();
    return leader ? station == leader->StationID() : IsHostStation(station);
}

bool NetSession::IsBelieved(const NetMessage& message, NetSender rule, unsigned station) const {
    if (station == TheNetLink->LocalStation() || !message.IsAllowedFrom(station)) return false;
    const bool fromHost = IsHostStation(station);
    const bool fromMember = IsStationInSession(station);
    switch (rule) {
    case NetSender::Newcomer:
        return !fromMember;
    case NetSender::Member:
        return fromMember;
    case NetSender::Host:
        return fromHost;
    case NetSender::Leader:
        return fromMember && IsLeaderStation(station);
    case NetSender::Speaker:
        return fromMember && SpeaksFor(*this, station, message.Speakers());
    case NetSender::LeaderSpeaker:
        return fromMember && IsLeaderStation(station) && SpeaksFor(*this, station, message.Speakers());
    case NetSender::ThroughHost:
        return IsHost() ? fromMember && SpeaksFor(*this, station, message.Speakers()) : fromHost;
    case NetSender::LeaderThroughHost:
        return IsHost() ? fromMember && IsLeaderStation(station) : fromHost;
    }
    return false;
}

#include "net/link/SQSession.h"

#include "core/MemStream.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/lobby/MatchMakingClient.h"
#include "net/Net.h"
#include "net/NetGameData.h"
#include "net/SessionMessages.h"
#include "net/link/MiddlewareLink.h"
#include "net/link/SessionJobs.h"
#include "online/Invitations.h"
#include "online/Server.h"

#include <algorithm>
#include <utility>

using Nimbrel::KelvaneGathering;
using Nimbrel::MatchMakingClient;
using Nimbrel::ProtocolCallContext;

const Messages<SQSession> SQSession::kMessages = {
    {"update_finished", &SQSession::OnUpdateFinished},
    {"server_status_changed", &SQSession::OnServerStatusChanged},
};
const Properties<SQSession> SQSession::kProperties;

SQSession::SQSession(const MiddlewareLink& link) : mLink(link) {
    TheServer.AddSink(this, ServerStatusChangedMsg::Type());
}

SQSession::~SQSession() { TheServer.RemoveSink(this); }

// ---- What the lobby knows of it

// A joiner reads the settings as the host saved them; the lobby compares the numbers beside them.
void SQSession::DescribeSession() {
    NetSearchResult result;
    result.mData = mData;
    MemStream session(kLittleEndian);
    Record record(session, Record::kSave);
    result.SyncRecord(record);
    mGathering->mSession = Nimbrel::Buffer(
        std::span(reinterpret_cast<const uint8_t*>(session.Buffer()), static_cast<size_t>(session.Size())));

    mGathering->mCustomValues = {};
    const int values = std::min<int>(mSettings.NumCustomSettings(), mGathering->mCustomValues.size());
    for (int i = 0; i < values; ++i) mGathering->mCustomValues[i] = mSettings.GetCustomValue(i);
    mGathering->mGameMode = mSettings.ModeID();
    mGathering->mIsRanked = mSettings.IsRanked();
    mGathering->mIsPublic = mSettings.IsPublic();
}

std::unique_ptr<Job> SQSession::PrepareRegisterHostSessionJob() {
    if (TheNet.GetGameData()->IsLocalNetwork()) return NetSession::PrepareRegisterHostSessionJob();
    if (!mLink.CanBeJoined()) return nullptr;
    mGathering.emplace();
    mGathering->mBase.mMaxParticipants = static_cast<uint16_t>(TheNet.GetGameData()->GetNumPlayersAllowed());
    mData.mHostPlayerID = TheServer.GetPlayerID(GetLocalHost()->GetPadNum());
    DescribeSession();
    return std::make_unique<MakeSessionJob>(*mGathering, mData);
}

// One job at a time, or changes that follow each other quickly would keep the lobby from hearing of any.
void SQSession::UpdateSettings() {
    if (!mGathering || !IsHost()) return;
    DescribeSession();
    if (!TheServer.IsConnected()) return;
    mHasMoreNews = mUpdateJob.has_value();
    if (!mUpdateJob) mUpdateJob = QueueLobbyJob(std::make_unique<UpdateSettingsJob>(*mGathering));
}

// A lobby that was away for a while has forgotten the session.
void SQSession::OnUpdateFinished(bool success) {
    const bool wasCancelled = !std::exchange(mUpdateJob, std::nullopt);
    if (wasCancelled || !mGathering || !IsHost() || !TheServer.IsConnected()) return;
    if (!success)
        QueueLobbyJob(std::make_unique<RepublishSessionJob>(*mGathering, mData));
    else if (mHasMoreNews)
        UpdateSettings();
}

int SQSession::QueueLobbyJob(std::unique_ptr<Job> job) {
    std::erase_if(mLobbyJobs, [this](int id) { return !mJobs.HasJob(id); });
    const int id = mLobbyJobs.emplace_back(job->ID());
    mJobs.QueueJob(std::move(job));
    return id;
}

// The last one first, so that none begins meanwhile.
void SQSession::CancelLobbyJobs() {
    mUpdateJob.reset();
    while (!mLobbyJobs.empty()) {
        const int id = mLobbyJobs.back();
        mLobbyJobs.pop_back();
        mJobs.CancelJob(id);
    }
}

void SQSession::StartSession() {
    NetSession::StartSession();
    ChangeState(Nimbrel::Gathering::kInGame);
}

void SQSession::EndSession(bool flag) {
    NetSession::EndSession(flag);
    ChangeState(Nimbrel::Gathering::kBetweenGames);
}

void SQSession::ChangeState(Nimbrel::Gathering::_State state) {
    if (mGathering && IsHost())
        QueueLobbyJob(std::make_unique<ChangeSessionStateJob>(mGathering->mBase.mID, state));
}

// ---- Joining and leaving

std::unique_ptr<Job> SQSession::PrepareAskToJoinJob() {
    return std::make_unique<AskToJoinJob>(*mPendingData);
}
std::unique_ptr<Job> SQSession::PrepareConnectSessionJob() {
    return std::make_unique<JoinSessionJob>(*mPendingData);
}

void SQSession::FinishJoin(const JoinResponseMsg& response) {
    if (TheNet.GetGameData()->IsLocalNetwork()) return;
    if (!response.Joined()) return LeaveSession(*mPendingData);
    DeleteSession(); // nobody shall come to the one before
    mJoined = true;
}

// Calls the lobby without waiting for an answer.
template <class Call> static void TellLobby(Call call) {
    if (!TheServer.IsConnected()) return;
    ProtocolCallContext* context = Nimbrel::MakeRef<ProtocolCallContext>().Release();
    context->SetFlag(ProtocolCallContext::kReleaseItself);
    call(*TheServer.GetMatchMakingClient(), *context);
}

void SQSession::LeaveSession(const SessionData& data) {
    if (data.mGatheringID == 0) return;
    TellLobby([&data](MatchMakingClient& lobby, ProtocolCallContext& call) {
        lobby.CancelParticipation(call, data.mGatheringID, "");
    });
}

void SQSession::DeleteSession() {
    if (std::exchange(mJoined, false)) return LeaveSession(mData);
    if (!mGathering) return;
    CancelLobbyJobs();
    const uint32_t id = std::exchange(mGathering, std::nullopt)->mBase.mID;
    if (id != 0) Withdraw(id);
}

// The lobby may not have noticed that this player was gone, and would go on sending others here.
void SQSession::Withdraw(uint32_t gatheringID) {
    if (!TheServer.IsConnected()) {
        mStillListed = gatheringID;
        return;
    }
    TellLobby([gatheringID](MatchMakingClient& lobby, ProtocolCallContext& call) {
        lobby.UnregisterGathering(call, gatheringID);
    });
}

// What has changed while the lobby was away was told to nobody.
void SQSession::OnServerStatusChanged() {
    if (!TheServer.IsConnected()) return;
    if (const auto id = std::exchange(mStillListed, std::nullopt)) Withdraw(*id);
    if (mJoined) ReturnToGathering();
    UpdateSettings();
    ChangeState(IsInGame() ? Nimbrel::Gathering::kInGame : Nimbrel::Gathering::kBetweenGames);
}

// The lobby has dropped a guest whom it had lost, and knows him by another number now. Newcomers have to
// reach everybody in the band, and ask the lobby for him.
void SQSession::ReturnToGathering() {
    TellLobby([this](MatchMakingClient& lobby, ProtocolCallContext& call) {
        lobby.Participate(call, mData.mGatheringID, "");
    });
    Nimbrel::JobJoinSession::RenewURLs();
}

void SQSession::MigrateHost() {
    if (!mJoined || !IsHost()) return;
    mJoined = false;
    if (IsLocal() || !TheServer.IsConnected()) return;
    constexpr uint32_t kPatience = 10000; // ms
    MatchMakingClient& lobby = *TheServer.GetMatchMakingClient();
    LobbyCall<Nimbrel::AnyGathering> call;
    const auto isDone = [&call] { return (*call).Wait(kPatience) && call.HasSucceeded(); };
    if (!lobby.FindByID(*call, mData.mGatheringID, &call.mResult) || !isDone()) return;
    KelvaneGathering gathering;
    if (!call.mResult.Read(gathering)) return;
    mGathering = std::move(gathering);
    if (lobby.UpdateSessionHost(*call, mData.mGatheringID)) isDone();
}

void SQSession::InviteFriend(Friend* to, const char*, const char*) {
    if (to) TheInvitations.Invite(*to, mData.mGatheringID);
}

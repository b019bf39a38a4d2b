#include "middleware/duplication/JobJoinSession.h"

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/IDGenerator.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/duplication/StationManager.h"
#include "middleware/runtime/Core.h"
#include "middleware/runtime/SystemError.h"
#include "middleware/transport/ConnectivityManager.h"
#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

static constexpr int32_t kJoinPeriod = 50; // of looking again at what a step waits for

// ---- Starting

static constexpr uint32_t kClusterJoinDenied = 0xE0030011;
static constexpr uint32_t kClusterJoinFailed = 0xE0030012;
static constexpr uint32_t kInvalidWellKnownCreation = 0xE003000B;

bool JobJoinSession::JoinAndWait(std::span<const StationURL> urls) {
    CallContext call;
    if (!Start(call, urls)) return false;
    if (call.Wait(kLongestJoin) && call.GetState() == CallContext::CallSuccess) return true;
    const qResult outcome = call.GetOutcome();
    if (outcome == kJoinFailed) SystemError::SignalError(kClusterJoinFailed);
    if (outcome == kJoinDenied || outcome == kConnectivityTestFailed)
        SystemError::SignalError(kClusterJoinDenied);
    return false;
}

// Whether they all lead to one station, as far as the lobby has named it.
static bool NameOneStation(std::span<const StationURL> urls) {
    uint32_t station = 0;
    for (const StationURL& url : urls) {
        const uint32_t id = url.GetSQConnectionID();
        if (id && station && id != station) return false;
        if (id) station = id;
    }
    return true;
}

bool JobJoinSession::Start(CallContext& call, std::span<const StationURL> urls) {
    const auto refuse = [](uint32_t error) {
        SystemError::SignalError(error);
        return false;
    };
    if (urls.empty()) return refuse(kClusterJoinFailed);
    if (!NameOneStation(urls)) return refuse(SystemError::kInvalidParameter);

    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;
    const bool isInSession = WKHandle::AtLeastOneCreated();
    if (isInSession) SystemError::SignalError(kInvalidWellKnownCreation);
    if (isInSession || !ObjDupProtocol::GetInstance()->ListenOnAnyPort()) {
        call.SignalFailure(qResult::kUnknown);
        return false;
    }
    Scheduler::GetInstance()->Queue(MakeRef<JobJoinSession>(call, urls));
    return true;
}

JobJoinSession::JobJoinSession(CallContext& call, std::span<const StationURL> urls)
    : mCallID(call.GetIdentifier()), mURLs(urls.begin(), urls.end()) {
    call.RegisterCancellationCallback([job = Ref<JobJoinSession>(this)] { job->CleanupCancel(); });
    ObjDupProtocol::GetInstance()->SetJoinJob(this);
    StationConnectionManager::GetInstance()->SetIsDisconnectingFromSession(false);
    SetStep(&JobJoinSession::InitiateConnection);
}

CallContext* JobJoinSession::GetCall() const {
    return CallContextRegister::GetInstance()->GetCallContext(mCallID);
}

void JobJoinSession::CheckExceptions() {
    if (!DOCore::GetInstance()) return SetToComplete();
    if (!mIsEnding && Time::GetTime() > mDeadline) Fail(kJoinFailed);
}

void JobJoinSession::Fail(qResult outcome) {
    mIsEnding = true;
    mOutcome = outcome;
    SetStep(mEndPoint ? &JobJoinSession::InitiateDisconnect : &JobJoinSession::CompleteJob);
}

void JobJoinSession::CleanupCancel() {
    mCall.Cancel();
    mEndPoint = nullptr;
    mIsEnding = true;
    if (ObjDupProtocol* protocol = ObjDupProtocol::GetInstance()) {
        protocol->SetJoinJob(nullptr);
        protocol->StopToListen();
    }
    SetToComplete();
    Scheduler::GetInstance()->Cancel(*this);
}

// ---- Asking

void JobJoinSession::InitiateConnection() {
    mIsRedirected = false;
    for (StationURL& url : mURLs) StationConnectionManager::CompleteURL(url);
    const bool begun = StationConnectionManager::GetInstance()->ConnectImpl(
        mCall, StationConnectionManager::CreateRequest({}), nullptr, mURLs, &mEndPoint,
        RootTransport::s_uiDefaultConnectionTimeout);
    if (!begun) return Fail(kJoinFailed);
    ResumeOnCallCompletion(mCall, &JobJoinSession::ProcessConnectionResult);
}

void JobJoinSession::ProcessConnectionResult() {
    if (!mCall.GetOutcome()) return Fail(kJoinFailed);
    SetStep(ConnectivityManager::GetInstance().HasConnectivityTester()
                ? &JobJoinSession::SendGetParticipantsRequest
                : &JobJoinSession::SendJoinRequest);
}

void JobJoinSession::SendRequest(Message& request) {
    mResponse = JoinResponseMsg::kNone;
    mAwaitsResponse = true;
    if (!ObjDupProtocol::GetInstance()->Send(*mEndPoint, request, EndPoint::kReliable))
        return Fail(kJoinFailed);
    SetStep(&JobJoinSession::WaitForResponse);
}

static Message CreateGetParticipantsRequest() {
    Network& network = *Network::GetInstance();
    GetParticipantsRequestMsg record{network.GetLocalURLs()};
    if (const uint32_t id = network.GetNATTraversalEngine().GetLocalCID()) {
        for (StationURL& url : record.mURLs) url.SetSQConnectionID(id);
    }
    return CreateMessage(record);
}

void JobJoinSession::SendGetParticipantsRequest() {
    Message request = CreateGetParticipantsRequest();
    SendRequest(request);
}

void JobJoinSession::RenewURLs() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (Session::GetRole() != Session::kDuplica || !Station::GetLocalInstance()) return;
    Station::GetLocalInstance()->RenewURLs();
    Message request = CreateGetParticipantsRequest(); // nobody waits for the answer
    if (Station* master = Station::Find(Session::GetInstance()->GetMasterStation()))
        master->Send(request, EndPoint::kReliable);
}

void JobJoinSession::SendJoinRequest() {
    Message request =
        CreateMessage(JoinRequestMsg{ProcessAuthentication::OfThisProcess(ObjDupProtocol::s_uiJoinOptions),
                                     DOCore::GetInstance()->GetLocalIdentification()});
    SendRequest(request);
}

void JobJoinSession::WaitForResponse() {
    constexpr uint32_t kResponseTimeout = 10'000;
    switch (mResponse) {
    case JoinResponseMsg::kNone:
        if (!mEndPoint->IsConnected() || GetStepDuration() > kResponseTimeout) return Fail(kJoinFailed);
        return SetToWaiting(kJoinPeriod);
    case JoinResponseMsg::kWelcome:
        return SetStep(&JobJoinSession::WaitForJoinTermination);
    case JoinResponseMsg::kRedirect:
        return SetStep(&JobJoinSession::InitiateDisconnect);
    case JoinResponseMsg::kParticipants:
        return SetStep(&JobJoinSession::TestConnection);
    case JoinResponseMsg::kNoParticipants:
        return Fail(kJoinFailed);
    case JoinResponseMsg::kDenied:
        return Fail(mOutcome);
    }
}

// ---- The answers

void JobJoinSession::ProcessGetParticipantsResponse(bool joinIsAllowed, Message& message) {
    if (!mAwaitsResponse) return;
    qVector<qVector<StationURL>> participants;
    if (joinIsAllowed && !Get(message, participants)) return;
    mParticipants.clear();
    for (const qVector<StationURL>& urls : participants) mParticipants.emplace_back(StationContactInfo(urls));
    mAwaitsResponse = false;
    mResponse = joinIsAllowed ? JoinResponseMsg::kParticipants : JoinResponseMsg::kNoParticipants;
}

void JobJoinSession::ProcessJoinResponse(JoinResponseMsg::Response response, Message& message) {
    if (!mAwaitsResponse) return;
    if (response == JoinResponseMsg::kWelcome) {
        if (!Welcome(message)) return;
    } else if (response == JoinResponseMsg::kRedirect) {
        String url;
        if (!message.ExtractString(url, 256)) return;
        mURLs = {StationURL::FromStation(url)};
        mIsRedirected = true;
    } else {
        qResult reason;
        if (!Get(message, reason)) return;
        mOutcome = reason ? kJoinDenied : reason;
        response = JoinResponseMsg::kDenied;
    }
    mAwaitsResponse = false;
    mResponse = response;
}

// From now on this station has a name.
bool JobJoinSession::Welcome(Message& message) {
    StationHandle joiner, host;
    StationManager& stations = *StationManager::GetInstance();
    if (!Get(message, joiner, host) || joiner == host || !stations.ExtractBootstrapStationURLs(message))
        return false;
    Station::SetLocalStation(joiner);
    mEndPoint->SetConnectionID(host.mValue);
    if (StationConnectionManager::s_Topology == StationConnectionManager::kStar) {
        StationConnectionManager::GetInstance()->SetRouterAddress(mEndPoint->GetURL().GetInetAddress());
        mEndPoint->DisableKeepAlive();
    }
    stations.SetInitialConnectionPoint(host, mEndPoint.Get());
    return true;
}

// ---- Whether the others can be reached

void JobJoinSession::TestConnection() {
    constexpr uint32_t kTestTimeout = 5000;
    if (mParticipants.empty()) return SetStep(&JobJoinSession::SendJoinRequest);
    if (!ConnectivityManager::GetInstance().ProbeStations(mCall, mParticipants, kTestTimeout))
        return Fail(kConnectivityTestFailed);
    ResumeOnCallCompletion(mCall, &JobJoinSession::ProcessTestResult);
}

void JobJoinSession::ProcessTestResult() {
    if (!mCall.GetOutcome()) return Fail(kConnectivityTestFailed);
    SetStep(&JobJoinSession::SendJoinRequest);
}

// ---- Being there

void JobJoinSession::WaitForJoinTermination() {
    const bool isFaulty = DOCore::GetInstance()->GetSessionComponents().GetState() == SystemComponent::Faulty;
    if (!mEndPoint->IsConnected() || isFaulty) return Fail(kJoinFailed);
    if (!HasAllThatItNeeds()) return SetToWaiting(kJoinPeriod);
    SetStep(&JobJoinSession::JoinSuccess);
}

bool JobJoinSession::HasAllThatItNeeds() const {
    constexpr uint32_t kReady = SystemComponent::Ready | SystemComponent::ReadyInUse;
    StationManager& stations = *StationManager::GetInstance();
    return Session::GetRole() != Session::kNone && // the objects of this station
           DOCore::GetInstance()->GetSessionComponents().Initialize() & kReady && WKHandle::AllInDOS() &&
           Station::GetLocalInstance() &&
           stations.ConnectStation(stations.GetInitialStation()) == StationManager::kConnected &&
           IDGenerator::AllArePresent();
}

void JobJoinSession::JoinSuccess() {
    mIsEnding = true;
    mOutcome = kJoined;
    Station::GetLocalInstance()->SetURLsInitialized();
    SetStep(&JobJoinSession::CompleteJob);
}

// ---- The end

void JobJoinSession::InitiateDisconnect() {
    StationConnectionManager& connections = *StationConnectionManager::GetInstance();
    if (!mIsRedirected) connections.SetIsDisconnectingFromSession(true);
    const bool begun = connections.Disconnect(mCall, mEndPoint);
    mEndPoint = nullptr;
    if (!begun) return SetStep(&JobJoinSession::CompleteDisconnect);
    ResumeOnCallCompletion(mCall, &JobJoinSession::CompleteDisconnect);
}

void JobJoinSession::CompleteDisconnect() {
    SetStep(mIsRedirected && !mIsEnding ? &JobJoinSession::InitiateConnection : &JobJoinSession::CompleteJob);
}

void JobJoinSession::CompleteJob() {
    ObjDupProtocol& protocol = *ObjDupProtocol::GetInstance();
    protocol.SetJoinJob(nullptr);
    SetToComplete();
    const bool hasJoined = mOutcome == kJoined;
    if (hasJoined) {
        Station::GetLocalInstance()->SetState(Station::kParticipating);
        DOCore::GetInstance()->SetToReadyState();
        StationManager::GetInstance()->ConnectRecordedStations();
    } else {
        protocol.StopToListen();
    }
    mEndPoint = nullptr;
    CallContext* call = GetCall();
    if (!call) return;
    if (hasJoined)
        call->SignalSuccess(mOutcome);
    else
        call->SignalFailure(mOutcome);
}

} // namespace Nimbrel

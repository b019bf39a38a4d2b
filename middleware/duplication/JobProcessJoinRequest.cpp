#include "middleware/duplication/JobProcessJoinRequest.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/duplication/StationManager.h"
#include "middleware/runtime/Log.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/TransportAdapter.h"

namespace Nimbrel {

static constexpr int32_t kRequestPeriod = 50; // of looking again at what a step waits for

static PseudoGlobalVariable<qSet<const EndPoint*>> gJoiners;

bool JobProcessJoinRequest::IsUnderWay(const EndPoint& endPoint) { return gJoiners->contains(&endPoint); }

JobProcessJoinRequest::JobProcessJoinRequest(EndPoint& endPoint, const JoinRequestMsg& request)
    : mEndPoint(&endPoint), mRequest(request), mDeadline(Time::GetTime() + JobJoinSession::kLongestJoin),
      mJoinState(&DOCore::GetInstance()->GetJoinState()), mJoinUse(*mJoinState) {
    gJoiners->insert(&endPoint);
    SetStep(&JobProcessJoinRequest::CheckStationState);
}

JobProcessJoinRequest::~JobProcessJoinRequest() { gJoiners->erase(mEndPoint.Get()); }

Station* JobProcessJoinRequest::GetStation() const { return static_cast<Station*>(mStation.Get()); }

void JobProcessJoinRequest::CheckExceptions() {
    if (mIsEnding) return;
    DOCore* core = DOCore::GetInstance();
    if (!core) return SetToComplete();
    const bool isLost = !mEndPoint->PeerIsConnected() || mEndPoint->IsFaulty();
    const bool isTooLate = Time::GetTime() > mDeadline || core->HasStartedTermination();
    const bool mayJoin = mJoinState->IsTerminating() ? IsNearlyIn() : mWaitsForParticipation || mJoinUse;
    if (isLost || isTooLate || !mayJoin) SetStep(&JobProcessJoinRequest::JoinFailed);
}

// This station leaves. Whose news of taking part is on its way still gets in; nobody waits for others.
bool JobProcessJoinRequest::IsNearlyIn() {
    constexpr int32_t kGrace = 1000;
    if (!mLeavingSince) mLeavingSince = Time::GetTime();
    return mWaitsForParticipation && Time::GetTime() - mLeavingSince < kGrace;
}

// ---- Whether it may join

bool Session::JoinIsAllowed() {
    const SystemComponent::Use use(DOCore::GetInstance()->GetJoinState());
    const Time promotion = GetPromotionTime();
    const bool isNewMaster = promotion && Time::GetTime() - promotion < s_tiJoinDenialDelayOnPromotion;
    return use && GetRole() == kMaster && !isNewMaster;
}

void JobProcessJoinRequest::CheckStationState() {
    if (!Session::JoinIsAllowed()) return SetStep(&JobProcessJoinRequest::TransitiveJoinAttempt);
    const Station* local = Station::GetLocalInstance();
    const bool takesPart =
        local && local->HoldsMainReference() && local->GetState() == Station::kParticipating;
    SetStep(takesPart ? &JobProcessJoinRequest::AuthenticateRequest : &JobProcessJoinRequest::JoinDenied);
}

void JobProcessJoinRequest::AuthenticateRequest() {
    const ProcessAuthentication& joiner = mRequest.mAuthentication;
    const bool isAuthentic =
        ProcessAuthentication::OfThisProcess(0).Authenticate(joiner, ObjDupProtocol::s_uiAcceptedJoinOptions);
    const bool wantsParseTree = joiner.mFlags & ProcessAuthentication::kWantsParseTree;
    if (isAuthentic && wantsParseTree)
        _QLOG(EventLog::Warning, "The joining process requests parse tree transmission, "
                                 "but the DynRunTime extension isn't registered");
    SetStep(isAuthentic && !wantsParseTree ? &JobProcessJoinRequest::CreateStation
                                           : &JobProcessJoinRequest::JoinDenied);
}

// ---- Letting it in

void JobProcessJoinRequest::CreateStation() {
    auto* station = static_cast<Station*>(DuplicatedObject::Create(StationHandle::kClassID, 0));
    if (!station) return SetToWaiting(kRequestPeriod); // the numbers have run out for a moment
    mStation = station;
    station->InitIdentification(mRequest.mIdentification);
    station->SetState(Station::kJoining);

    const StationURL& url = mEndPoint->GetURL();
    if (StationConnectionManager::s_Topology == StationConnectionManager::kStar)
        station->GetConnectionInfo().AddURL(
            StationConnectionManager::GetInstance()->ConstructAndAssociateRoutingURL(
                uint16_t(station->GetStationID()), url));
    else if (TransportAdapter::GetRegistered().IsExportableURL(url))
        station->GetConnectionInfo().AddURL(url);
    mEndPoint->SetConnectionID(station->GetHandle().mValue);
    mOperation.emplace(station->GetHandle());
    SetStep(&JobProcessJoinRequest::ApproveJoinOperation);
}

void JobProcessJoinRequest::ApproveJoinOperation() {
    switch (mOperation->AskForApproval()) {
    case JoinSessionOperation::kPostponed:
        return SetToWaiting(mOperation->GetDelay());
    case JoinSessionOperation::kRefused:
        return SetStep(&JobProcessJoinRequest::JoinDenied);
    default:
        SetStep(&JobProcessJoinRequest::InitiateConnection);
    }
}

// Back over the same end point: so the joiner learns whom it belongs to before any message arrives.
void JobProcessJoinRequest::InitiateConnection() {
    StationConnectionManager::GetInstance()->ConfigureEndPointForRouting(*mEndPoint);
    const auto finish = [job = Ref<JobProcessJoinRequest>(this)](EndPoint&, qResult result) {
        job->mConnectionResult = result;
        job->Resume();
    };
    SetStep(&JobProcessJoinRequest::CompleteConnection);
    if (mEndPoint->_Connect(StationConnectionManager::CreateRequest(GetStation()->GetHandle()), nullptr,
                            finish, RootTransport::s_uiDefaultConnectionTimeout))
        SetToSuspended();
    else
        SetStep(&JobProcessJoinRequest::JoinFailed);
}

void JobProcessJoinRequest::CompleteConnection() {
    if (!mConnectionResult) return SetStep(&JobProcessJoinRequest::JoinFailed);
    GetStation()->SetConnection(mEndPoint.Get());
    mOperation->Begin();
    GetStation()->AcquireReferenceToMaster();
    const bool waits = s_bWaitInitializedURLsToJoin &&
                       StationConnectionManager::s_Topology != StationConnectionManager::kStar;
    SetStep(waits ? &JobProcessJoinRequest::WaitValidURLs : &JobProcessJoinRequest::SendWelcomeMessage);
}

void JobProcessJoinRequest::WaitValidURLs() {
    bool allCanSay = true;
    Station::ForEach([&](const Station& station) {
        if (station.GetHandle() < GetStation()->GetHandle() && !station.URLsAreInitialized())
            allCanSay = false;
    });
    if (!allCanSay) return SetToWaiting(kRequestPeriod);
    SetStep(&JobProcessJoinRequest::SendWelcomeMessage);
}

void JobProcessJoinRequest::SendWelcomeMessage() {
    Station& station = *GetStation();
    Message welcome = CreateMessage(JoinResponseMsg{JoinResponseMsg::kWelcome});
    Put(welcome, station.GetHandle(), Station::GetLocalStation());
    StationManager::GetInstance()->AddBootstrapStationURLs(welcome, station);
    mIsWelcome = station.Send(welcome, EndPoint::kReliable);
    const bool isHandedOver =
        mIsWelcome && station.Publish() && station.AttemptEmigration(station.GetHandle());
    SetStep(isHandedOver ? &JobProcessJoinRequest::DuplicateOnSessionMaster
                         : &JobProcessJoinRequest::JoinFailed);
}

// The joiner takes its object over, and this station keeps a duplica.
void JobProcessJoinRequest::DuplicateOnSessionMaster() {
    const Session* session = Session::GetInstance();
    if (!session) return SetStep(&JobProcessJoinRequest::JoinFailed);
    if (!session->IsADuplicationMaster()) {
        if (!GetStation()->IsADuplica()) return SetToWaiting(kRequestPeriod);
        GetStation()->AddDuplicaLocation(Station::GetLocalStation(), {session->GetMasterStation()}, false,
                                         {});
    }
    SetStep(&JobProcessJoinRequest::WaitForParticipating);
}

void JobProcessJoinRequest::WaitForParticipating() {
    mWaitsForParticipation = true;
    if (GetStation()->GetState() == Station::kJoining) return SetToWaiting(kRequestPeriod);
    if (GetStation()->GetState() != Station::kParticipating)
        return SetStep(&JobProcessJoinRequest::JoinFailed);
    mOperation->End();
    SetToComplete();
}

// ---- Or not

void JobProcessJoinRequest::Answer(Message& response) {
    ObjDupProtocol::GetInstance()->Send(*mEndPoint, response, EndPoint::kReliable);
    DropStation();
    SetToComplete();
}

void JobProcessJoinRequest::JoinDenied() {
    Message response = CreateMessage(JoinResponseMsg{JoinResponseMsg::kDenied});
    Put(response, mOperation ? mOperation->GetReason() : JobJoinSession::kJoinDenied);
    Answer(response);
}

void JobProcessJoinRequest::TransitiveJoinAttempt() {
    const Session* session = Session::GetInstance();
    const Station* master = session ? Station::Find(session->GetMasterStation()) : nullptr;
    const bool isKnown = master && master->IsAPeer() && !master->GetStationURLs().empty();
    if (!isKnown) return SetStep(&JobProcessJoinRequest::JoinDenied);
    Message response = CreateMessage(JoinResponseMsg{JoinResponseMsg::kRedirect});
    response.AppendString(master->GetStationURLs().front().GetURL(), 256);
    Answer(response);
}

// The joiner is told nothing. If it was welcome before, it has to learn that it is not any more.
void JobProcessJoinRequest::JoinFailed() {
    mIsEnding = true;
    DropStation();
    if (mIsWelcome) mEndPoint->SignalFaultEvent(EndPoint::kPeerIsSilent, false);
    SetToComplete();
}

void JobProcessJoinRequest::DropStation() {
    Station* station = GetStation();
    if (!station) return;
    if (!mIsWelcome) mEndPoint->SetConnectionID(0); // it may ask again
    if (station->HoldsMainReference()) station->DeleteDuplicaMainRef();
    mStation = {};
}

} // namespace Nimbrel

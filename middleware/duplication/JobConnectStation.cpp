#include "middleware/duplication/JobConnectStation.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

void JobChangeConnection::ReportJobCompletion() {
    if (std::exchange(mHasReported, true)) return;
    if (StationManager* manager = StationManager::GetInstance()) manager->ProcessCompletedJob(*this);
}

// ---- JobConnectStation

JobConnectStation::JobConnectStation(DOHandle station)
    : JobChangeConnection(station), mManager(StationManager::GetInstance()), mManagerUse(*mManager) {
    if (StationManager::GetInstance()->StationIsDead(station))
        SetStep(&JobConnectStation::ConnectionFailed);
    else
        SetStep(&JobConnectStation::SelectConnectionTechnique);
}

void JobConnectStation::QueueOperation(std::unique_ptr<DOOperation> operation) {
    QueueWork([operation = std::shared_ptr<DOOperation>(std::move(operation))] {
        if (DuplicatedObject* object = DuplicatedObject::Find(operation->GetTarget()))
            object->ExecuteOperation(*operation);
    });
}

// ---- Cancellation. Once the station is connected, the job waits for its object alone.

bool JobConnectStation::IsCancelled() const { return IsSuperseded() || mManager->IsTerminating(); }

void JobConnectStation::CheckExceptions() {
    if (!DOCore::GetInstance()) return SetToComplete();
    if (!mIsConnected && IsCancelled()) SetStep(&JobConnectStation::ConnectionFailed);
}

void JobConnectStation::TestSuspendedJobState() {
    if (!DOCore::GetInstance()) return SetToComplete();
    if (IsCancelled() && mConnection.GetState() == CallContext::CallInProgress) {
        mConnection.Cancel(); // which resumes the job
        return;
    }
    const Station* station = Station::Find(GetStation());
    const bool isDeleted = station && !station->HoldsMainReference();
    if (!mFetchesStation || !(isDeleted || IsCancelled())) return;
    SetStep(&JobConnectStation::ConnectionFailed);
    Resume();
}

// ---- The techniques

void JobConnectStation::SelectConnectionTechnique() {
    constexpr void (JobConnectStation::*kTechniques[])() = {
        &JobConnectStation::TryConnectViaUndelete,         &JobConnectStation::TryConnectViaInitialEndPoint,
        &JobConnectStation::TryConnectViaIncomingEndPoint, &JobConnectStation::TryConnectViaURLs,
        &JobConnectStation::TryWaitingForIncomingEndPoint,
    };
    if (mNextTechnique == std::size(kTechniques)) return SetStep(&JobConnectStation::ConnectionFailed);
    SetStep(kTechniques[mNextTechnique++]);
}

// Its object may be here, and still connected.
void JobConnectStation::TryConnectViaUndelete() {
    const Station* station = Station::Find(GetStation());
    if (!station || station->IsFaulty()) return SetStep(&JobConnectStation::SelectConnectionTechnique);
    const Station::_State state = station->GetState();
    if (state != Station::kJoining && state != Station::kParticipating)
        return SetStep(&JobConnectStation::ConnectionFailed);
    SetStep(station->IsConnected() ? &JobConnectStation::CompleteConnection
                                   : &JobConnectStation::SelectConnectionTechnique);
}

// This station may have joined through it.
void JobConnectStation::TryConnectViaInitialEndPoint() {
    const StationManager& manager = *StationManager::GetInstance();
    EndPoint* initial = manager.GetInitialStation() == GetStation() ? manager.GetInitialEndPoint() : nullptr;
    if (!initial || !initial->IsConnected()) return SetStep(&JobConnectStation::SelectConnectionTechnique);
    mEndPoint = initial;
    SetStep(&JobConnectStation::CompleteConnection);
}

// It may have connected to this station, which then connects back.
void JobConnectStation::TryConnectViaIncomingEndPoint() {
    mAttemptsLeft = 1;
    SetStep(&JobConnectStation::ConnectBack);
}

void JobConnectStation::TryWaitingForIncomingEndPoint() {
    mAttemptsLeft = 10;
    SetStep(&JobConnectStation::ConnectBack);
}

void JobConnectStation::TryAgain() {
    constexpr int32_t kPeriod = 100;
    mEndPoint = nullptr;
    if (mAttemptsLeft == 0) return SetStep(&JobConnectStation::SelectConnectionTechnique);
    SetStep(&JobConnectStation::ConnectBack);
    SetToWaiting(kPeriod);
}

void JobConnectStation::ConnectBack() {
    mAttemptsLeft--;
    if (StationConnectionManager::GetInstance()->IsDisconnectingFromSession())
        return SetStep(&JobConnectStation::ConnectionFailed);
    mEndPoint = DOCore::GetInstance()->GetStream().OpenEndPoint(GetStation().mValue);
    if (!mEndPoint) return TryAgain();
    if (mEndPoint->IsConnected()) return SetStep(&JobConnectStation::CompleteConnection);

    const auto finish = [job = Ref<JobConnectStation>(this)](EndPoint&, qResult result) {
        job->mResult = result;
        job->Resume();
    };
    const qResult begun = mEndPoint->_Connect(StationConnectionManager::CreateRequest(GetStation()), nullptr,
                                              finish, RootTransport::s_uiDefaultConnectionTimeout);
    if (!begun) return TryAgain();
    SetStep(&JobConnectStation::ProcessIncomingConnectionResult);
    SetToSuspended();
}

void JobConnectStation::ProcessIncomingConnectionResult() {
    if (!mResult) return TryAgain();
    SetStep(&JobConnectStation::CompleteConnection);
}

// The station that this one has joined through told where the others are; the session's master knows it, too.
void JobConnectStation::TryConnectViaURLs() {
    mURLs = StationManager::GetInstance()->RetrieveStationURLs(GetStation());
    SetStep(mURLs.empty() ? &JobConnectStation::RetrieveURLs : &JobConnectStation::ConnectViaURLs);
}

void JobConnectStation::RetrieveURLs() {
    Session* session = Session::GetInstance();
    if (!session) return SetStep(&JobConnectStation::SelectConnectionTechnique);
    mURLCall = MakeRef<RMCContext>();
    mURLCall->SetFlag(DOCallContext::kNeedsAuthority | DOCallContext::kToMaster);
    if (!session->Call<&Session::RetrieveURLs>(*mURLCall, &mURLs, StationHandle{GetStation()}))
        return SetStep(&JobConnectStation::ConnectionFailed);
    ResumeOnCallCompletion(*mURLCall, &JobConnectStation::ProcessRetrievedURLs);
}

void JobConnectStation::ProcessRetrievedURLs() { SetStep(&JobConnectStation::ConnectViaURLs); }

void JobConnectStation::ConnectViaURLs() {
    for (StationURL& url : mURLs) StationConnectionManager::CompleteURL(url);
    const bool begun = StationConnectionManager::GetInstance()->ConnectImpl(
        mConnection, StationConnectionManager::CreateRequest(GetStation()), nullptr, mURLs, &mEndPoint,
        RootTransport::s_uiDefaultConnectionTimeout);
    if (!begun) return SetStep(&JobConnectStation::SelectConnectionTechnique);
    ResumeOnCallCompletion(mConnection, &JobConnectStation::ProcessConnectionResult);
}

void JobConnectStation::ProcessConnectionResult() {
    SetStep(mConnection.GetOutcome() ? &JobConnectStation::CompleteConnection
                                     : &JobConnectStation::SelectConnectionTechnique);
}

// ---- The end

// Gives the connection to the station's object, which is made or brought back if need be.
bool JobConnectStation::AttachConnection() {
    const auto attach = [this](Station& station) {
        if (!mEndPoint) return;
        mEndPoint->RegisterEventHandler(ObjDupProtocol::GetInstance());
        mEndPoint->SetConnectionID(GetStation().mValue);
        station.SetConnection(mEndPoint.Get());
    };
    Station* station = Station::Find(GetStation());
    if (!station) {
        station = static_cast<Station*>(DuplicatedObject::CreateDuplica(GetStation(), {GetStation(), 1}));
        attach(*station);
        if (station->AddToStoreAsDuplica(Station::GetLocalStation(), nullptr)) return true;
        mEndPoint = station->ReleaseConnection();
        station->DeleteDuplicaMainRef();
        return false;
    }
    if (!station->IsConnected()) attach(*station);
    if (!station->HoldsMainReference()) {
        station->UndeleteMainRef();
        station->ClearAtEOS();
    }
    return true;
}

void JobConnectStation::CompleteConnection() {
    mIsConnected = true;
    if (!AttachConnection()) return SetStep(&JobConnectStation::ConnectionFailed);
    ReportJobCompletion();
    for (const auto& work : std::exchange(mWaitingWork, {})) work();

    const Ref<DOCallContext> fetch = CallRegister::GetInstance()->GetFetchContext(GetStation(), GetStation());
    if (!fetch) return SetStep(&JobConnectStation::ProcessConnectOrphanResult);
    mFetchesStation = true;
    mIsConnected = false;
    ResumeOnCallCompletion(*fetch, &JobConnectStation::ProcessConnectOrphanResult);
}

void JobConnectStation::ProcessConnectOrphanResult() {
    mFetchesStation = false;
    const Station* station = Station::Find(GetStation());
    const bool isHere = station && station->HoldsMainReference();
    SetStep(isHere ? &JobConnectStation::ConnectionSucceeded : &JobConnectStation::ConnectionFailed);
}

void JobConnectStation::ConnectionSucceeded() { SetToComplete(); }

void JobConnectStation::ConnectionFailed() {
    mFetchesStation = false;
    if (const auto fetch = CallRegister::GetInstance()->GetFetchContext(GetStation(), GetStation()))
        fetch->InternalCancel(CallContext::CallCancelled, DOCallContext::UnknownOutcome);
    mWaitingWork.clear();
    mEndPoint = nullptr;
    SetToComplete();
    ReportJobCompletion();
    if (Station* station = Station::Find(GetStation()))
        StationManager::GetInstance()->DisconnectStation(*station);
}

} // namespace Nimbrel

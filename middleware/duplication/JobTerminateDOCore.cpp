#include "middleware/duplication/JobTerminateDOCore.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationManager.h"
#include "middleware/runtime/Log.h"
#include "middleware/transport/RootTransport.h"

#include <algorithm>

namespace Nimbrel {

static constexpr int32_t kTerminationPeriod = 50;

JobTerminateDOCore::JobTerminateDOCore() { SetStep(&JobTerminateDOCore::WaitUntilReadyToTerminate); }

void JobTerminateDOCore::CheckExceptions() {
    if (!s_uiMaximumStepDuration || mIsCorrupted) return;
    const uint32_t longest =
        std::max(s_uiMaximumStepDuration, RootTransport::s_uiDefaultConnectionTimeout + 5000);
    if (GetStepDuration() > longest) SetStep(&JobTerminateDOCore::ReportDOCoreCorruption);
}

void JobTerminateDOCore::ReportDOCoreCorruption() {
    mIsCorrupted = true;
    DOCore::GetInstance()->SetToCorruptedState();
    DOCore::GetInstance()->TraceSystemState();
    _QLOG(EventLog::Error, "The duplicated objects of this station are corrupted");
    SetToComplete();
}

// ---- Agreeing with the others

static bool SessionIsOver() {
    const Session* session = Session::GetInstance();
    return !session || session->GetSystemState() == Session::kTerminating;
}

// A station that was still joining, which gets no other master in place of the one that it cannot reach.
static bool HasLostItsHost() {
    const Session* session = Session::GetInstance();
    const Station* local = Station::GetLocalInstance();
    const Station* host = session ? Station::Find(session->GetMasterStation()) : nullptr;
    const bool takesPart = local && local->GetState() == Station::kParticipating;
    return !takesPart && !(host && (host->IsLocal() || host->IsConnected()));
}

void JobTerminateDOCore::WaitUntilReadyToTerminate() {
    TerminateComponent(DOCore::GetInstance()->GetJoinState(), &JobTerminateDOCore::SyncTermination);
}

// Asks the session's master until that agrees. All of it is one step, so that it does not take for ever.
void JobTerminateDOCore::SyncTermination() {
    const bool isAgreed = mSyncCall && mSyncCall->GetState() == CallContext::CallSuccess && mMayTerminate;
    if (SessionIsOver() || isAgreed || HasLostItsHost())
        return SetStep(&JobTerminateDOCore::SetTerminatingState);
    SetToWaiting(kTerminationPeriod);
    if (mSyncCall && !mSyncCall->CallIsComplete()) return;
    mSyncCall = MakeRef<RMCContext>();
    mSyncCall->SetFlag(DOCallContext::kToMaster | DOCallContext::kNeedsMaster);
    mMayTerminate = false;
    Session::GetInstance()->Call<&Session::SynchronizeTermination>(*mSyncCall, &mMayTerminate,
                                                                   StationHandle{Station::GetLocalStation()});
}

// ---- Leaving

void JobTerminateDOCore::SetTerminatingState() {
    constexpr uint32_t kObserver = 4; // a type of process that can master nothing
    Session* session = Session::GetInstance();
    bool leavesObservers = false;
    Station::ForEach(
        [&](const Station& station) { leavesObservers |= station.GetProcessType() == kObserver; });
    if (Session::GetRole() == Session::kMaster && leavesObservers && !DuplicatedObject::SelectNewLocation())
        session->SetSystemState(Session::kTerminating);
    DOCore::GetInstance()->SetToTerminatingState();
    SetStep(&JobTerminateDOCore::ClearUserDOs);
}

void JobTerminateDOCore::ClearUserDOs() {
    TerminateComponent(DOCore::GetInstance()->GetUserDOs(), &JobTerminateDOCore::SetStationLeavingFlag);
}

void JobTerminateDOCore::SetStationLeavingFlag() {
    Station* local = Station::GetLocalInstance();
    if (local && local->GetState() == Station::kParticipating) local->LeaveSessionNormally();
    SetStep(&JobTerminateDOCore::ClearOtherCoreDOs);
}

// Masters go to other stations where they can, and then the duplicas are dropped.
void JobTerminateDOCore::ClearSubset(const Filter& filter, bool waitUntilGone,
                                     void (JobTerminateDOCore::*next)()) {
    bool isDone = true;
    DOSelections::ForEach<DuplicatedObject>([&](DuplicatedObject& object) {
        if (!filter(object) || !object.IsADuplicationMaster()) return;
        isDone = false;
        CallRegister::GetInstance()->SignalRelevantFetchContextes(object.GetHandle(),
                                                                  DOCallContext::ErrorLocalStationLeaving);
        if (!object.MigrationInProgress()) object.PrepareToLeave();
    });
    if (!isDone) return SetToWaiting(kTerminationPeriod);

    DOSelections::ForEach<DuplicatedObject>([&](DuplicatedObject& object) {
        if (filter(object)) object.RemoveFromStore(Station::GetLocalStation(), false);
    });
    if (waitUntilGone)
        DOSelections::ForEach<DuplicatedObject>([&](DuplicatedObject& object) { isDone &= !filter(object); },
                                                DOSelections::kAll);
    if (!isDone) return SetToWaiting(kTerminationPeriod);
    SetStep(next);
}

static bool IsStation(const DuplicatedObject& object) { return object.IsAKindOf(StationHandle::kClassID); }
static bool IsSession(const DuplicatedObject& object) { return object.GetHandle() == g_hdoSession; }

void JobTerminateDOCore::ClearOtherCoreDOs() {
    ClearSubset(
        [](const DuplicatedObject& object) {
            return object.IsACoreDO() && !object.IsWellKnown() && !IsStation(object);
        },
        false, &JobTerminateDOCore::ClearWellKnownDOs);
}

void JobTerminateDOCore::ClearWellKnownDOs() {
    ClearSubset([](const DuplicatedObject& object) { return object.IsWellKnown() && !IsSession(object); },
                true, &JobTerminateDOCore::HandOverSession);
}

void JobTerminateDOCore::HandOverSession() {
    Session* session = Session::GetInstance();
    if (Session::GetRole() != Session::kMaster) return SetStep(&JobTerminateDOCore::TerminateStationManager);
    if (session->MigrationInProgress()) return SetToWaiting(kTerminationPeriod);
    const DOHandle next = SessionIsOver() ? DOHandle() : DuplicatedObject::SelectNewLocation();
    if (next && session->AttemptEmigration(next)) return SetToWaiting(kTerminationPeriod);
    DOCore::GetInstance()->GetSessionDiscoveryTable().Delete();
    SetStep(&JobTerminateDOCore::TerminateStationManager);
}

void JobTerminateDOCore::TerminateStationManager() {
    TerminateComponent(DOCore::GetInstance()->GetStationManager(), &JobTerminateDOCore::ClearOwnStations);
}

void JobTerminateDOCore::ClearOwnStations() {
    ClearSubset(
        [](const DuplicatedObject& object) { return IsStation(object) && object.IsADuplicationMaster(); },
        false, &JobTerminateDOCore::ClearSession);
}

void JobTerminateDOCore::ClearSession() {
    ClearSubset(IsSession, true, &JobTerminateDOCore::ClearAllStations);
}

void JobTerminateDOCore::ClearAllStations() {
    ClearSubset(IsStation, true, nullptr);
    if (GetState() != Running) return;
    DOCore::GetInstance()->SetToTerminatedState();
    SetToComplete();
}

} // namespace Nimbrel

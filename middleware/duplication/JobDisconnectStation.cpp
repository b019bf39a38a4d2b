#include "middleware/duplication/JobDisconnectStation.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Station.h"

namespace Nimbrel {

static constexpr int32_t kDisconnectPeriod = 100;

JobDisconnectStation::JobDisconnectStation(Station& station)
    : JobChangeConnection(station.GetHandle()), mObject(&station) {
    SetStep(&JobDisconnectStation::DeleteMainReference);
}

Station& JobDisconnectStation::GetObject() const { return static_cast<Station&>(*mObject); }

// A newer job wants the station back.
void JobDisconnectStation::CheckExceptions() {
    if (!DOCore::GetInstance()) return SetToComplete();
    if (IsSuperseded() && !HasReported()) SetStep(&JobDisconnectStation::WaitForCancellationComplete);
}

void JobDisconnectStation::DeleteMainReference() {
    if (GetObject().HoldsMainReference()) GetObject().RemoveFromStore(Station::GetLocalStation(), false);
    GetObject().ReleaseSystemReferences();
    SetStep(&JobDisconnectStation::WaitForLastReference);
}

void JobDisconnectStation::WaitForLastReference() {
    if (GetObject().GetRefCount() > 1) return SetToWaiting(kDisconnectPeriod);
    ObjDupProtocol::GetInstance()->QueueEOS(GetStation());
    SetStep(&JobDisconnectStation::WaitForEOS);
}

void JobDisconnectStation::WaitForEOS() {
    if (!DOCore::GetInstance()->IsTerminated() && !GetObject().AtEOS())
        return SetToWaiting(kDisconnectPeriod);
    SetStep(&JobDisconnectStation::InitiateDisconnection);
}

void JobDisconnectStation::InitiateDisconnection() {
    constexpr uint32_t kTimeout = 5000;
    mEndPoint = GetObject().ReleaseConnection();
    SetStep(&JobDisconnectStation::CompleteDisconnection);
    const auto resume = [job = Ref<JobDisconnectStation>(this)](EndPoint&, qResult) { job->Resume(); };
    if (mEndPoint && mEndPoint->IsConnected() && mEndPoint->_Disconnect(resume, kTimeout)) SetToSuspended();
}

void JobDisconnectStation::CompleteDisconnection() {
    mEndPoint = nullptr;
    SetToComplete();
    mObject = {};
    ReportJobCompletion();
}

void JobDisconnectStation::WaitForCancellationComplete() {
    ReportJobCompletion();
    SetToComplete();
    mObject = {};
}

} // namespace Nimbrel

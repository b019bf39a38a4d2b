#include "middleware/duplication/DOCallContext.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemError.h"

#include <algorithm>

namespace Nimbrel {

// ---- DOCallContext

const char* DOCallContext::GetOutcomeString(qResult outcome) {
    static constexpr std::pair<uint32_t, const char*> kNames[] = {
        {qResult::kSuccess, "Success"},
        {Success, "Success"},
        {CallPostponed, "CallPostponed"},
        {UnknownOutcome, "UnknownOutcome"},
        {ErrorAccessDenied, "ErrorAccessDenied"},
        {ErrorInvalidParameters, "ErrorInvalidParameters"},
        {ErrorStationNotReached, "ErrorStationNotReached"},
        {ErrorTargetStationDisconnect, "ErrorTargetStationDisconnect"},
        {ErrorLocalStationLeaving, "ErrorLocalStationLeaving"},
        {ErrorObjectNotFound, "ErrorObjectNotFound"},
        {ErrorInvalidRole, "ErrorInvalidRole"},
        {ErrorCallTimeout, "ErrorCallTimeout"},
        {ErrorRMCDispatchFailed, "ErrorRMCDispatchFailed"},
        {ErrorMigrationInProgress, "ErrorMigrationInProgress"},
        {ErrorNoAuthority, "ErrorNoAuthority"},
    };
    const auto name = std::ranges::find(kNames, outcome.GetCode(), &std::pair<uint32_t, const char*>::first);
    return name != std::end(kNames) ? name->second : "InvalidOutcome";
}

DOCallContext::DOCallContext(DOHandle targetStation, bool waits)
    : mSourceStation(Station::GetLocalStation()) {
    SetTargetStation(targetStation);
    if (waits) SetFlag(kWaits);
}

DOCallContext::~DOCallContext() {
    if (mRegister) mRegister->Unregister(*this);
}

void DOCallContext::SetTargetStation(DOHandle station) {
    mTargetStation = station;
    if (station)
        SetFlag(kToTargetStation);
    else
        ClearFlag(kToTargetStation);
}

unsigned DOCallContext::GetTargetCount() const {
    if (FlagIsSet(kToDuplicas) || FlagIsSet(kToAllStations)) return 2;
    const unsigned targets = FlagIsSet(kToMaster) + FlagIsSet(kToTargetStation) + FlagIsSet(kToLocalStation);
    return std::min(targets, 2u);
}

bool DOCallContext::FlagsAreValid() const {
    const DuplicatedObject* object = DuplicatedObject::Find(mTargetObject);
    const bool fromDuplica = FlagIsSet(kToDuplicas) && object && !object->IsADuplicationMaster();
    const bool looksForMaster = FlagIsSet(kNeedsMaster) || FlagIsSet(kNeedsAuthority);
    return CallContext::FlagsAreValid() && !fromDuplica &&
           !(FlagIsSet(kOneWay) && GetType() != kMethodCall) && !(looksForMaster && !FlagIsSet(kToMaster));
}

void DOCallContext::SignalOutcome(DOHandle station, qResult outcome) {
    ProcessOutcome(station, outcome);
    if (outcome == Success)
        SignalSuccess();
    else
        SignalFailure(outcome ? qResult(UnknownOutcome) : outcome);
}

bool DOCallContext::InternalCancel(State state, qResult outcome) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (GetState() != CallInProgress || (FlagIsSet(kCannotBeCancelled) && state == CallCancelled)) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    SetStateImpl(state, outcome, true);
    return true;
}

void DOCallContext::ProcessCallCompletion() {
    if (mRegister) mRegister->Unregister(*this);
}

// ---- RMCContext

bool RMCContext::PrepareCallMessage(DOHandle object, uint16_t method, ResultReader readResults) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    CallRegister* calls = CallRegister::GetInstance();
    if (!object.GetDOID() || !calls || !InitiateSpecialCall()) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    SetTargetObject(object);
    mReadResults = std::move(readResults);
    if (!calls->Register(*this)) {
        SignalFailure(UnknownOutcome);
        return false;
    }
    mCallMessage.emplace(
        CreateMessage(RMCCallMsg{GetID(), GetFlags(), {GetSourceStation()}, object, method}));
    return true;
}

bool RMCContext::PerformCall() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const Ref<CallContext> alive = this;
    const qResult sent = mCallMessage->HasFailed() ? ErrorInvalidParameters : SendCallMessage();
    if (!sent || !FlagIsSet(kFollowsMaster)) mCallMessage.reset();
    if (!sent)
        SignalFailure(sent);
    else if (FlagIsSet(kOneWay))
        SignalSuccess();
    return bool(sent);
}

bool RMCContext::PerformCallAndWait() {
    const Ref<CallContext> alive = this;
    if (!PerformCall()) return false;
    if (!FlagIsSet(kWaits) || FlagIsSet(kOneWay)) return true;
    return Wait(Time::kForever) && GetState() == CallSuccess;
}

qResult RMCContext::SendCallMessage() {
    const unsigned targets = GetTargetCount();
    if (targets == 0) return ErrorNoTarget;
    if ((targets > 1 && !FlagIsSet(kOneWay)) || !FlagsAreValid()) return ErrorInvalidParameters;

    const uint32_t flags = (FlagIsSet(kUnreliable) ? 0 : EndPoint::kReliable) |
                           (FlagIsSet(kMark) ? EndPoint::kMark : 0) |
                           (FlagIsSet(kSendNow) ? EndPoint::kSendNow : 0);
    const auto sendTo = [&](DOHandle station) {
        Station* target = Station::Find(station);
        return target && target->HoldsMainReference() && target->Send(*mCallMessage, flags);
    };
    if (FlagIsSet(kToTargetStation) && !sendTo(mTargetStation)) return ErrorStationNotReached;

    DuplicatedObject* object = DuplicatedObject::Find(GetTargetObject());
    if (FlagIsSet(kToMaster)) {
        if (!object) return ErrorObjectNotFound;
        mTargetStation = object->GetMasterStation();
        if (!sendTo(mTargetStation)) return ErrorStationNotReached;
    }
    if (FlagIsSet(kToLocalStation)) {
        mTargetStation = Station::GetLocalStation();
        if (!sendTo(mTargetStation)) return ErrorStationNotReached;
    }
    if (FlagIsSet(kToAllStations)) Station::ForEach([&](Station& station) { sendTo(station.GetHandle()); });
    if (FlagIsSet(kToDuplicas) && object) object->SendToAllDuplicas(*mCallMessage, flags);
    return qResult::kSuccess;
}

void RMCContext::ProcessResponse(qResult outcome, Message& results) {
    if (GetState() != CallInProgress) return;
    if (outcome == Success) {
        const bool isWhole = !mReadResults || mReadResults(results);
        return isWhole ? SignalSuccess(Success) : SignalFailure(qResult::kBufferOverflow);
    }
    const bool masterHasMoved = outcome == ErrorInvalidRole || outcome == ErrorNoAuthority;
    if (masterHasMoved && FlagIsSet(kFollowsMaster) && mCallMessage) {
        const qResult sent = SendCallMessage();
        return sent ? void() : SignalFailure(sent == ErrorObjectNotFound ? sent : ErrorStationNotReached);
    }
    SignalFailure(outcome ? qResult(UnknownOutcome) : outcome);
}

// ---- CallRegister

CallRegister* CallRegister::GetInstance() {
    ObjDupProtocol* protocol = ObjDupProtocol::GetInstance();
    return protocol ? &protocol->GetCallRegister() : nullptr;
}

CallRegister::~CallRegister() {
    CancelPeriodicJobs();
    while (!mCalls.empty()) Unregister(*mCalls.begin()->second);
}

void CallRegister::Start() {
    constexpr int32_t kPeriod = 100;
    mExpiryJob = MakeRef<MethodCallJob>([this] { CancelExpiredCalls(); }, kPeriod);
    Scheduler::GetInstance()->Queue(mExpiryJob);
}

void CallRegister::CancelPeriodicJobs() {
    if (mExpiryJob) Scheduler::GetInstance()->Cancel(*mExpiryJob);
    mExpiryJob = nullptr;
}

bool CallRegister::Register(DOCallContext& call) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    constexpr std::size_t kMostCalls = 0xFFFF;
    if (mCalls.size() == kMostCalls) return false;
    while (mNextID == 0 || mCalls.contains(mNextID)) mNextID++;
    call.mID = mNextID++;
    call.mRegister = this;
    mCalls[call.mID] = &call;
    return true;
}

void CallRegister::Unregister(DOCallContext& call) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mCalls.erase(call.mID);
    call.mID = 0;
    call.mRegister = nullptr;
}

Ref<DOCallContext> CallRegister::Find(uint16_t id) const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto call = mCalls.find(id);
    return call != mCalls.end() ? call->second : nullptr;
}

// Calls may end, and others begin, during the walk.
template <class Condition, class Work> void CallRegister::ForEach(Condition condition, Work work) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    for (auto entry = mCalls.begin(); entry != mCalls.end();) {
        const uint16_t id = entry->first;
        const Ref<DOCallContext> call = entry->second;
        if (call->GetState() == CallContext::CallInProgress && condition(*call)) work(*call);
        entry = mCalls.upper_bound(id);
    }
}

void CallRegister::CancelExpiredCalls() {
    const Time now = Time::GetTime();
    ForEach([now](DOCallContext& call) { return call.GetDeadline() && call.GetDeadline() < now; },
            [](DOCallContext& call) {
                call.InternalCancel(CallContext::CallFailure, DOCallContext::ErrorCallTimeout);
            });
}

void CallRegister::CancelCallToStation(DOHandle station) {
    ForEach([station](DOCallContext& call) { return call.GetTargetStation() == station; },
            [](DOCallContext& call) { call.ProcessFault(); });
}

void CallRegister::QueueCancelCallToStation(DOHandle station) {
    Scheduler::GetInstance()->Queue(MakeRef<MethodCallJob>([station] {
        if (CallRegister* calls = GetInstance()) calls->CancelCallToStation(station);
    }));
}

void CallRegister::CancelPendingCalls() {
    ForEach([](DOCallContext&) { return true; },
            [](DOCallContext& call) {
                call.InternalCancel(CallContext::CallFailure, DOCallContext::ErrorLocalStationLeaving);
            });
}

void CallRegister::SignalRelevantFetchContextes(DOHandle object, qResult outcome) {
    ForEach(
        [object](DOCallContext& call) {
            return call.GetType() == DOCallContext::kFetch && call.GetTargetObject() == object;
        },
        [outcome](DOCallContext& call) { call.SignalOutcome(call.GetTargetStation(), outcome); });
}

Ref<DOCallContext> CallRegister::FindInProgress(DOCallContext::Type type, DOHandle object,
                                                DOHandle station) const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    for (const auto& [id, call] : mCalls) {
        const bool isTarget = !station || call->GetTargetStation() == station;
        if (call->GetType() == type && call->GetTargetObject() == object && isTarget &&
            call->GetState() == CallContext::CallInProgress)
            return call;
    }
    return nullptr;
}

Ref<DOCallContext> CallRegister::GetFetchContext(DOHandle object, DOHandle station) const {
    return FindInProgress(DOCallContext::kFetch, object, station);
}

bool CallRegister::MigrationInProgress(DOHandle object, DOHandle station) const {
    return bool(FindInProgress(DOCallContext::kMigration, object, station));
}

} // namespace Nimbrel

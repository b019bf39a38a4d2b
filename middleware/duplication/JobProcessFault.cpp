#include "middleware/duplication/JobProcessFault.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"

#include <algorithm>

namespace Nimbrel {

static constexpr int32_t kRecoveryPeriod =
    100; // milliseconds between two looks at a recovery, and before another try

void JobProcessFault::Start(DOHandle faultyStation) {
    constexpr int32_t kDelay = 1500; // so that all stations have noticed
    const auto job = MakeRef<JobProcessFault>(faultyStation);
    if (job->ShouldStop()) return;
    job->SetToWaiting(kDelay);
    Scheduler::GetInstance()->Queue(job);
}

JobProcessFault::JobProcessFault(DOHandle faultyStation)
    : mFaultyStation(faultyStation), mFaultState(&DOCore::GetInstance()->GetFaultState()),
      mFaultUse(*mFaultState) {}

bool JobProcessFault::ShouldStop() const {
    const DOCore* core = DOCore::GetInstance();
    return !core || core->IsTerminated() || !Station::GetLocalInstance() || !Station::Find(mFaultyStation) ||
           Session::GetPersistantState() == Session::kTerminating;
}

void JobProcessFault::Execute() {
    const bool isStopped =
        ShouldStop() || (GetExecutionCount() == 0 && Station::Find(mFaultyStation)->TestAndSetFaultFlag());
    if (isStopped) return SetToComplete();
    if (mRecoveries.empty() && !BeginNextPhase()) return SetToComplete();
    for (Recovery& recovery : mRecoveries) Work(recovery);
    mRecoveries.remove_if([](const Recovery& recovery) { return recovery.mState == Recovery::kOver; });
    SetToWaiting(kRecoveryPeriod);
}

// The referee first, since it decides about the others; the stations last. False when nothing is left.
bool JobProcessFault::BeginNextPhase() {
    if (DOCore::GetInstance()->HasStartedTermination()) return false;
    if (s_bTreatFaultAsPartial) SignalPartialFault();
    const auto begin = [this](auto condition) {
        bool hasBegun = false;
        DOSelections::ForEach<RootDO>([&](RootDO& object) {
            if (object.GetMasterStation() != mFaultyStation || !condition(object)) return;
            hasBegun = true;
            Begin(object);
        });
        return hasBegun;
    };
    const auto isStation = [](const RootDO& object) { return object.IsAKindOf(StationHandle::kClassID); };
    return begin([](const RootDO& object) { return object.GetHandle() == g_hdoPromotionReferee; }) ||
           begin([&](const RootDO& object) { return !isStation(object); }) || begin(isStation);
}

void JobProcessFault::Begin(DuplicatedObject& object) {
    if (object.IsWellKnown() || object.ApproveFaultRecovery())
        mRecoveries.emplace_back().mObject = object.GetHandle();
    else
        object.DeleteDuplicaMainRef();
}

void JobProcessFault::SignalPartialFault() const {
    if (mFaultyStation.GetDOID() >= Station::GetLocalStation().GetDOID()) return;
    Station::ForEach([this](Station& station) {
        if (station.IsAPeer() && station.GetHandle() != mFaultyStation) station.SignalFault(false);
    });
}

// ---- One recovery

void JobProcessFault::Work(Recovery& recovery) {
    if (Time::GetTime() < recovery.mRetry) return;
    DuplicatedObject* object = DuplicatedObject::Find(recovery.mObject);
    // It may have got another master meanwhile; to insist on one of its own would only part the stations.
    const bool isPending = recovery.mState <= Recovery::kIsElected;
    if (!object || !object->HoldsMainReference() ||
        (isPending && object->GetMasterStation() != mFaultyStation)) {
        recovery.mState = Recovery::kOver;
        return;
    }
    if (recovery.mState == Recovery::kBegins) Elect(recovery, *object);
    if (recovery.mState == Recovery::kElects) PollElection(recovery);
    if (recovery.mState == Recovery::kIsElected) return Complete(recovery, *object);
    if (recovery.mState == Recovery::kConfirms || recovery.mState == Recovery::kDeclines)
        PollConfirmation(recovery);
}

void JobProcessFault::Elect(Recovery& recovery, DuplicatedObject& object) {
    constexpr uint8_t kAnyClock = 255;
    PromotionReferee* referee = PromotionReferee::GetInstance();
    recovery.mCall = MakeRef<RMCContext>();
    if (!referee) {
        recovery.mElection = {Station::GetLocalStation(), kAnyClock};
        recovery.mState = Recovery::kIsElected;
    } else if (referee->InitiateNewMasterElection(*recovery.mCall, recovery.mElection, object,
                                                  mFaultyStation)) {
        recovery.mState = Recovery::kIsElected;
    } else {
        recovery.mState = Recovery::kElects;
    }
}

void JobProcessFault::PollElection(Recovery& recovery) {
    if (!recovery.mCall->CallIsComplete()) return;
    const bool isElected =
        recovery.mCall->GetState() == CallContext::CallSuccess && recovery.mElection.mNewMaster;
    recovery.mState = isElected ? Recovery::kIsElected : Recovery::kBegins;
    if (!isElected) recovery.mRetry = Time::GetTime() + kRecoveryPeriod;
}

void JobProcessFault::Complete(Recovery& recovery, DuplicatedObject& object) {
    const auto& [newMaster, newClock] = recovery.mElection;
    const bool hasRecovered = object.PerformFaultRecovery(newMaster, {newClock});
    PromotionReferee* referee = PromotionReferee::GetInstance();
    recovery.mState = Recovery::kOver;
    const bool isReferee = &object == referee;
    if (!referee || isReferee || (hasRecovered && newMaster != Station::GetLocalStation())) return;

    recovery.mCall = MakeRef<RMCContext>();
    PromotionReferee::PrepareCall(*recovery.mCall);
    if (hasRecovered)
        referee->Call<&PromotionReferee::ConfirmElection>(*recovery.mCall, nullptr, recovery.mObject,
                                                          mFaultyStation, StationHandle{newMaster});
    else
        referee->Call<&PromotionReferee::DeclinePromotion>(*recovery.mCall, nullptr, recovery.mObject,
                                                           mFaultyStation);
    recovery.mState = hasRecovered ? Recovery::kConfirms : Recovery::kDeclines;
}

// Whether the referee has heard of it or not: the master is the master.
void JobProcessFault::PollConfirmation(Recovery& recovery) {
    if (recovery.mCall->CallIsComplete()) recovery.mState = Recovery::kOver;
}

} // namespace Nimbrel

#include "middleware/duplication/SessionClock.h"

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Instance.h"
#include "middleware/runtime/Log.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemError.h"

#include <algorithm>
#include <cmath>

namespace Nimbrel {

// ---- LocalClock

static PseudoGlobalVariable<Time> gLocalStart;

Time LocalClock::GetTime() { return Time(Time::GetTime() - *gLocalStart); }
void LocalClock::SetStart(Time start) { *gLocalStart = start; }

// ---- Chrono

bool Chrono::Start() {
    if (mIsRunning) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    mAccumulated = 0;
    mStart = Time::GetTime();
    return mIsRunning = true;
}

int32_t Chrono::Stop() {
    if (!mIsRunning) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return -1;
    }
    mAccumulated = Elapsed();
    mIsRunning = false;
    return mAccumulated;
}

int32_t Chrono::Elapsed() const {
    return mAccumulated + (mIsRunning ? int32_t(Time::GetTime() - mStart) : 0);
}

// ---- SessionClock

DOHandle g_hdoSessionClock;

const DOFace SessionClock::kFace = {
    .mName = "SessionClock",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<SessionClock>,
    .mTraits = DOFace::kGlobal | DOFace::kBootstrap,
    .mDataSets = {},
    .mMethods = {Remote<&SessionClock::AdjustTime>("AdjustTime", {kObjectsMaster}),
                 Remote<&SessionClock::SyncRequest>("SyncRequest", {.mOn = kOnMaster}),
                 Remote<&SessionClock::SyncResponse>("SyncResponse", {kObjectsMaster})},
};

SessionClock::~SessionClock() { StopSyncPulse(); }

SessionClock* SessionClock::GetInstance() { return Find<SessionClock>(g_hdoSessionClock); }

Time SessionClock::GetTime() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const SessionClock* clock = GetInstance();
    return clock ? clock->Now() : Time();
}

bool SessionClock::IsInitializedOrDisabled() {
    const SessionClock* clock = GetInstance();
    return clock && (clock->mIsInitialized || !s_bEnabled);
}

static bool SetPositive(uint32_t& setting, uint32_t value) {
    if (value == 0) {
        SystemError::SignalError(SystemError::kOutOfRange);
        return false;
    }
    setting = value;
    return true;
}
bool SessionClock::SetMinimumNbSyncPulse(uint32_t pulses) { return SetPositive(s_uiMinNbSyncPulse, pulses); }
bool SessionClock::SetSyncPulseSampleSize(uint32_t samples) {
    return SetPositive(s_uiSyncPulseSampleSize, samples);
}

void SessionClock::CreateWellKnownSessionClock() {
    auto* clock = static_cast<SessionClock*>(CreateWellKnown(g_hdoSessionClock));
    if (!clock) return;
    clock->StartTheTime();
    clock->Publish(Time::kForever);
}

// ---- The time

Time SessionClock::ScaledLocalTime() const {
    const Time local = LocalClock::GetTime();
    return mRealTimeRatio == 1 ? local : local.Scale(mRealTimeRatio);
}

// Never 0, which means that there is no clock.
Time SessionClock::Now() const {
    if (!mIsSynchronized) return Time(1);
    const Time now = ScaledLocalTime() + int64_t(mAverageOffset);
    return now ? now : Time(1);
}

// The first samples have equal weight, and later ones replace a part of what is known.
void SessionClock::Synchronize(int64_t offset, float weight) {
    const float share = mTotalWeight + weight < 1 ? weight / (mTotalWeight + weight) : weight;
    mAverageOffset += double(share) * (double(offset) - mAverageOffset);
    mTotalWeight += weight;
    mIsSynchronized = true;
}

void SessionClock::SetTime(Time time) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    Synchronize(time - ScaledLocalTime(), 1);
}

void SessionClock::StartTheTime() {
    SetTime(Time(0));
    mIsInitialized = true;
}

void SessionClock::AdjustTime(int64_t milliseconds) { SetTime(Now() + milliseconds); }

bool SessionClock::SetRealTimeRatio(float ratio) {
    if (!(ratio >= 0)) {
        SystemError::SignalError(SystemError::kOutOfRange);
        return false;
    }
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const Time now = Now();
    mRealTimeRatio = ratio;
    if (mIsSynchronized) SetTime(now);
    return true;
}

// ---- Asking for it

void SessionClock::StartSyncPulse() {
    class JobSendPulse : public Job {
        void Execute() override {
            constexpr int32_t kFirstDelay = 20;
            SessionClock* clock = SessionClock::GetInstance();
            if (!clock) return;
            if (!s_bEnabled) return SetToSuspended();
            clock->SendSyncRequest();
            SetToWaiting(clock->mPulseCount < s_uiSyncPulseSampleSize ? kFirstDelay : s_tiPulseDelay);
        }
        bool SkipWaitDelayAtTermination() const override { return true; }
    };
    if (mPulseJob) return;
    mPulseJob = MakeRef<JobSendPulse>();
    Scheduler::GetInstance()->Queue(mPulseJob);
}

void SessionClock::StopSyncPulse() {
    if (mPulseJob && Scheduler::GetInstance()) Scheduler::GetInstance()->Cancel(*mPulseJob);
    mPulseJob = nullptr;
}

static constexpr uint32_t kAtOnce =
    DOCallContext::kOneWay | DOCallContext::kUnreliable | DOCallContext::kSendNow;

void SessionClock::SendSyncRequest() {
    const auto call = MakeRef<RMCContext>();
    call->SetFlag(kAtOnce | DOCallContext::kToMaster);
    mRequestTime = LocalClock::GetTime();
    Call<&SessionClock::SyncRequest>(*call, nullptr, uint64_t(mRequestTime.GetMilliseconds()));
}

void SessionClock::SyncRequest(const Caller& caller, uint64_t requestTime) {
    const auto delay = int32_t(LocalClock::GetTime() - caller.mIOTime);
    const auto call = MakeRef<RMCContext>(caller.mStation);
    call->SetFlag(kAtOnce);
    Call<&SessionClock::SyncResponse>(*call, nullptr, requestTime, uint64_t(Now().GetMilliseconds()), delay);
}

// The master's time comes from another station: it can be anything.
void SessionClock::SyncResponse(const Caller& caller, uint64_t requestTime, uint64_t masterTime,
                                int32_t masterDelay) {
    if (!IsADuplica()) return;
    const Time now = LocalClock::GetTime();
    int64_t localDelay = now - caller.mIOTime;
    int64_t otherDelay = masterDelay;
    if (s_bAdjustForStationLatency) {
        Station* local = Station::GetLocalInstance();
        Station* master = Station::Find(GetMasterStation());
        if (local && master) {
            otherDelay += int64_t(master->GetConnectionInfo().mInputLatency) +
                          local->GetConnectionInfo().mOutputLatency;
            localDelay += int64_t(local->GetConnectionInfo().mInputLatency) +
                          master->GetConnectionInfo().mOutputLatency;
        }
    }
    const auto roundTrip = int32_t(uint32_t(now.GetMilliseconds()) - uint32_t(requestTime));
    int64_t correction = (roundTrip - otherDelay - localDelay) / 2 + localDelay;
    if (!s_bAdjustForStationLatency) correction = std::max<int64_t>(correction, 0);

    const auto target = int64_t(masterTime + uint64_t(correction));
    constexpr int64_t kLargestOffset = int64_t(1) << 52;
    const auto offset = int64_t(uint64_t(target) - uint64_t(ScaledLocalTime().GetMilliseconds()));
    Synchronize(std::clamp(offset, -kLargestOffset, kLargestOffset),
                mIsSynchronized ? 1.0f / float(s_uiSyncPulseSampleSize) : 1);
    if (++mPulseCount >= s_uiMinNbSyncPulse) mIsInitialized = true;
}

void SessionClock::OperationEnd(DOOperation& operation) {
    switch (operation.GetType()) {
    case DOOperation::kAddToStore:
    case DOOperation::kChangeMasterStation:
        if (IsADuplica()) return StartSyncPulse();
        StopSyncPulse();
        mIsInitialized = true;
        return;
    case DOOperation::kRemoveFromStore:
        return StopSyncPulse();
    default:
        return;
    }
}

// ---- SessionClockExtension

SessionClockExtension::SessionClockExtension() : SystemComponent("SessionClock extension") {
    Time::s_pfGetSessionTime = SessionClock::GetTime;
    OutputFormat::s_pfResolvers[OutputFormat::kSessionTime] = [] {
        return uint32_t(SessionClock::GetTime().GetMilliseconds());
    };
    Session::RegisterWellKnownDOsFactory(SessionClock::CreateWellKnownSessionClock);
}

SessionClockExtension::~SessionClockExtension() {
    Session::UnregisterWellKnownDOsFactory(SessionClock::CreateWellKnownSessionClock);
}

} // namespace Nimbrel

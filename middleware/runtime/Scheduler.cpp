#include "middleware/runtime/Scheduler.h"

#include "middleware/runtime/Core.h"
#include "middleware/runtime/Log.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/SystemError.h"
#include "middleware/runtime/Thread.h"

#include "platform/Clock.h"

#include <algorithm>
#include <typeinfo>

namespace Nimbrel {

namespace {

thread_local int tDispatchDepth = 0;

class DispatchScope {
public:
    DispatchScope() { tDispatchDepth++; }
    ~DispatchScope() { tDispatchDepth--; }
};

bool Expired(Time deadline) { return Time::ConvertDeadlineToTimeout(deadline) == 0; }

} // namespace

Scheduler* Scheduler::GetInstance() {
    Core* core = Core::GetInstance();
    return core ? &core->GetScheduler() : nullptr;
}

Scheduler::Scheduler() = default;
Scheduler::~Scheduler() { StopDispatcherThread(); }

void Scheduler::StartDispatcherThread() {
    mDispatcherThread = std::make_unique<ObjectThread>("Scheduler", [this] {
        while (!mStopping) Dispatch(100, kKeepWaiting);
    });
    mDispatcherThread->Launch();
}

void Scheduler::StopDispatcherThread() {
    if (!mDispatcherThread) return;
    mStopping = true;
    mDispatcherThread->Wait(Time::kForever);
    ScopedCS lock(s_csGlobalSystemLock);
    mDispatcherThread.reset();
}

// ---- Jobs

void Scheduler::Queue(Ref<Job> job, bool atFront) {
    ScopedCS lock(s_csGlobalSystemLock);
    const auto file = [&](Jobs& jobs) { jobs.insert(atFront ? jobs.begin() : jobs.end(), job); };
    switch (job->GetState()) {
    case Job::Initial:
        job->SetToReady();
        [[fallthrough]];
    case Job::Ready:
        file(mReady);
        break;
    case Job::Suspended:
        file(mSuspended);
        break;
    case Job::Waiting:
        mTimed.emplace(Time::GetTime() + job->GetWaitDelay(), job);
        break;
    case Job::Running:
    case Job::Complete:
        return;
    }
    mJobCount.Inc();
}

bool Scheduler::Cancel(Job& job) {
    ScopedCS lock(s_csGlobalSystemLock);
    const Ref<Job> alive = &job; // until the queue has let go of it
    const auto is = [&job](const Ref<Job>& queued) { return queued == &job; };
    const auto timed =
        std::find_if(mTimed.begin(), mTimed.end(), [&](const auto& entry) { return is(entry.second); });
    if (timed != mTimed.end())
        mTimed.erase(timed);
    else if (!mReady.remove_if(is) && !mSuspended.remove_if(is))
        return std::exchange(job.mReturnsToQueue, false);
    mJobCount.Dec();
    return true;
}

void Scheduler::RegisterSpecialDispatchJob(Ref<Job> job) {
    ScopedCS lock(s_csGlobalSystemLock);
    mSpecial.push_back(std::move(job));
}

void Scheduler::UnregisterSpecialDispatchJob(const Job& job) {
    ScopedCS lock(s_csGlobalSystemLock);
    mSpecial.remove_if([&](const auto& special) { return special == &job; });
}

uint32_t Scheduler::GetTotalQueueSize() const {
    ScopedCS lock(s_csGlobalSystemLock);
    return uint32_t(mReady.size() + mSuspended.size() + mTimed.size());
}

void Scheduler::ClearAllQueues() {
    ScopedCS lock(s_csGlobalSystemLock);
    // What a dying job queues in its turn goes too.
    while (GetTotalQueueSize() > 0) {
        const Jobs ready = std::exchange(mReady, {});
        const Jobs suspended = std::exchange(mSuspended, {});
        const auto timed = std::exchange(mTimed, {});
    }
    mJobCount.SetCurrent(0);
}

// ---- Running them

void Scheduler::Dispatch(uint32_t milliseconds, uint32_t flags) {
    const DispatchScope scope;
    const Time deadline = Time::ConvertTimeoutToDeadline(milliseconds);
    SpecialDispatch(deadline);
    if (flags & kSpecialOnly) return;

    DispatchBegins();
    RunReadyJobs(deadline);
    while (flags & kKeepWaiting && !mStopping && !Expired(deadline)) {
        Platform::Sleep(1);
        SpecialDispatch(deadline);
        RunReadyJobs(deadline);
    }
    DispatchEnds();
    if (!Expired(deadline)) SpecialDispatch(deadline);
}

void Scheduler::SpecialDispatch(Time deadline) {
    ScopedCS lock(s_csGlobalSystemLock);
    for (const Ref<Job>& job : Jobs(mSpecial)) {
        if (job->GetState() == Job::Running) continue; // it dispatches in its turn
        job->SetToReady();
        Run(job, deadline, true);
        job->SetToInitial();
    }
}

// In stepped time a dispatch never runs out of time, so it ends after a number of jobs.
void Scheduler::RunReadyJobs(Time deadline) {
    constexpr int kMostJobs = 1000;
    for (int jobs = 0; RunNextJob(deadline) && !Expired(deadline); jobs++) {
        if (ClockIsStepped() && jobs == kMostJobs) return;
    }
}

// Others get their turn at the lock between any two jobs.
bool Scheduler::RunNextJob(Time deadline) {
    ScopedCS lock(s_csGlobalSystemLock);
    QueueNewlyReadyJobs();
    if (mReady.empty()) return false;
    const Ref<Job> job = mReady.front();
    mReady.pop_front();
    mJobCount.Dec();
    ProfilingUnit::Scope time(mJobProcessing);
    Run(job, deadline, false);
    return true;
}

void Scheduler::Run(Ref<Job> job, Time deadline, bool special) {
    job->mReturnsToQueue = !special;
    if (job->GetState() == Job::Ready) {
        if (!special) StackTracer::AddActivity(typeid(*job).name());
        job->SetToRunning();
        job->PerformExecution(deadline);
    }
    if (std::exchange(job->mReturnsToQueue, false)) Queue(job);
}

void Scheduler::QueueNewlyReadyJobs() {
    const Time now = Time::GetTime();
    while (!mTimed.empty()) {
        const auto first = mTimed.begin();
        const Ref<Job> job = first->second;
        const bool skip = mSkipWait && job->SkipWaitDelayAtTermination();
        if (!skip && first->first > now && job->GetState() != Job::Complete) break;
        mTimed.erase(first);
        mJobCount.Dec();
        if (job->GetState() != Job::Waiting) continue; // somebody else has ended it
        job->SetToReady();
        Queue(job);
    }
    for (std::size_t left = mSuspended.size(); left > 0 && !mSuspended.empty(); left--) {
        const Ref<Job> job = mSuspended.front();
        job->TestWhetherResumed();
        if (mSuspended.empty() || mSuspended.front() != job) continue; // it has cancelled itself
        mSuspended.pop_front();
        mJobCount.Dec();
        Queue(job);
    }
}

void Scheduler::DispatchBegins() {
    ScopedCS lock(s_csGlobalSystemLock);
    const Time now = Time::GetTime();
    const int64_t busy = mDispatchEnd - mDispatchBegin;
    const int64_t whole = now - mDispatchBegin;
    if (mDispatchBegin && mDispatchEnd && whole > 0) mBusyRatio.SetCurrent(int32_t(busy * 100 / whole));
    mDispatchBegin = now;
}

void Scheduler::DispatchEnds() {
    ScopedCS lock(s_csGlobalSystemLock);
    mDispatchEnd = Time::GetTime();
}

void Scheduler::SingleThreadDispatch(uint32_t milliseconds, uint32_t flags) {
    ScopedCS lock(s_csGlobalSystemLock);
    Scheduler* scheduler = GetInstance();
    if (!scheduler || scheduler->mDispatcherThread) return;
    const Core::Reference core;
    lock.EndScope();
    scheduler->Dispatch(milliseconds, flags);
}

void Scheduler::GlobalSingleThreadDispatch(uint32_t milliseconds, uint32_t flags) {
    for (const uint32_t context : InstanceControl::GetContexts()) {
        const ContextScope scope(context);
        SingleThreadDispatch(milliseconds, flags);
    }
}

// ---- Waiting

bool Scheduler::CurrentThreadIsDispatchingJobs() { return tDispatchDepth > 0; }

bool Scheduler::WaitUntil(const std::function<bool()>& condition, uint32_t milliseconds) {
    constexpr uint32_t kGrain = 10; // ms
    const auto holds = [&condition] {
        ScopedCS lock(s_csGlobalSystemLock);
        return condition();
    };
    if (holds()) return true;
    if (CurrentThreadIsDispatchingJobs()) {
        SystemError::SignalError(SystemError::kInvalidWait);
        return false;
    }
    const Time deadline = Time::ConvertTimeoutToDeadline(milliseconds);
    for (;;) {
        GlobalSingleThreadDispatch(std::min(kGrain, Time::ConvertDeadlineToTimeout(deadline)));
        if (holds()) return true;
        if (Expired(deadline)) break;
        Platform::Sleep(kGrain);
    }
    SystemError::SignalError(SystemError::kTimeout);
    return false;
}

} // namespace Nimbrel

#pragma once

// A piece of the middleware's work. The scheduler runs it when it is ready, one job at a time, and the state
// in which a run leaves it says what comes next: again at once, again after a while, asleep until somebody
// readies it, or done.

#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/Time.h"

#include <functional>

namespace Nimbrel {

class CallContext;
class SystemComponent;

class Job : public RefCountedObject {
public:
    enum State { Initial, Waiting, Suspended, Ready, Running, Complete };

    State GetState() const { return mState; }
    void SetToWaiting(int32_t milliseconds); // runs again after that delay
    void SetToSuspended() { mState = Suspended; }
    void SetToReady() { mState = Ready; }
    void SetToRunning() { mState = Running; }
    void SetToComplete() { mState = Complete; }
    void SetToInitial() { mState = Initial; }

    // Wakes a suspended job at the next pass; one that is only about to suspend itself will wake as well.
    void Resume() { mResumed = true; }

    int32_t GetWaitDelay() const { return mWaitDelay; }
    uint32_t GetExecutionCount() const { return mExecutionCount; } // 0 during the first run

    // Waits like a call does (CallContext::Wait).
    bool WaitForCompletion(uint32_t milliseconds) const;

    // One run of a job that is Running; the deadline is that of the dispatch, which a long run may respect.
    void PerformExecution(Time deadline);

protected:
    virtual void Execute() = 0;

    // For a run that left the job Running. A job that stays so goes on after the others that are ready.
    virtual void SetDefaultPostExecutionState() { SetToComplete(); }

    virtual void TestSuspendedJobState() {} // called at every pass of a suspended job
    virtual bool SkipWaitDelayAtTermination() const { return false; } // while everything winds down

    Time GetRunDeadline() const { return mRunDeadline; }

private:
    friend class Scheduler;
    void TestWhetherResumed();

    std::atomic<State> mState = Initial;
    std::atomic<bool> mResumed = false;
    bool mReturnsToQueue = false; // after the run it is in, unless it is cancelled meanwhile
    int32_t mWaitDelay = 0;
    uint32_t mExecutionCount = 0;
    Time mRunDeadline;
};

// Runs again after each period, or just once when there is none.
class PeriodicJob : public Job {
public:
    explicit PeriodicJob(int32_t period = 0) : mPeriod(period) {}

protected:
    void SetDefaultPostExecutionState() override;
    bool SkipWaitDelayAtTermination() const override { return mPeriod == 0; }

private:
    int32_t mPeriod;
};

class MethodCallJob : public PeriodicJob {
public:
    explicit MethodCallJob(std::function<void()> method, int32_t period = 0)
        : PeriodicJob(period), mMethod(std::move(method)) {}

protected:
    void Execute() override { mMethod(); }

private:
    std::function<void()> mMethod;
};

// A job written as steps, each a member function. A step ends by choosing the next one, which follows at
// once, or by waiting, suspending or completing the job; one that does nothing of these runs again at the
// next pass.
//
//     void JobGreet::Ask() {
//         mPeer->Ask(mCall);
//         ResumeOnCallCompletion(mCall, &JobGreet::HandleAnswer);
//     }
class StepSequenceJob : public Job {
public:
    template <class J> void SetStep(void (J::*step)()) { EnterStep(static_cast<Step>(step)); }

    // Suspends the job until the call has ended, however it ends, also when it already has. Begin the call
    // first.
    template <class J> void ResumeOnCallCompletion(CallContext& call, void (J::*step)()) {
        ResumeAtStep(call, static_cast<Step>(step));
    }

protected:
    virtual void CheckExceptions() {} // before every step; may change the step or the state

    // For steps that wind a component down: goes on to `next` once it is terminated.
    template <class J> void TerminateComponent(SystemComponent& component, void (J::*next)()) {
        if (IsTerminated(component))
            SetStep(next);
        else
            SetToWaiting(50);
    }

    uint32_t GetStepDuration() const; // milliseconds since the step was chosen
    uint32_t GetStepCount() const { return mStepCount; }

    void Execute() override;
    void SetDefaultPostExecutionState() override {}

private:
    using Step = void (StepSequenceJob::*)();

    void EnterStep(Step step);
    void ResumeAtStep(CallContext& call, Step step);
    static bool IsTerminated(SystemComponent& component);

    Step mStep = nullptr;
    Time mStepStart;
    uint32_t mStepCount = 0;
};

} // namespace Nimbrel

#include "middleware/runtime/Job.h"

#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

void Job::SetToWaiting(int32_t milliseconds) {
    mWaitDelay = milliseconds;
    mState = Waiting;
}

void Job::PerformExecution(Time deadline) {
    mResumed = false;
    mRunDeadline = deadline;
    Execute();
    if (mState == Running) SetDefaultPostExecutionState();
    if (mState == Running) SetToReady();
    mExecutionCount++;
}

void Job::TestWhetherResumed() {
    if (mState == Suspended) TestSuspendedJobState();
    if (mState == Suspended && mResumed) SetToReady();
}

bool Job::WaitForCompletion(uint32_t milliseconds) const {
    return Scheduler::WaitUntil([this] { return mState == Complete; }, milliseconds);
}

void PeriodicJob::SetDefaultPostExecutionState() {
    if (mPeriod > 0)
        SetToWaiting(mPeriod);
    else
        SetToComplete();
}

// ---- Steps

void StepSequenceJob::Execute() {
    for (Step before = nullptr; GetState() == Running && mStep != before; mStepCount++) {
        CheckExceptions();
        if (GetState() != Running) return;
        before = mStep;
        (this->*mStep)();
    }
}

void StepSequenceJob::EnterStep(Step step) {
    mStep = step;
    mStepStart = Time::GetTime();
}

uint32_t StepSequenceJob::GetStepDuration() const { return uint32_t(Time::GetTime() - mStepStart); }

void StepSequenceJob::ResumeAtStep(CallContext& call, Step step) {
    SetToSuspended();
    const auto resume = [job = Ref<StepSequenceJob>(this), step](CallContext&) {
        job->EnterStep(step);
        job->Resume();
    };
    if (call.CallIsComplete())
        resume(call);
    else
        call.RegisterCompletionCallback(resume);
}

bool StepSequenceJob::IsTerminated(SystemComponent& component) {
    return component.Terminate() == SystemComponent::Terminated;
}

} // namespace Nimbrel

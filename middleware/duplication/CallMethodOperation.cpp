#include "middleware/duplication/CallMethodOperation.h"

#include "middleware/duplication/Station.h"
#include "middleware/runtime/Scheduler.h"

namespace Nimbrel {

class CallMethodOperation::JobExecuteDelayedRMC : public Job {
public:
    explicit JobExecuteDelayedRMC(std::unique_ptr<CallMethodOperation> operation)
        : mOperation(std::move(operation)) {
        SetToWaiting(mOperation->mDelay);
    }

protected:
    void Execute() override {
        if (!mOperation->PerformLocalCall()) SetToWaiting(mOperation->mDelay);
    }

private:
    const std::unique_ptr<CallMethodOperation> mOperation;
};

CallMethodOperation::CallMethodOperation(DOHandle caller, const RMCCallMsg& call,
                                         Ref<ReceivedMessage> message)
    : DOOperation(caller, call.mObject), mCall(call), mMessage(std::move(message)),
      mArguments(GetCallMessage().GetPosition()) {}

void CallMethodOperation::Perform(std::unique_ptr<CallMethodOperation> operation) {
    if (!operation->PerformLocalCall())
        Scheduler::GetInstance()->Queue(MakeRef<JobExecuteDelayedRMC>(std::move(operation)));
}

bool CallMethodOperation::PerformLocalCall() {
    mAttemptCount++;
    mOutcome = DOCallContext::UnknownOutcome;
    mResults.Clear();
    GetCallMessage().SetPosition(mArguments);

    DuplicatedObject* object = DuplicatedObject::Find(mCall.mObject);
    const qResult allowed = CheckTarget(object);
    if (!allowed)
        mOutcome = allowed;
    else if (!object->ExecuteOperation(*this))
        mOutcome = DOCallContext::ErrorAccessDenied;
    if (mOutcome == DOCallContext::CallPostponed) return false;
    if (!(mCall.mFlags & DOCallContext::kOneWay)) SendResponse();
    return true;
}

// A call that has been postponed is served even if the master has moved since.
qResult CallMethodOperation::CheckTarget(const DuplicatedObject* object) const {
    if (!object) return DOCallContext::ErrorObjectNotFound;
    if (mAttemptCount > 1 || !(mCall.mFlags & (DOCallContext::kNeedsMaster | DOCallContext::kNeedsAuthority)))
        return DOCallContext::Success;
    const bool needsAuthority = mCall.mFlags & DOCallContext::kNeedsAuthority;
    if (!object->IsADuplicationMaster())
        return mCall.mFlags & DOCallContext::kNeedsMaster ? DOCallContext::ErrorInvalidRole
                                                          : DOCallContext::ErrorNoAuthority;
    return needsAuthority && object->MigrationInProgress() ? DOCallContext::ErrorNoAuthority
                                                           : DOCallContext::Success;
}

void CallMethodOperation::Succeed() {
    if (mOutcome == DOCallContext::UnknownOutcome) mOutcome = DOCallContext::Success;
}

void CallMethodOperation::PostponeOperation(int32_t milliseconds) {
    mOutcome = DOCallContext::CallPostponed;
    mDelay = milliseconds;
}

void CallMethodOperation::SendResponse() {
    Station* caller = Station::Find(GetOriginStation());
    if (!caller) return;
    if (mResults.HasFailed()) mOutcome = qResult::kBufferOverflow; // a result too long for the wire
    Message response = CreateMessage(RMCResponseMsg{mCall.mCall, mOutcome});
    if (mOutcome) response.AddDataFromMessage(mResults);
    caller->Send(response, EndPoint::kReliable);
}

} // namespace Nimbrel

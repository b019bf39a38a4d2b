#pragma once

// A job that does in several steps what a call has asked for, and ends that call when it is done. The call
// may be gone by then: it is found by its number.

#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/Job.h"

namespace Nimbrel {

class ServiceJob : public StepSequenceJob {
protected:
    explicit ServiceJob(const CallContext& call) : mCallID(call.GetIdentifier()) {}

    CallContext* GetCall() const { return CallContextRegister::GetInstance()->GetCallContext(mCallID); }

    void Complete(CallContext::State state, qResult outcome) {
        SetToComplete();
        if (CallContext* call = GetCall()) call->SetStateImpl(state, outcome, true);
    }
    void Complete(qResult outcome) {
        Complete(outcome ? CallContext::CallSuccess : CallContext::CallFailure, outcome);
    }

private:
    const uint32_t mCallID;
};

} // namespace Nimbrel

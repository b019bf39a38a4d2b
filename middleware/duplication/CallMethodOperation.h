#pragma once

// A method call from another station, or from this one, on an object that is here.
//
// The method may refuse the call, or have it made again later; otherwise it has succeeded.

#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/DOOperation.h"
#include "middleware/duplication/ObjDupProtocol.h"

namespace Nimbrel {

class CallMethodOperation : public DOOperation {
public:
    // The message is read up to the arguments.
    CallMethodOperation(DOHandle caller, const RMCCallMsg& call, Ref<ReceivedMessage> message);

    uint32_t GetType() const override { return kCallMethod; }
    bool CallsBackOnDataSet() const override { return false; }

    // Serves the call, and answers it unless it is postponed.
    static void Perform(std::unique_ptr<CallMethodOperation> operation);

    // ---- For the class of the object

    uint16_t GetMethodID() const { return mCall.mMethod; }
    uint32_t GetAttemptCount() const { return mAttemptCount; }
    Message& GetCallMessage() const { return mMessage->GetMessage(); }
    Message& GetResults() { return mResults; }
    void Succeed();
    void Refuse(qResult outcome) { mOutcome = outcome; }
    void PostponeOperation(int32_t milliseconds);

private:
    class JobExecuteDelayedRMC;

    bool PerformLocalCall(); // false when it is postponed
    qResult CheckTarget(const DuplicatedObject* object) const;
    void SendResponse();

    const RMCCallMsg mCall;
    const Ref<ReceivedMessage> mMessage;
    const uint32_t mArguments; // where they begin
    uint32_t mAttemptCount = 0;
    int32_t mDelay = 0;
    qResult mOutcome;
    Message mResults;
};

} // namespace Nimbrel

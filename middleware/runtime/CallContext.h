#pragma once

// The progress and result of one asynchronous operation. Whoever wants something done makes a context and
// hands it over; the operation begins the call, and ends it with a result. The caller polls, waits, registers
// a callback, or lets a job resume (Job.h).
//
//     CallContext call;
//     manager.Connect(call, url);
//     if (call.Wait(5000) && call.GetOutcome()) ...
//
// A context may be a plain member, or shared by reference. It can be used again once its call is complete.

#include "middleware/runtime/Job.h"
#include "middleware/runtime/Result.h"
#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/SystemComponent.h"
#include "middleware/runtime/Time.h"

#include <functional>

namespace Nimbrel {

class CallContext : public RefCountedObject {
public:
    enum State { Available, CallInProgress, CallSuccess, CallFailure, CallCancelled };

    CallContext() = default;
    ~CallContext() override; // cancels what is in progress
    CallContext(const CallContext&) = delete;
    CallContext& operator=(const CallContext&) = delete;

    State GetState() const;
    bool CallIsComplete() const;
    qResult GetOutcome() const;

    // ---- For the caller

    // True when the call is complete by then; see Scheduler::WaitUntil.
    bool Wait(uint32_t milliseconds) const;

    // True when the call is over, also when it was before. One can be cancelled only while somebody has
    // registered for that.
    bool Cancel(State state = CallCancelled);

    // Ready for the next call; false while one is in progress. Callbacks are forgotten, flags stay.
    bool Reset();

    // Called once, under the scheduler's lock, however the call ends.
    using CompletionCallback = std::function<void(CallContext&)>;
    void RegisterCompletionCallback(CompletionCallback callback, bool append = true);

    // ---- For the operation

    // False when the context is in use. The special form makes a call that never expires and that nobody
    // finds by its identifier.
    bool InitiateCall();
    bool InitiateSpecialCall();
    void SignalSuccess(qResult result = qResult::kSuccess) { SetStateImpl(CallSuccess, result, true); }
    void SignalFailure(qResult result) { SetStateImpl(CallFailure, result, true); }
    void SetStateImpl(State state, qResult result, bool isOutcome);

    void RegisterCancellationCallback(std::function<void()> callback);
    uint32_t GetIdentifier() const { return mIdentifier; } // 0 unless in progress
    void SetDeadline(Time deadline);                       // the call fails once it has passed
    Time GetDeadline() const { return mDeadline; }

    // The call fails when this connection is lost.
    void SetDependentConnection(const void* connection, uint32_t identifier);

    // ---- Flags. The remote calls give a meaning to the others.

    enum Flags : uint32_t {
        kReleaseItself = 0x2, // drops a reference when the call is over, for those that nobody keeps
        kNeeded = 0x4,
        kNeedsFlag4 = 0x8,
    };
    void SetFlag(uint32_t flags) { mFlags |= flags; }
    void ClearFlag(uint32_t flags) { mFlags &= ~flags; }
    bool FlagIsSet(uint32_t flags) const { return (mFlags & flags) == flags; }
    uint32_t GetFlags() const { return mFlags; }
    bool FlagsAreValid() const { return !FlagIsSet(kNeedsFlag4) || FlagIsSet(kNeeded); }

protected:
    virtual void BeginTransition(State, qResult, bool /* isOutcome */) {} // before every change of state
    virtual void ProcessCallCompletion() {}                               // after the callbacks

private:
    friend class CallContextRegister;

    uint32_t mFlags = 0;
    State mState = Available;
    qResult mOutcome;
    uint32_t mIdentifier = 0;
    const void* mConnection = nullptr;
    uint32_t mConnectionIdentifier = 0;
    Time mDeadline;
    qList<CompletionCallback> mCompletionCallbacks;
    std::function<void()> mCancellationCallback;
};

// Knows the calls of one middleware instance that are in progress, each by a number that is never used again.
class CallContextRegister : public SystemComponent {
public:
    static CallContextRegister* GetInstance(); // null without a core

    CallContextRegister() : SystemComponent("CallContextRegister") {}
    ~CallContextRegister() override;

    uint32_t Register(CallContext& call);
    void Unregister(uint32_t identifier);
    CallContext* GetCallContext(uint32_t identifier) const; // null when that call is over

    // Fails the calls that depend on a connection: on this object, or on this identifier unless it is 0.
    void CancelCallContexts(const void* connection, uint32_t identifier);
    void CancelExpiredCalls();

protected:
    bool BeginInitialization() override;
    bool BeginTermination() override;

private:
    template <class Condition> void FailCalls(qResult result, Condition condition);

    qMap<uint32_t, CallContext*> mCalls;
    uint32_t mNextIdentifier = 1;
    Ref<Job> mExpiryJob;
};

} // namespace Nimbrel

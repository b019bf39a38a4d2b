#include "middleware/runtime/CallContext.h"

#include "middleware/runtime/Core.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemError.h"

namespace Nimbrel {

CallContext::~CallContext() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    ClearFlag(kReleaseItself); // nobody may delete it once more
    if (mState != CallInProgress) return;
    const auto cancelled = std::move(mCancellationCallback);
    SetStateImpl(CallCancelled, {}, false);
    if (cancelled) cancelled();
}

// ---- State

CallContext::State CallContext::GetState() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mState;
}

bool CallContext::CallIsComplete() const { return GetState() >= CallSuccess; }

qResult CallContext::GetOutcome() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mOutcome;
}

void CallContext::SetStateImpl(State state, qResult result, bool isOutcome) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const bool wasComplete = CallIsComplete();
    if (state == Available) mOutcome = {};
    if (mIdentifier) {
        if (auto* calls = CallContextRegister::GetInstance()) calls->Unregister(mIdentifier);
        mIdentifier = 0;
    }
    BeginTransition(state, result, isOutcome);
    mState = state;
    if (isOutcome) mOutcome = result;
    if (wasComplete || !CallIsComplete()) return;

    // A callback may begin the next call, or let go of the context. It may also be the last to hold the job
    // that the context is a part of, so the callbacks go last.
    const auto callbacks = std::exchange(mCompletionCallbacks, {});
    const Ref<CallContext> alive = this;
    for (const auto& callback : callbacks) callback(*this);
    ProcessCallCompletion();
    if (FlagIsSet(kReleaseItself)) ReleaseRef();
}

// ---- The caller's side

bool CallContext::Wait(uint32_t milliseconds) const {
    if (GetState() != CallInProgress) return CallIsComplete();
    return Scheduler::WaitUntil([this] { return mState != CallInProgress; }, milliseconds) &&
           CallIsComplete();
}

bool CallContext::Cancel(State state) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (CallIsComplete()) return true;
    if (mState != CallInProgress || !mCancellationCallback || state < CallSuccess) return false;
    const Ref<CallContext> alive = this;
    const auto cancelled = std::move(mCancellationCallback);
    mCancellationCallback = nullptr;
    SetStateImpl(state, {}, false);
    cancelled();
    return true;
}

bool CallContext::Reset() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mState == CallInProgress) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    if (mState == Available) return true;
    SetStateImpl(Available, {}, false);
    mDeadline = Time();
    mConnection = nullptr;
    mConnectionIdentifier = 0;
    mCompletionCallbacks.clear();
    mCancellationCallback = nullptr;
    return true;
}

void CallContext::RegisterCompletionCallback(CompletionCallback callback, bool append) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mCompletionCallbacks.insert(append ? mCompletionCallbacks.end() : mCompletionCallbacks.begin(),
                                std::move(callback));
}

// ---- The operation's side

bool CallContext::InitiateSpecialCall() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mState == CallInProgress) return false;
    Reset();
    SetStateImpl(CallInProgress, {}, false);
    return true;
}

bool CallContext::InitiateCall() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!InitiateSpecialCall()) return false;
    if (auto* calls = CallContextRegister::GetInstance()) mIdentifier = calls->Register(*this);
    return true;
}

void CallContext::RegisterCancellationCallback(std::function<void()> callback) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mCancellationCallback = std::move(callback);
}

void CallContext::SetDeadline(Time deadline) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mDeadline = deadline;
}

void CallContext::SetDependentConnection(const void* connection, uint32_t identifier) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mConnection = connection;
    mConnectionIdentifier = identifier;
}

// ---- CallContextRegister

CallContextRegister* CallContextRegister::GetInstance() {
    Core* core = Core::GetInstance();
    return core ? &core->GetCallContextRegister() : nullptr;
}

CallContextRegister::~CallContextRegister() {
    while (!mCalls.empty()) {
        CallContext& call = *mCalls.extract(mCalls.begin()).mapped();
        call.mIdentifier = 0;
        call.SetStateImpl(CallContext::CallCancelled, {}, true);
    }
}

uint32_t CallContextRegister::Register(CallContext& call) {
    mCalls[mNextIdentifier] = &call;
    return mNextIdentifier++;
}

void CallContextRegister::Unregister(uint32_t identifier) { mCalls.erase(identifier); }

CallContext* CallContextRegister::GetCallContext(uint32_t identifier) const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto call = mCalls.find(identifier);
    return call == mCalls.end() ? nullptr : call->second;
}

// Callbacks may begin calls, end others and delete their contexts, so the walk goes by identifier.
template <class Condition> void CallContextRegister::FailCalls(qResult result, Condition condition) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const uint32_t end = mNextIdentifier;
    for (auto call = mCalls.begin(); call != mCalls.end() && call->first < end;) {
        const uint32_t identifier = call->first;
        if (condition(*call->second)) call->second->SignalFailure(result);
        call = mCalls.upper_bound(identifier);
    }
}

void CallContextRegister::CancelCallContexts(const void* connection, uint32_t identifier) {
    FailCalls(qResult::kOperationAborted, [=](const CallContext& call) {
        return (connection && call.mConnection == connection) ||
               (identifier && call.mConnectionIdentifier == identifier);
    });
}

void CallContextRegister::CancelExpiredCalls() {
    const Time now = Time::GetTime();
    FailCalls(qResult::kTimeout,
              [now](const CallContext& call) { return call.mDeadline && call.mDeadline < now; });
}

bool CallContextRegister::BeginInitialization() {
    constexpr int32_t kPeriod = 100;
    mExpiryJob = MakeRef<MethodCallJob>([this] { CancelExpiredCalls(); }, kPeriod);
    Scheduler::GetInstance()->Queue(mExpiryJob);
    return true;
}

bool CallContextRegister::BeginTermination() {
    Scheduler::GetInstance()->Cancel(*mExpiryJob);
    mExpiryJob = nullptr;
    return true;
}

} // namespace Nimbrel

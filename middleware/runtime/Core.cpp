#include "middleware/runtime/Core.h"

#include "middleware/runtime/Platform.h"

namespace Nimbrel {

Core& Core::AcquireInstance() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (Core* core = GetInstance()) {
        core->mUsers++;
        return *core;
    }
    return *new Core;
}

// The last user stays counted while it winds the core down: the jobs that this needs are dispatched by
// others who hold the core meanwhile, and none of them may delete it again.
void Core::ReleaseInstance() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    Core* core = GetInstance();
    if (core->mUsers > 1) {
        core->mUsers--;
        return;
    }
    lock.EndScope();
    core->WindDown();
    for (;;) {
        ScopedCS last(Scheduler::GlobalSystemLock());
        if (core->mUsers == 1) {
            delete core;
            return;
        }
        last.EndScope();
        Platform::Sleep(1);
    }
}

Core::Core() {
    mCoreGroup->RegisterComponent(mCallContextRegister);
    mComponents->RegisterComponent(mCoreGroup);
    if (s_bUsesThreads) mScheduler.StartDispatcherThread();
    mCoreGroup->Initialize();
}

void Core::WindDown() {
    mComponents->WaitForTerminatedState(Time::kForever);
    mScheduler.StopDispatcherThread();
}

// Jobs that nobody will run any more may hold calls, which still want to leave the register.
Core::~Core() { mScheduler.ClearAllQueues(); }

// ---- SecurityContext

namespace {
thread_local const SecurityContext* tSecurityContext = nullptr;
}

SecurityContext::SecurityContext(uint32_t principal, uint32_t connection)
    : mPrincipal(principal), mConnection(connection), mOuter(tSecurityContext) {
    tSecurityContext = this;
}
SecurityContext::~SecurityContext() { tSecurityContext = mOuter; }

uint32_t SecurityContext::GetCurrentPID() { return tSecurityContext ? tSecurityContext->mPrincipal : 0; }
uint32_t SecurityContext::GetCurrentCID() { return tSecurityContext ? tSecurityContext->mConnection : 0; }

} // namespace Nimbrel

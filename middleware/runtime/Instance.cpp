#include "middleware/runtime/Instance.h"

#include "middleware/runtime/SystemError.h"

#include <algorithm>

namespace Nimbrel {

namespace {

struct InstanceTable {
    CriticalSection mLock;
    qSet<uint32_t> mContexts = {0};
    qVector<PseudoGlobalVariableRoot*> mVariables;
};

// Built with the first per-instance variable, so it outlives them all.
InstanceTable& TheTable() {
    static InstanceTable table;
    return table;
}

thread_local uint32_t tContext = 0;

} // namespace

uint32_t InstanceControl::GetCurrentContext() { return tContext; }

bool InstanceControl::SetContext(uint32_t context) {
    ScopedCS lock(TheTable().mLock);
    if (!TheTable().mContexts.contains(context)) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    tContext = context;
    return true;
}

qVector<uint32_t> InstanceControl::GetContexts() {
    ScopedCS lock(TheTable().mLock);
    return {TheTable().mContexts.begin(), TheTable().mContexts.end()};
}

uint32_t InstanceControl::CreateContext() {
    ScopedCS lock(TheTable().mLock);
    uint32_t context = 0;
    while (!TheTable().mContexts.insert(context).second) context++;
    return context;
}

void InstanceControl::DeleteContext(uint32_t context) {
    ScopedCS lock(TheTable().mLock);
    if (context == 0 || !TheTable().mContexts.erase(context)) return;
    for (PseudoGlobalVariableRoot* variable : TheTable().mVariables) variable->ForgetContext(context);
}

PseudoGlobalVariableRoot::PseudoGlobalVariableRoot() {
    ScopedCS lock(TheTable().mLock);
    TheTable().mVariables.push_back(this);
}

PseudoGlobalVariableRoot::~PseudoGlobalVariableRoot() {
    ScopedCS lock(TheTable().mLock);
    std::erase(TheTable().mVariables, this);
}

} // namespace Nimbrel

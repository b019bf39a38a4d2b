#include "middleware/runtime/Operation.h"

#include "middleware/runtime/Scheduler.h"

#include <algorithm>

namespace Nimbrel {

void OperationManager::RegisterCallback(OperationCallback& callback) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    mCallbacks.emplace(callback.GetPriority(), &callback);
}

bool OperationManager::UnregisterCallback(OperationCallback& callback) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return std::erase_if(mCallbacks, [&](const auto& entry) { return entry.second == &callback; }) > 0;
}

void OperationManager::OperationBegins(Operation& operation) {
    Push(operation);
    InvokeCallbacks(kBeginning, operation);
}

void OperationManager::OperationEnds(Operation& operation) {
    InvokeCallbacks(kEnding, operation);
    Pop();
}

// A callback may register and unregister others.
void OperationManager::InvokeCallbacks(Moment moment, Operation& operation) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const decltype(mCallbacks) callbacks(mCallbacks.lower_bound(moment.lowest),
                                         mCallbacks.upper_bound(moment.highest));
    for (const auto& [priority, callback] : callbacks) {
        const auto [first, last] = mCallbacks.equal_range(priority);
        const bool stays =
            std::any_of(first, last, [&](const auto& entry) { return entry.second == callback; });
        if (stays) callback->CallMethod(operation);
    }
}

} // namespace Nimbrel

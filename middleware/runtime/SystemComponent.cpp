#include "middleware/runtime/SystemComponent.h"

#include "middleware/runtime/Scheduler.h"

namespace Nimbrel {

// ---- State

bool SystemComponent::ValidTransition(State to) const {
    constexpr uint32_t kAlways = Faulty | Unknown;
    const auto allowed = [this]() -> uint32_t {
        switch (mState) {
        case Uninitialized:
            return Initializing | Terminating | Terminated;
        case Initializing:
            return Ready;
        case Ready:
            return ReadyInUse | Terminating;
        case ReadyInUse:
            return Ready | TerminatingInUse;
        case Terminating:
            return Terminated;
        case TerminatingInUse:
            return mInUseCount == 0 ? uint32_t(Terminating) : 0;
        case Terminated:
            return Uninitialized | Initializing;
        default:
            return ~0u;
        }
    };
    return to & (allowed() | kAlways);
}

bool SystemComponent::SetState(State state, bool force) {
    if (!force && !ValidTransition(state)) return false;
    StateTransition(state);
    mState = state;
    return true;
}

SystemComponent::State SystemComponent::Initialize() {
    OnInitialize();
    if (mState & (Uninitialized | Terminated)) {
        SetState(Initializing);
        if (BeginInitialization()) SetState(Ready);
    } else if (mState == Initializing && EndInitialization()) {
        SetState(Ready);
    }
    return mState;
}

SystemComponent::State SystemComponent::Terminate() {
    OnTerminate();
    const auto begin = [this] {
        SetState(Terminating, true);
        if (BeginTermination()) SetState(Terminated);
    };
    switch (mState) {
    case ReadyInUse:
        SetState(TerminatingInUse);
        break;
    case TerminatingInUse:
        if (mInUseCount == 0) begin();
        break;
    case Terminating:
        if (EndTermination()) SetState(Terminated);
        break;
    case Terminated:
        break;
    default:
        begin();
    }
    return mState;
}

qResult SystemComponent::WaitForTerminatedState(uint32_t milliseconds) {
    const auto terminated = [this] {
        Terminate();
        return TestState() == Terminated;
    };
    return Scheduler::WaitUntil(terminated, milliseconds) ? qResult::kSuccess : qResult::kTimeout;
}

// ---- Use

bool SystemComponent::IncrementInUseCount() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!(mState & (Ready | ReadyInUse))) return false;
    if (mState == Ready) SetState(ReadyInUse);
    mInUseCount++;
    return true;
}

void SystemComponent::DecrementInUseCount() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (--mInUseCount == 0) SetState(mState == ReadyInUse ? Ready : Terminating);
}

// ---- Groups

void SystemComponentGroup::RegisterComponent(Ref<SystemComponent> component) {
    mComponents.push_back(std::move(component));
    TestState();
}

bool SystemComponentGroup::UnregisterComponent(const SystemComponent& component) {
    return mComponents.remove_if([&](const auto& member) { return member == &component; }) > 0;
}

SystemComponent::State SystemComponentGroup::GetComponentsState() const {
    uint32_t states = 0;
    for (const auto& component : mComponents) states |= component->TestState();
    const auto only = [states](uint32_t expected) { return !(states & ~expected); };

    constexpr uint32_t kReady = Ready | ReadyInUse;
    State state = Unknown;
    if (states & Faulty)
        state = Faulty;
    else if (states == Uninitialized || states == Terminated)
        state = State(states);
    else if (only(kReady))
        state = Ready;
    else if (only(Uninitialized | Initializing | kReady))
        state = Initializing;
    else if (only(kReady | Terminating | TerminatingInUse | Terminated))
        state = Terminating;
    if (GetInUseCount() == 0) return state;
    return state == Ready ? ReadyInUse : state == Terminating ? TerminatingInUse : Unknown;
}

SystemComponent::State SystemComponentGroup::TestState() {
    DoWork();
    return GetState();
}

void SystemComponentGroup::DoWork() {
    if (!(GetState() & (Terminating | Initializing))) return;
    const State target = GetState() == Terminating ? Terminated : Ready;
    if (mComponents.empty() || GetComponentsState() == target) {
        SetState(target);
        return;
    }
    for (const auto& component : qList<Ref<SystemComponent>>(mComponents)) {
        if (component->GetState() == target) continue;
        if (target == Terminated)
            component->Terminate();
        else
            component->Initialize();
    }
}

bool SystemComponentGroup::AllReach(State state) {
    DoWork();
    return GetComponentsState() == state;
}

} // namespace Nimbrel

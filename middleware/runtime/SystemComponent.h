#pragma once

// A long-lived service of the middleware, brought up and wound down in steps: Initialize and Terminate do one
// step a call and return the state reached. What is in use when its end is asked for goes on until the last
// user left.

#include "middleware/runtime/Result.h"
#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/String.h"

namespace Nimbrel {

class SystemComponent : public RefCountedObject {
public:
    enum State : uint32_t {
        Uninitialized = 0x001,
        Initializing = 0x002,
        Ready = 0x004,
        ReadyInUse = 0x008,
        Terminating = 0x010,
        TerminatingInUse = 0x020,
        Terminated = 0x040,
        Faulty = 0x080,
        Unknown = 0x100,
    };

    explicit SystemComponent(String name) : mName(std::move(name)) {}
    const String& GetName() const { return mName; }
    void SetName(String name) { mName = std::move(name); }

    State GetState() const { return mState; }
    bool SetState(State state, bool force = false); // false for a change that makes no sense
    bool IsTerminating() const { return mState & (Terminating | TerminatingInUse); }
    virtual State TestState() { return mState; }

    State Initialize();
    State Terminate();

    // Asks for the end again and again; see Scheduler::WaitUntil.
    qResult WaitForTerminatedState(uint32_t milliseconds);

    // Keeps a component in use for a scope, if it is ready.
    class Use {
    public:
        explicit Use(SystemComponent& component)
            : mComponent(component.IncrementInUseCount() ? &component : nullptr) {}
        ~Use() {
            if (mComponent) mComponent->DecrementInUseCount();
        }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;
        explicit operator bool() const { return mComponent != nullptr; }

    private:
        SystemComponent* mComponent;
    };
    bool IncrementInUseCount();
    void DecrementInUseCount();
    int GetInUseCount() const { return mInUseCount; }

protected:
    // Whether the step is done at once, or in a later call; a plain component's is.
    virtual bool BeginInitialization() { return true; }
    virtual bool EndInitialization() { return true; }
    virtual bool BeginTermination() { return true; }
    virtual bool EndTermination() { return true; }

    virtual void OnInitialize() { TestState(); } // first in every Initialize
    virtual void OnTerminate() { TestState(); }
    virtual void StateTransition(State) {} // before each change

private:
    bool ValidTransition(State to) const;

    String mName;
    State mState = Uninitialized;
    int mInUseCount = 0;
};

// A component made of others, which it owns: its state follows theirs.
class SystemComponentGroup : public SystemComponent {
public:
    using SystemComponent::SystemComponent;

    void RegisterComponent(Ref<SystemComponent> component);
    bool UnregisterComponent(const SystemComponent& component); // false when it is not in the group
    void UnregisterAllComponents() { mComponents.clear(); }

    State GetComponentsState() const;
    State TestState() override;

protected:
    void OnInitialize() override {}
    void OnTerminate() override {}
    bool BeginInitialization() override { return AllReach(Ready); }
    bool EndInitialization() override { return AllReach(Ready); }
    bool BeginTermination() override { return AllReach(Terminated); }
    bool EndTermination() override { return AllReach(Terminated); }

private:
    void DoWork();
    bool AllReach(State state);

    qList<Ref<SystemComponent>> mComponents;
};

} // namespace Nimbrel

#pragma once

// A machine of nested states. Each state is a member function that either handles an event or names its
// parent, which is asked next:
//
//     StateMachine::State Door::Closed(const QEvent& event) {
//         switch (event.GetSignal()) {
//         case kEntry: Latch(); return Handled();
//         case kOpen: return StateTransition(&Door::Open);
//         }
//         return &Door::Whole;
//     }
//
// A transition leaves the states up to the first that both have in common, and enters those down to the
// target and on to where its initial transitions lead.

#include <cstdint>

namespace Nimbrel {

class StateMachine {
public:
    // Signals from kFirstSignal on are the application's.
    enum Signal : uint16_t { kEmpty, kInit, kEntry, kExit, kFirstSignal };

    class QEvent {
    public:
        virtual ~QEvent() = default;
        virtual uint16_t GetSignal() const = 0;

        // For a state that handles the event: offers it once more, from where the machine is then.
        void DispatchAgain() const { mDispatchAgain = true; }

    private:
        friend StateMachine;
        mutable bool mDispatchAgain = false;
    };

    class State {
    public:
        State() = default; // none
        template <class Machine>
        State(State (Machine::*handler)(const QEvent&)) : mHandler(static_cast<Handler>(handler)) {}

        explicit operator bool() const { return mHandler != nullptr; }
        bool operator==(const State&) const = default;

    private:
        friend StateMachine;
        using Handler = State (StateMachine::*)(const QEvent&);
        Handler mHandler = nullptr;
    };

    void DispatchEvent(const QEvent& event);
    bool CurrentStateIs(State state) const { return mCurrent == state; }

protected:
    StateMachine() = default;
    ~StateMachine() = default;

    void Start(State first); // enters it; once, after construction

    State TopState(const QEvent&) { return Handled(); } // the parent of all

    // What a handler returns.
    static State Handled() { return {}; }
    State StateTransition(State target);
    State InitialTransition(State child); // in answer to kInit

private:
    State Tell(State state, Signal signal);
    State ParentOf(State state) { return Tell(state, kEmpty); }
    State Exit(State state); // returns its parent
    void EnterBelow(State ancestor, State target);
    void FollowInitialTransitions();

    State mCurrent;
    State mSource; // whose handler is running
};

} // namespace Nimbrel

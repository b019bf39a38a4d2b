#include "middleware/runtime/StateMachine.h"

namespace Nimbrel {

namespace {

class QSimpleEvent : public StateMachine::QEvent {
public:
    explicit QSimpleEvent(uint16_t signal) : mSignal(signal) {}
    uint16_t GetSignal() const override { return mSignal; }

private:
    uint16_t mSignal;
};

} // namespace

StateMachine::State StateMachine::Tell(State state, Signal signal) {
    return state ? (this->*state.mHandler)(QSimpleEvent(signal)) : State();
}

void StateMachine::Start(State first) {
    EnterBelow({}, first);
    mCurrent = first;
    FollowInitialTransitions();
}

void StateMachine::DispatchEvent(const QEvent& event) {
    const State outer = mSource; // a handler may dispatch in its turn
    do {
        event.mDispatchAgain = false;
        mSource = mCurrent;
        while (const State parent = (this->*mSource.mHandler)(event)) mSource = parent;
    } while (event.mDispatchAgain);
    mSource = outer;
}

// ---- Transitions

StateMachine::State StateMachine::StateTransition(State target) {
    const State source = mSource;
    for (State left = mCurrent; left && left != source;) left = Exit(left);

    const auto isAbove = [this](State state, State below) {
        while (below && below != state) below = ParentOf(below);
        return below == state;
    };
    State common = source == target ? Exit(source) : source;
    while (common && !isAbove(common, target)) common = Exit(common);
    EnterBelow(common, target);
    mCurrent = target;
    FollowInitialTransitions();
    return Handled();
}

StateMachine::State StateMachine::InitialTransition(State child) {
    mCurrent = child;
    return Handled();
}

StateMachine::State StateMachine::Exit(State state) {
    const State parent = Tell(state, kExit);
    return parent ? parent : ParentOf(state);
}

void StateMachine::EnterBelow(State ancestor, State target) {
    if (!target || target == ancestor) return;
    EnterBelow(ancestor, ParentOf(target));
    Tell(target, kEntry);
}

void StateMachine::FollowInitialTransitions() {
    for (State parent; parent != mCurrent;) {
        parent = mCurrent;
        Tell(parent, kInit);
        if (mCurrent != parent) Tell(mCurrent, kEntry);
    }
}

} // namespace Nimbrel

// State machines, and the operations that drive them.

#include "middleware/runtime/Operation.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/TimedSignal.h"

#include "platform/Clock.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

class Go : public Operation {
public:
    explicit Go(StateMachine::State to, bool again = false) : Operation(0), mTo(to), mAgain(again) {}
    uint32_t GetType() const override { return 6; }
    const StateMachine::State mTo;
    const bool mAgain;
};

// Top holds Left and Right. Left holds LeftInner, which it enters at once; Right holds RightInner.
class Machine : public StateMachine {
public:
    Machine() { Start(&Machine::Left); }
    std::string TakeLog() { return std::exchange(mLog, ""); }

    State Left(const QEvent& event) {
        if (event.GetSignal() == kInit) return InitialTransition(&Machine::LeftInner);
        return Note(event, "left", &Machine::TopState);
    }
    State LeftInner(const QEvent& event) { return Note(event, "left inner", &Machine::Left); }
    State Right(const QEvent& event) {
        if (event.GetSignal() == kFirstSignal + 2)
            return Travel(event); // a Go is only understood here and in Left
        return Note(event, "right", &Machine::TopState);
    }
    State RightInner(const QEvent& event) { return Note(event, "right inner", &Machine::Right); }

private:
    State Note(const QEvent& event, const char* name, State parent) {
        switch (event.GetSignal()) {
        case kEntry:
            mLog += std::string("+") + name + " ";
            return Handled();
        case kExit:
            mLog += std::string("-") + name + " ";
            return Handled();
        case kFirstSignal + 2:
            return name == std::string("left") ? Travel(event) : parent;
        }
        return parent;
    }
    State Travel(const QEvent& event) {
        const auto& go = static_cast<const Go&>(event);
        if (go.mAgain && CurrentStateIs(&Machine::LeftInner)) event.DispatchAgain();
        return StateTransition(go.mTo);
    }

    std::string mLog;
};

TEST(StateMachine, LeavesAndEntersWhatLiesBetween) {
    const struct {
        StateMachine::State to;
        const char* log;
    } cases[] = {
        {&Machine::RightInner, "-left inner -left +right +right inner "},
        {&Machine::Right, "-right inner -right +right "}, // from itself to itself
        {&Machine::RightInner, "+right inner "},
        {&Machine::Left, "-right inner -right +left +left inner "},
        {&Machine::LeftInner, "-left inner +left inner "},
    };
    Machine machine;
    EXPECT_EQ(machine.TakeLog(), "+left +left inner ");
    for (const auto& c : cases) {
        machine.DispatchEvent(Go(c.to));
        EXPECT_EQ(machine.TakeLog(), c.log);
    }
    machine.DispatchEvent(Go(&Machine::Right, true));
    EXPECT_EQ(machine.TakeLog(), "-left inner -left +right -right +right ");
}

TEST(Operations, AreAnnouncedInOrderOfPriority) {
    class Callback : public OperationCallback {
    public:
        Callback(int priority, std::string& log) : OperationCallback(priority), mLog(log) {}
        void CallMethod(Operation&) override { mLog += std::to_string(GetPriority()) + " "; }

    private:
        std::string& mLog;
    };
    std::string log;
    OperationManager manager;
    Callback late(5, log), early(-5, log), earlier(-7, log), never(0, log), first(1, log);
    for (Callback* callback : {&late, &early, &earlier, &never, &first}) manager.RegisterCallback(*callback);

    Go operation({});
    manager.OperationBegins(operation);
    EXPECT_EQ(manager.GetCurrentOperation(), &operation);
    EXPECT_EQ(log, "-7 -5 ");
    EXPECT_TRUE(manager.UnregisterCallback(first));
    EXPECT_FALSE(manager.UnregisterCallback(first));
    manager.OperationEnds(operation);
    EXPECT_EQ(log, "-7 -5 5 ");
    EXPECT_EQ(manager.GetCurrentOperation(), nullptr);
}

TEST(TimedSignal, IsSetWhenItsTimeHasCome) {
    const struct {
        TimedSignal::Signal kind;
        int seen; // in 350 ms, asked every 10 ms
    } cases[] = {
        {TimedSignal::Off, 0}, {TimedSignal::Once, 1}, {TimedSignal::Pulse, 3}, {TimedSignal::On, 26}};
    ClockSetStepped(true);
    for (const auto& c : cases) {
        TimedSignal signal;
        signal.SetSignal(100, c.kind);
        int seen = 0;
        for (int i = 0; i < 35; i++) {
            Platform::Sleep(10);
            seen += signal.IsSignaled();
        }
        EXPECT_EQ(seen, c.seen) << c.kind;
    }
    ClockSetStepped(false);
}

} // namespace

// The scheduler, its jobs and calls, in stepped time: only waits move the clock.

#include "middleware/runtime/Core.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/SystemError.h"

#include "platform/Clock.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

class Jobs : public testing::Test {
protected:
    Jobs() {
        ClockSetStepped(true);
        Core::s_bUsesThreads = false;
        mCore.emplace();
        TheScheduler().Dispatch(1); // the core's own job, which then sleeps
    }
    ~Jobs() override {
        mCore.reset();
        EXPECT_EQ(Core::GetInstance(), nullptr);
        ClockSetStepped(false);
    }

    Scheduler& TheScheduler() { return *Scheduler::GetInstance(); }
    void Dispatch() { TheScheduler().Dispatch(0); }
    Ref<Job> Queue(std::function<void()> work, int32_t period = 0) {
        Ref<Job> job = MakeRef<MethodCallJob>(std::move(work), period);
        TheScheduler().Queue(job);
        return job;
    }
    std::function<void()> Note(const char* text) {
        return [this, text] { mLog += text; };
    }

    std::optional<Core::Reference> mCore;
    std::string mLog;
};

TEST_F(Jobs, RunInTheirOrderWhenTheirTimeHasCome) {
    const Ref<Job> late = MakeRef<MethodCallJob>(Note("c"));
    late->SetToWaiting(20);
    TheScheduler().Queue(late);
    Queue(Note("a"));
    Queue(Note("b"));
    Dispatch();
    EXPECT_EQ(mLog, "a"); // no time, and yet one job
    TheScheduler().Dispatch(5);
    EXPECT_EQ(mLog, "ab");
    Platform::Sleep(19);
    Dispatch();
    EXPECT_EQ(mLog, "ab");
    Platform::Sleep(1);
    Dispatch();
    EXPECT_EQ(mLog, "abc");
    EXPECT_EQ(late->GetState(), Job::Complete);
    EXPECT_EQ(late->GetRefCount(), 1u);
}

TEST_F(Jobs, RepeatAfterEachPeriod) {
    const Ref<Job> job = Queue(Note("x"), 100);
    for (int ms = 0; ms < 350; ms++) {
        TheScheduler().Dispatch(1);
        Platform::Sleep(1);
    }
    EXPECT_EQ(mLog, "xxxx"); // at 0, 100, 200 and 300
    EXPECT_EQ(job->GetExecutionCount(), 4u);
    EXPECT_TRUE(TheScheduler().Cancel(*job));
    EXPECT_FALSE(TheScheduler().Cancel(*job));
    EXPECT_EQ(job->GetRefCount(), 1u);
}

TEST_F(Jobs, CanCancelThemselvesWhileTheyRun) {
    Ref<Job> job;
    job = Queue([&] { EXPECT_TRUE(TheScheduler().Cancel(*job)); }, 10);
    const uint32_t before = TheScheduler().GetTotalQueueSize();
    Dispatch();
    EXPECT_EQ(TheScheduler().GetTotalQueueSize(), before - 1);
    EXPECT_EQ(job->GetRefCount(), 1u);
}

TEST_F(Jobs, NeedNotWaitOutADelayWhileEverythingWindsDown) {
    for (const int32_t period : {0, 50}) {
        const Ref<Job> job = MakeRef<MethodCallJob>(Note(period ? "periodic" : "once"), period);
        job->SetToWaiting(60);
        TheScheduler().Queue(job);
    }
    TheScheduler().SetSkipWait(true);
    TheScheduler().Dispatch(5);
    EXPECT_EQ(mLog, "once");
}

TEST_F(Jobs, SpecialOnesRunAroundEveryDispatch) {
    const Ref<Job> special = MakeRef<MethodCallJob>([&] {
        mLog += "s";
        TheScheduler().GlobalSingleThreadSpecialDispatch(); // is not entered again
    });
    TheScheduler().RegisterSpecialDispatchJob(special);
    Queue(Note("a"));
    TheScheduler().Dispatch(5);
    TheScheduler().Dispatch(5, Scheduler::kSpecialOnly);
    EXPECT_EQ(mLog, "sass");
    TheScheduler().UnregisterSpecialDispatchJob(*special);
    Dispatch();
    EXPECT_EQ(mLog, "sass");
    EXPECT_EQ(special->GetRefCount(), 1u);
}

// ---- Steps

class JobOfSteps : public StepSequenceJob {
public:
    JobOfSteps(std::string& log, CallContext& call) : mLog(log), mCall(call) { SetStep(&JobOfSteps::Begin); }

    bool mSuspendsLate = false;
    bool mPatient = false; // takes three passes over its first step

private:
    void Begin() {
        mLog += "b";
        if (mPatient && GetStepCount() < 2) return;
        SetStep(&JobOfSteps::Call);
    }
    void Call() {
        mLog += "c";
        ResumeOnCallCompletion(mCall, &JobOfSteps::End);
        if (mSuspendsLate) {
            mCall.SignalFailure(qResult::kTimeout);
            SetToSuspended();
        }
    }
    void End() {
        mLog += "e";
        SetToComplete();
    }

    std::string& mLog;
    CallContext& mCall;
};

TEST_F(Jobs, FollowTheirStepsAndResumeWhenACallHasEnded) {
    CallContext call;
    ASSERT_TRUE(call.InitiateCall());
    const auto job = MakeRef<JobOfSteps>(mLog, call);
    TheScheduler().Queue(job);
    TheScheduler().Dispatch(5);
    EXPECT_EQ(mLog, "bc");
    call.SignalFailure(qResult::kOperationAborted);
    TheScheduler().Dispatch(5);
    EXPECT_EQ(mLog, "bce");
    EXPECT_EQ(job->GetRefCount(), 1u);
}

TEST_F(Jobs, ResumeEvenWhenTheCallEndedFirst) {
    for (const bool suspendsLate : {false, true}) {
        CallContext call;
        ASSERT_TRUE(call.InitiateCall());
        if (!suspendsLate) call.SignalSuccess();
        const auto job = MakeRef<JobOfSteps>(mLog, call);
        job->mSuspendsLate = suspendsLate;
        TheScheduler().Queue(job);
        EXPECT_TRUE(job->WaitForCompletion(100)) << suspendsLate;
    }
    EXPECT_EQ(mLog, "bcebce");
}

TEST_F(Jobs, LetOthersRunWhileAStepStays) {
    CallContext call;
    call.SignalSuccess();
    const auto job = MakeRef<JobOfSteps>(mLog, call);
    job->mPatient = true;
    TheScheduler().Queue(job);
    Queue(Note("-"));
    EXPECT_TRUE(job->WaitForCompletion(100));
    EXPECT_EQ(mLog, "b-bbce");
}

TEST_F(Jobs, LeaveNothingBehindWhenTheyAreCancelledDuringACall) {
    class JobThatWaits : public StepSequenceJob {
    public:
        explicit JobThatWaits(std::string& log) : mLog(log) { SetStep(&JobThatWaits::Begin); }
        ~JobThatWaits() override { mLog += "gone "; }
        CallContext mCall;

    private:
        void Begin() {
            mCall.InitiateCall();
            ResumeOnCallCompletion(mCall, &JobThatWaits::Begin);
        }
        std::string& mLog;
    };
    auto job = MakeRef<JobThatWaits>(mLog);
    TheScheduler().Queue(job);
    TheScheduler().Queue(MakeRef<JobThatWaits>(mLog)); // goes with the core
    TheScheduler().Dispatch(5);
    EXPECT_TRUE(TheScheduler().Cancel(*job));
    CallContext& call = job->mCall;
    job = nullptr;
    call.SignalSuccess();
    EXPECT_EQ(mLog, "gone ");
    mCore.reset();
    EXPECT_EQ(mLog, "gone gone ");
}

// ---- Calls

TEST_F(Jobs, ACallEndsOnceAndCanBeUsedAgain) {
    CallContext call;
    EXPECT_EQ(call.GetState(), CallContext::Available);
    EXPECT_FALSE(call.Wait(0));
    EXPECT_EQ(call.GetOutcome(), qResult::kUnknown);

    ASSERT_TRUE(call.InitiateCall());
    const uint32_t identifier = call.GetIdentifier();
    EXPECT_EQ(CallContextRegister::GetInstance()->GetCallContext(identifier), &call);
    EXPECT_FALSE(call.InitiateCall());
    EXPECT_FALSE(call.Reset());
    EXPECT_EQ(SystemError::GetLast(), SystemError::kInvalidOperation);
    call.RegisterCompletionCallback([&](CallContext&) { mLog += "2"; });
    call.RegisterCompletionCallback([&](CallContext&) { mLog += "1"; }, false);
    call.SignalSuccess();
    call.SignalSuccess();
    EXPECT_EQ(mLog, "12");
    EXPECT_EQ(CallContextRegister::GetInstance()->GetCallContext(identifier), nullptr);

    ASSERT_TRUE(call.InitiateCall());
    EXPECT_EQ(call.GetIdentifier(), identifier + 1);
    EXPECT_EQ(call.GetOutcome(), qResult::kUnknown);
    call.SignalFailure(qResult::kNotImplemented);
    EXPECT_EQ(call.GetState(), CallContext::CallFailure);
    EXPECT_EQ(call.GetOutcome(), qResult::kNotImplemented);
    EXPECT_EQ(mLog, "12");
}

TEST_F(Jobs, ACallCanBeCancelledWhenSomebodyMinds) {
    CallContext call;
    EXPECT_FALSE(call.Cancel());
    ASSERT_TRUE(call.InitiateCall());
    EXPECT_FALSE(call.Cancel());
    call.RegisterCancellationCallback(Note("cancelled"));
    call.RegisterCompletionCallback([&](CallContext& ended) {
        mLog += "completed ";
        ended.Reset(); // takes its callbacks away
    });
    EXPECT_TRUE(call.Cancel());
    EXPECT_EQ(mLog, "completed cancelled");
}

TEST_F(Jobs, ACallFailsWithItsConnectionAndWithItsDeadline) {
    struct Case {
        const char* name;
        std::function<void(CallContext&)> prepare;
        qResult outcome;
    };
    int connection = 0;
    int other = 0;
    const Case cases[] = {
        {"its connection", [&](CallContext& c) { c.SetDependentConnection(&connection, 0); },
         qResult::kOperationAborted},
        {"its identifier", [&](CallContext& c) { c.SetDependentConnection(&other, 7); },
         qResult::kOperationAborted},
        {"another connection", [&](CallContext& c) { c.SetDependentConnection(&other, 8); },
         qResult::kUnknown},
        {"no connection", [](CallContext&) {}, qResult::kUnknown},
        {"its deadline", [](CallContext& c) { c.SetDeadline(Time::GetTime() + 150); }, qResult::kTimeout},
    };
    for (const Case& c : cases) {
        CallContext call;
        ASSERT_TRUE(call.InitiateCall());
        c.prepare(call);
        CallContextRegister::GetInstance()->CancelCallContexts(&connection, 7);
        CallContextRegister::GetInstance()->CancelCallContexts(nullptr, 0);
        const Time begin = Time::GetTime();
        EXPECT_EQ(call.Wait(1000), c.outcome != qResult::kUnknown) << c.name;
        EXPECT_EQ(call.GetOutcome(), c.outcome) << c.name;
        if (c.outcome == qResult::kTimeout) {
            EXPECT_LE(Time::GetTime() - begin, 260);
        }
    }
}

TEST_F(Jobs, ACallbackMayDeleteTheCallThatIsFailedNext) {
    auto first = std::make_unique<CallContext>();
    auto second = std::make_unique<CallContext>();
    for (auto* call : {first.get(), second.get()}) {
        ASSERT_TRUE(call->InitiateCall());
        call->SetDependentConnection(this, 1);
    }
    first->RegisterCompletionCallback([&](CallContext&) { second.reset(); });
    CallContextRegister::GetInstance()->CancelCallContexts(this, 1);
    EXPECT_EQ(first->GetState(), CallContext::CallFailure);
}

TEST_F(Jobs, ACallThatNobodyKeepsReleasesItself) {
    class Fleeting : public CallContext {
    public:
        explicit Fleeting(std::string& log) : mLog(log) { SetFlag(kReleaseItself); }
        ~Fleeting() override { mLog += "gone "; }

    private:
        std::string& mLog;
    };
    auto* ended = new Fleeting(mLog);
    ASSERT_TRUE(ended->InitiateCall());
    ended->SignalSuccess();
    auto* cancelled = new Fleeting(mLog);
    ASSERT_TRUE(cancelled->InitiateCall());
    cancelled->RegisterCancellationCallback(Note("cancelled "));
    EXPECT_TRUE(cancelled->Cancel());
    auto* dropped = new Fleeting(mLog);
    ASSERT_TRUE(dropped->InitiateCall());
    dropped->ReleaseRef();
    EXPECT_EQ(mLog, "gone cancelled gone gone ");
}

// ---- Waits

TEST_F(Jobs, AWaitMovesTheClockAndRunsTheWork) {
    CallContext call;
    ASSERT_TRUE(call.InitiateCall());
    const Ref<Job> job = MakeRef<MethodCallJob>([&] { call.SignalSuccess(); });
    job->SetToWaiting(5000);
    TheScheduler().Queue(job);

    const Time begin = Time::GetTime();
    EXPECT_FALSE(call.Wait(1000));
    EXPECT_EQ(SystemError::GetLast(), SystemError::kTimeout);
    EXPECT_TRUE(call.Wait(Time::kForever));
    EXPECT_EQ(Time::GetTime() - begin, 5000);
}

TEST_F(Jobs, AJobMayNotWait) {
    CallContext call;
    ASSERT_TRUE(call.InitiateCall());
    Queue([&] {
        EXPECT_FALSE(call.Wait(Time::kForever));
        EXPECT_EQ(SystemError::GetLast(), SystemError::kInvalidWait);
    });
    Dispatch();
}

// ---- Instances

TEST_F(Jobs, EachInstanceHasItsOwnCore) {
    Core* const game = Core::GetInstance();
    const uint32_t context = InstanceControl::CreateContext();
    {
        ContextScope scope(context);
        EXPECT_EQ(Core::GetInstance(), nullptr);
        const Core::Reference core;
        EXPECT_NE(Core::GetInstance(), game);
        Queue([&] { mLog += InstanceControl::GetCurrentContext() == context ? "there" : "elsewhere"; });
        {
            ContextScope back(0);
            EXPECT_EQ(Core::GetInstance(), game);
            Scheduler::GlobalSingleThreadDispatch(5); // runs every instance's jobs
        }
        EXPECT_EQ(mLog, "there");
    }
    InstanceControl::DeleteContext(context);
    EXPECT_FALSE(InstanceControl::SetContext(context));
}

TEST_F(Jobs, AnInstanceBeginsWithTheFirstValueOfItsGlobals) {
    static PseudoGlobalVariable<int> variable(5);
    *variable = 6;
    const uint32_t context = InstanceControl::CreateContext();
    {
        ContextScope scope(context);
        EXPECT_EQ(*variable, 5);
        *variable = 7;
    }
    EXPECT_EQ(*variable, 6);
    InstanceControl::DeleteContext(context);
    const uint32_t next = InstanceControl::CreateContext();
    {
        ContextScope scope(next);
        EXPECT_EQ(*variable, 5);
    }
    InstanceControl::DeleteContext(next);
}

// ---- Components

class Slow : public SystemComponent {
public:
    Slow() : SystemComponent("Slow") {}
    bool mDone = false;

protected:
    bool BeginInitialization() override { return mDone; }
    bool EndInitialization() override { return mDone; }
    bool BeginTermination() override { return mDone; }
    bool EndTermination() override { return mDone; }
};

TEST_F(Jobs, AGroupFollowsItsComponents) {
    SystemComponentGroup group("Group");
    EXPECT_EQ(group.Initialize(), SystemComponent::Ready);
    EXPECT_EQ(group.Terminate(), SystemComponent::Terminated);

    const auto slow = MakeRef<Slow>();
    group.RegisterComponent(slow);
    group.RegisterComponent(MakeRef<SystemComponent>("Quick"));
    EXPECT_EQ(group.Initialize(), SystemComponent::Initializing);
    EXPECT_FALSE(slow->IncrementInUseCount());
    slow->mDone = true;
    EXPECT_EQ(group.Initialize(), SystemComponent::Ready);

    slow->mDone = false;
    EXPECT_FALSE(group.WaitForTerminatedState(50));
    Queue([&] { slow->mDone = true; });
    EXPECT_TRUE(group.WaitForTerminatedState(50));
}

TEST_F(Jobs, AComponentInUseEndsWithItsLastUser) {
    SystemComponent component("Component");
    component.Initialize();
    {
        const SystemComponent::Use use(component);
        EXPECT_TRUE(use);
        EXPECT_EQ(component.Terminate(), SystemComponent::TerminatingInUse);
        EXPECT_FALSE(SystemComponent::Use(component));
        EXPECT_EQ(component.Terminate(), SystemComponent::TerminatingInUse);
    }
    EXPECT_EQ(component.GetState(), SystemComponent::Terminating);
    EXPECT_EQ(component.Terminate(), SystemComponent::Terminated);
    EXPECT_EQ(component.Initialize(), SystemComponent::Ready);
}

} // namespace

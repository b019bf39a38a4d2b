// The middleware on several threads, in real time. Worth running under the thread sanitizer.

#include "middleware/runtime/Core.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/Thread.h"

#include "platform/Clock.h"

#include <gtest/gtest.h>

using namespace Nimbrel;

namespace {

// Ends a call after a few runs on whichever thread dispatches it.
class JobAnswer : public StepSequenceJob {
public:
    explicit JobAnswer(CallContext& call, int& answers) : mCall(call), mAnswers(answers) {
        SetStep(&JobAnswer::Begin);
    }

private:
    void Begin() {
        mInner.InitiateCall();
        Scheduler::GetInstance()->Queue(
            MakeRef<MethodCallJob>([job = Ref<JobAnswer>(this)] { job->mInner.SignalSuccess(); }));
        ResumeOnCallCompletion(mInner, &JobAnswer::End);
    }
    void End() {
        mAnswers++;
        mCall.SignalSuccess();
        SetToComplete();
    }

    CallContext& mCall;
    int& mAnswers;
    CallContext mInner;
};

int Answer(int calls) {
    int answers = 0;
    for (int i = 0; i < calls; i++) {
        CallContext call;
        call.InitiateCall();
        Scheduler::GetInstance()->Queue(MakeRef<JobAnswer>(call, answers));
        EXPECT_TRUE(call.Wait(10'000));
    }
    return answers;
}

TEST(Threads, ShareTheWorkOfTheGamesNetworkThreadAndAWait) {
    ClockSetStepped(false);
    Core::s_bUsesThreads = false;
    std::atomic<bool> stop = false;
    ObjectThread network("network", [&stop] {
        while (!stop) {
            Scheduler::SingleThreadDispatch(2);
            Platform::Sleep(1);
        }
    });
    ASSERT_TRUE(network.Launch());
    for (int i = 0; i < 3; i++) {
        const Core::Reference core; // comes and goes while the thread dispatches it
        EXPECT_EQ(Answer(20), 20);
    }
    stop = true;
}

TEST(Threads, MayBeTheMiddlewaresOwn) {
    ClockSetStepped(false);
    Core::s_bUsesThreads = true;
    {
        const Core::Reference core;
        std::atomic<const char*> name = nullptr;
        const Ref<Job> job = MakeRef<MethodCallJob>([&] { name = ObjectThread::GetThreadName(); });
        Scheduler::GetInstance()->Queue(job);
        EXPECT_TRUE(job->WaitForCompletion(10'000));
        EXPECT_STREQ(name, "Scheduler");
        EXPECT_EQ(Answer(5), 5);
    }
    Core::s_bUsesThreads = false;
}

} // namespace

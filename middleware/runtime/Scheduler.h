#pragma once

// Runs the jobs of one middleware instance whenever somebody dispatches it: the game's network thread in real
// time, the main loop in stepped time, and every wait for a call, a job or a component.
//
// All of it lives under one lock, which every job holds while it runs: whoever touches calls, connections or
// shared objects from another thread takes it first.
//
//     ScopedCS lock(Scheduler::GlobalSystemLock());

#include "middleware/runtime/Counters.h"
#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/Job.h"

#include <memory>

namespace Nimbrel {

class ObjectThread;

class Scheduler : public RootObject {
public:
    static Scheduler* GetInstance(); // null without a core
    static CriticalSection& GlobalSystemLock() { return s_csGlobalSystemLock; }

    Scheduler();
    ~Scheduler();
    void StartDispatcherThread(); // then waits leave the dispatching to it
    void StopDispatcherThread();

    // ---- Jobs

    // Files a job by its state; one that is complete is let go.
    void Queue(Ref<Job> job, bool atFront = false);

    // Takes a job out, also the one that is running. False when it is not here.
    bool Cancel(Job& job);

    // These run at the start and at the end of every dispatch: the transport sends and receives in one.
    void RegisterSpecialDispatchJob(Ref<Job> job);
    void UnregisterSpecialDispatchJob(const Job& job);

    uint32_t GetTotalQueueSize() const; // without the special ones and the one that is running
    void ClearAllQueues();

    // While everything winds down: jobs that allow it run without waiting.
    void SetSkipWait(bool skip) { mSkipWait = skip; }

    // ---- Running them

    enum DispatchFlags : uint32_t { kKeepWaiting = 1, kSpecialOnly = 2 };

    // At least one job when one is ready, then more until the time is over or none is left.
    void Dispatch(uint32_t milliseconds, uint32_t flags = 0);

    // These do nothing without a core, or when it has a dispatcher thread.
    static void SingleThreadDispatch(uint32_t milliseconds, uint32_t flags = 0);       // the current instance
    static void GlobalSingleThreadDispatch(uint32_t milliseconds, uint32_t flags = 0); // all of the process
    static void GlobalSingleThreadSpecialDispatch() { GlobalSingleThreadDispatch(0, kSpecialOnly); }

    // ---- Waiting

    // Dispatches and sleeps in turn until the condition holds, which is asked under the lock. A wait from
    // within a job would never end: it fails at once, with the system error "Invalid wait". So does one that
    // has timed out, with "Timeout occured". With a time-out of 0 there is one dispatch.
    static bool WaitUntil(const std::function<bool()>& condition, uint32_t milliseconds);

    static bool CurrentThreadIsDispatchingJobs();

private:
    using Jobs = qList<Ref<Job>>;

    void SpecialDispatch(Time deadline);
    void RunReadyJobs(Time deadline);
    bool RunNextJob(Time deadline);
    void Run(Ref<Job> job, Time deadline, bool special);
    void QueueNewlyReadyJobs();
    void DispatchBegins();
    void DispatchEnds();

    static inline CriticalSection s_csGlobalSystemLock;

    Jobs mReady;
    Jobs mSuspended;
    Jobs mSpecial;
    qMultiMap<Time, Ref<Job>> mTimed; // by due time
    bool mSkipWait = false;

    std::unique_ptr<ObjectThread> mDispatcherThread;
    std::atomic<bool> mStopping = false;

    WaterMark mJobCount{"Scheduler Jobs"};
    WaterMark mBusyRatio{"Scheduler Busy Ratio"}; // percent of the time spent in dispatches
    ProfilingUnit mJobProcessing{"JobProcessing"};
    Time mDispatchBegin;
    Time mDispatchEnd;
};

} // namespace Nimbrel

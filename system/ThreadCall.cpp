#include "system/ThreadCall.h"

#include "platform/Clock.h"
#include "platform/OS.h"

#include <deque>

namespace {

struct Result {
    ThreadCallback* mCallback;
    int mValue;
};

// Everything here changes only with interrupts disabled.
std::deque<ThreadCallback*> sCalls;
std::deque<Result> sResults;
OSThreadQueue sQueue;
OSThread sWorker;
bool sStop = false;

void* Work(void*) {
    OSDisableInterrupts();
    while (true) {
        while (sCalls.empty() && !sStop) OSSleepThread(sQueue);
        if (sCalls.empty()) break;
        ThreadCallback* callback = sCalls.front();
        sCalls.pop_front();
        OSRestoreInterrupts(true);
        const int value = callback->ThreadStart();
        OSDisableInterrupts();
        sResults.push_back({callback, value});
    }
    OSRestoreInterrupts(true);
    return nullptr;
}

bool TakeResult(Result& result) {
    OSInterruptLock lock;
    if (sResults.empty()) return false;
    result = sResults.front();
    sResults.pop_front();
    return true;
}

bool TakeCall(ThreadCallback*& callback) {
    OSInterruptLock lock;
    if (sWorker.mStarted || sCalls.empty()) return false;
    callback = sCalls.front();
    sCalls.pop_front();
    return true;
}

} // namespace

void ThreadCallInit() {
    if (ClockIsStepped() || sWorker.mStarted) return;
    sStop = false;
    OSCreateThread(sWorker, Work, nullptr);
    OSResumeThread(sWorker); // without a worker the poll does the work
}

void ThreadCallPoll() {
    for (Result result; TakeResult(result);) result.mCallback->ThreadDone(result.mValue);
    ThreadCallback* callback = nullptr;
    if (TakeCall(callback)) callback->ThreadDone(callback->ThreadStart());
}

void ThreadCallTerminate() {
    {
        OSInterruptLock lock;
        sStop = true;
        OSWakeupThread(sQueue);
    }
    OSJoinThread(sWorker);
    for (ThreadCallback* callback = nullptr; TakeCall(callback);) callback->ThreadStart();
    sResults.clear();
}

void ThreadCall(ThreadCallback* callback) {
    OSInterruptLock lock;
    sCalls.push_back(callback);
    OSWakeupThread(sQueue);
}

#include "core/Debug.h"

#include "platform/OS.h"

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <utility>

// Never destroyed: static objects report through it until the very end.
Debug& TheDebug = *new Debug;

// Other threads that wait for the main one to report their failures.
static OSThreadQueue sFailedThreads;

void Debug::Print(const char* text) {
    CritSecTracker lock(&mLock);
    if (mLog) mLog->Print(text);
}

void Debug::Notify(const char* text) {
    CritSecTracker lock(&mLock);
    *this << text << "\n";
}

void Debug::Tell(const char* text) {
    Notify(text);
    OSReport("%s\n", text);
}

void Debug::Fail(const char* text) {
    if (MainThread()) {
        ReportFailure(text);
    } else {
        WaitForPoll(text);
    }
}

void Debug::ReportFailure(const char* text) {
    Notify(text);
    if (!mLog) OSReport("%s\n", text);
    if (mFailing) return;

    mFailing = true;
    const std::vector<FailCallback> callbacks = mFailCallbacks;
    for (FailCallback callback : callbacks) callback(text);
    if (mModalCallback && mShowModal) {
        bool fatal = false;
        std::string message = text;
        mModalCallback(fatal, message.data(), true);
    }
    mFailing = false;
}

void Debug::WaitForPoll(const char* text) {
    const OSInterruptLock lock;
    mParked.push_back(text);
    // The main thread may be waiting for this very thread: it gets a second to look.
    timespec wakeup;
    std::timespec_get(&wakeup, TIME_UTC);
    ++wakeup.tv_sec;
    OSSleepThreadUntil(sFailedThreads, wakeup);
}

void Debug::Poll() {
    std::vector<std::string> parked;
    {
        const OSInterruptLock lock;
        parked.swap(mParked);
    }
    if (parked.empty()) return;
    for (const std::string& text : parked) ReportFailure(text.c_str());
    OSWakeupThread(sFailedThreads);
}

TextStream* Debug::SetLog(TextStream* log) {
    CritSecTracker lock(&mLock);
    return std::exchange(mLog, log);
}

TextStream* Debug::SetReflect(TextStream* reflect) { return std::exchange(mReflect, reflect); }

void Debug::Exit(int status, bool quit) {
    mExiting = true;
    Poll();
    while (!mExitCallbacks.empty()) {
        const ExitCallback callback = mExitCallbacks.front();
        mExitCallbacks.erase(mExitCallbacks.begin());
        callback();
    }
    SetLog(nullptr);
    if (!quit) return;
    // Static objects would outlive the heaps and tables that the callbacks took down.
    std::fflush(nullptr);
    std::_Exit(status);
}

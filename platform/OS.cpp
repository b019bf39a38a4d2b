#include "platform/OS.h"

#include "platform/Terminal.h"

#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace {

struct Arena {
    char* mLow = nullptr;
    char* mHigh = nullptr;
};

// Reserved, not used: the host backs only the pages that are touched. Sizes fit the heaps' 32-bit counts.
constexpr size_t kMem1Size = size_t(512) << 20;
constexpr size_t kMem2Size = size_t(1) << 30;

Arena sMem1;
Arena sMem2;

OSMutex sInterruptLock;
thread_local bool tInterruptsDisabled = false;

Arena Reserve(size_t size) {
    void* low =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (low == MAP_FAILED) {
        OSReport("Falwen needs %zu MB of address space, and this machine refuses it.\n", size >> 20);
        std::exit(1);
    }
    return {static_cast<char*>(low), static_cast<char*>(low) + size};
}

void* RunThread(void* record) {
    const auto& thread = *static_cast<OSThread*>(record);
    return thread.mFunction(thread.mArgument);
}

} // namespace

void OSInit() {
    if (sMem1.mHigh) return;
    sMem1 = Reserve(kMem1Size);
    sMem2 = Reserve(kMem2Size);
}

void* OSGetMEM1ArenaLo() { return sMem1.mLow; }
void* OSGetMEM1ArenaHi() { return sMem1.mHigh; }
void OSSetMEM1ArenaLo(void* low) { sMem1.mLow = static_cast<char*>(low); }
void* OSGetMEM2ArenaLo() { return sMem2.mLow; }
void* OSGetMEM2ArenaHi() { return sMem2.mHigh; }
void OSSetMEM2ArenaLo(void* low) { sMem2.mLow = static_cast<char*>(low); }

void OSCreateThread(OSThread& thread, void* (*function)(void*), void* argument) {
    thread = {};
    thread.mFunction = function;
    thread.mArgument = argument;
}

bool OSResumeThread(OSThread& thread) {
    if (thread.mStarted) return true;
    thread.mStarted = pthread_create(&thread.mHandle, nullptr, RunThread, &thread) == 0;
    return thread.mStarted;
}

void* OSJoinThread(OSThread& thread) {
    void* result = nullptr;
    if (thread.mStarted) pthread_join(thread.mHandle, &result);
    thread.mStarted = false;
    return result;
}

bool MainThread() {
    static thread_local const bool isMain = gettid() == getpid();
    return isMain;
}
void OSYieldThread() { sched_yield(); }

void OSLockMutex(OSMutex& mutex) { pthread_mutex_lock(&mutex.mLock); }
bool OSTryLockMutex(OSMutex& mutex) { return pthread_mutex_trylock(&mutex.mLock) == 0; }
void OSUnlockMutex(OSMutex& mutex) { pthread_mutex_unlock(&mutex.mLock); }

bool OSDisableInterrupts() {
    if (tInterruptsDisabled) return false;
    OSLockMutex(sInterruptLock);
    tInterruptsDisabled = true;
    return true;
}

void OSRestoreInterrupts(bool enabled) {
    if (!enabled || !tInterruptsDisabled) return;
    tInterruptsDisabled = false;
    OSUnlockMutex(sInterruptLock);
}

void OSSleepThread(OSThreadQueue& queue) {
    OSInterruptLock lock;
    const unsigned before = queue.mWakeups;
    while (queue.mWakeups == before) pthread_cond_wait(&queue.mWakeup, &sInterruptLock.mLock);
}

bool OSSleepThreadUntil(OSThreadQueue& queue, const timespec& wallClock) {
    OSInterruptLock lock;
    const unsigned before = queue.mWakeups;
    while (queue.mWakeups == before) {
        if (pthread_cond_timedwait(&queue.mWakeup, &sInterruptLock.mLock, &wallClock) != 0) return false;
    }
    return true;
}

void OSWakeupThread(OSThreadQueue& queue) {
    OSInterruptLock lock;
    queue.mWakeups++;
    pthread_cond_broadcast(&queue.mWakeup);
}

void OSReport(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    if (vasprintf(&text, format, arguments) >= 0) std::fputs(Printable(text).c_str(), stderr);
    std::free(text);
    va_end(arguments);
}

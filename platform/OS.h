#pragma once

// The console's operating system: threads, locks, the time base, the memory arenas and the system log.
// Time starts at the turn of the year 2000, local time, so that a time base value is also a date.

#include <pthread.h>

#include <cstdint>
#include <ctime>

void OSInit();

// ---- Time

// Whole numbers of ticks make a frame (1/60 s), a sound sample (1/48000 s) and a microsecond.
constexpr int64_t kOSTicksPerSecond = 60'000'000;
constexpr int64_t kOSTicksPerFrame = kOSTicksPerSecond / 60;
constexpr int64_t kOSTicksPerMillisecond = kOSTicksPerSecond / 1000;

struct OSCalendarTime {
    int mSecond;
    int mMinute;
    int mHour;
    int mDay;   // 1 to 31
    int mMonth; // 0 to 11
    int mYear;  // all digits
};

int64_t OSGetTime();
OSCalendarTime OSTicksToCalendarTime(int64_t ticks);

// Gives way for that long. In stepped time, which only retraces move, the thread wakes at the tick asked for
// or after that long on the wall clock, whichever comes first; the main thread never waits.
void OSSleepTicks(int64_t ticks);

// ---- Threads

// The host schedules: threads have no priorities.
struct OSThread {
    pthread_t mHandle = {};
    void* (*mFunction)(void*) = nullptr;
    void* mArgument = nullptr;
    bool mStarted = false;
};

// The thread begins to run at OSResumeThread. A thread that was resumed must be joined before its record
// dies.
void OSCreateThread(OSThread& thread, void* (*function)(void*), void* argument);
bool OSResumeThread(OSThread& thread); // false: the host has no more threads
void* OSJoinThread(OSThread& thread);
bool MainThread(); // whether this is the thread that started the program
void OSYieldThread();

// ---- Locks

// May be locked again by the thread that holds it.
struct OSMutex {
    pthread_mutex_t mLock = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

void OSLockMutex(OSMutex& mutex);
bool OSTryLockMutex(OSMutex& mutex);
void OSUnlockMutex(OSMutex& mutex);

// What the console did with interrupts off holds one lock here, which callbacks on other threads (the sound
// device's) take too. Restore with what the matching disable returned, so that pairs may nest.
bool OSDisableInterrupts();
void OSRestoreInterrupts(bool enabled);

class OSInterruptLock {
public:
    OSInterruptLock() : mEnabled(OSDisableInterrupts()) {}
    ~OSInterruptLock() { OSRestoreInterrupts(mEnabled); }
    OSInterruptLock(const OSInterruptLock&) = delete;
    OSInterruptLock& operator=(const OSInterruptLock&) = delete;

private:
    bool mEnabled;
};

// Threads asleep until somebody wakes them all. Test the condition and sleep with interrupts disabled: the
// sleeper lets others in until it wakes, so no wake-up is lost.
struct OSThreadQueue {
    pthread_cond_t mWakeup = PTHREAD_COND_INITIALIZER;
    unsigned mWakeups = 0;
};

void OSSleepThread(OSThreadQueue& queue);
bool OSSleepThreadUntil(OSThreadQueue& queue, const timespec& wallClock); // false: nobody woke it in time
void OSWakeupThread(OSThreadQueue& queue);

// ---- Memory arenas: two ranges of memory that the program hands out itself

void* OSGetMEM1ArenaLo();
void* OSGetMEM1ArenaHi();
void OSSetMEM1ArenaLo(void* low);
void* OSGetMEM2ArenaLo();
void* OSGetMEM2ArenaHi();
void OSSetMEM2ArenaLo(void* low);

// ---- The system's log: standard error

[[gnu::format(printf, 1, 2)]] void OSReport(const char* format, ...);

#pragma once
// A lock that the thread holding it may enter again.

#include "platform/OS.h"

class CriticalSection {
public:
    CriticalSection() = default;
    CriticalSection(const CriticalSection&) = delete;
    CriticalSection& operator=(const CriticalSection&) = delete;

    void Enter();
    void Exit();
    // Gives back every level that the calling thread holds.
    void Abandon();

private:
    OSMutex mMutex;
    int mLevels = 0;
};

// Holds a section, if there is one, for as long as it lives.
class CritSecTracker {
public:
    explicit CritSecTracker(CriticalSection* section) : mSection(section) {
        if (mSection) mSection->Enter();
    }
    ~CritSecTracker() {
        if (mSection) mSection->Exit();
    }
    CritSecTracker(const CritSecTracker&) = delete;
    CritSecTracker& operator=(const CritSecTracker&) = delete;

private:
    CriticalSection* mSection;
};

#pragma once

// The middleware's locks. A thread may enter one that it holds.

#include "platform/OS.h"

#include <atomic>

namespace Nimbrel {

class CriticalSection {
public:
    CriticalSection() = default;
    CriticalSection(const CriticalSection&) = delete;
    CriticalSection& operator=(const CriticalSection&) = delete;

    // While set, scopes lock nothing: for a program whose middleware lives on one thread.
    static inline std::atomic<bool> s_bNoOp = false;

private:
    friend class ScopedCS;
    OSMutex mMutex;
};

// Holds a lock until the scope ends, or EndScope.
class ScopedCS {
public:
    explicit ScopedCS(CriticalSection& section) : mMutex(section.s_bNoOp ? nullptr : &section.mMutex) {
        if (mMutex) OSLockMutex(*mMutex);
    }
    ~ScopedCS() { EndScope(); }
    ScopedCS(const ScopedCS&) = delete;
    ScopedCS& operator=(const ScopedCS&) = delete;

    void EndScope() {
        if (mMutex) OSUnlockMutex(*mMutex);
        mMutex = nullptr;
    }

private:
    OSMutex* mMutex;
};

} // namespace Nimbrel

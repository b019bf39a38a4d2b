#include "core/CriticalSection.h"

void CriticalSection::Enter() {
    OSLockMutex(mMutex);
    ++mLevels;
}

void CriticalSection::Exit() {
    --mLevels;
    OSUnlockMutex(mMutex);
}

void CriticalSection::Abandon() {
    // Only the holder, or anybody while it is free, gets in here.
    if (!OSTryLockMutex(mMutex)) return;
    for (++mLevels; mLevels > 1;) Exit();
    Exit();
}

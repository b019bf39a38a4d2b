#pragma once
// Scripts can call themselves and arrays can hold themselves, so whatever follows them by recursion makes one
// of these on each level and asks it whether to go on. The outermost one grants a share of the stack. When
// that is used up the failure is reported, and nothing more runs until the outermost level has ended: going
// on with the next command could take for ever.

#include <cstdint>

class DataArray;

class DataNesting {
public:
    DataNesting() : mOutermost(!sRunning) {
        if (mOutermost) Begin();
    }
    ~DataNesting() {
        if (mOutermost) End();
    }
    DataNesting(const DataNesting&) = delete;
    DataNesting& operator=(const DataNesting&) = delete;

    bool TooDeep() const { return !HasRoom() && GiveUp(); }

    // True only inside an outermost level that has not given up.
    static bool HasRoom() { return StackHeight() > sStackLimit; }
    static bool Running() { return sRunning; }
    // Takes over a reference, until the outermost level ends.
    static void ReleaseLater(DataArray* array);

private:
    static constexpr uintptr_t kStackShare = 1 << 20; // some thousand calls of a script function
    static constexpr uintptr_t kNoRoom = UINTPTR_MAX;

    static uintptr_t StackHeight() { return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)); }
    static void Begin() {
        sRunning = true;
        sStackLimit = StackHeight() - kStackShare;
    }
    static void End();
    static bool GiveUp();

    static inline constinit thread_local bool sRunning = false;
    static inline constinit thread_local uintptr_t sStackLimit = kNoRoom;
    const bool mOutermost;
};

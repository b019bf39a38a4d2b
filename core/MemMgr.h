#pragma once
// The memory manager: a few named heaps, laid out by the configuration, and the stack that says which of them
// is current. Any thread may allocate. Small blocks of known size belong in the pools (core/PoolAlloc.h),
// which `new` and `delete` use as well.
//
// Memory that no heap holds is the C library's: blocks from before `MemInit`, from an exhausted heap, and all
// of them where the configuration (or a build with sanitizers) switches the manager off. Each block finds its
// own way back.

class TextStream;

// ---- Blocks

// Aligned to a power of two; 0 means 32 bytes. Null only when the machine has no more memory, or for a
// negative size.
void* MemAlloc(int size, int align);
void MemFree(void* block);
// Shrinks a block where it stands; to size 0 frees it and gives null.
void* MemTruncate(void* block, int size);
// Always a new block with the old one's content.
void* MemRealloc(void* block, int size, int align);
// The usable bytes; 0 for a block that no heap holds.
int MemAllocSize(const void* block);

// ---- The current heap

// The heap of that name, or -1. The game asks for "main", "fast", "rnd" and "server_login".
int MemFindHeap(const char* name);
// Other threads wait for memory until the heap is popped. -1 is the C library's memory.
void MemPushHeap(int heap);
void MemPopHeap();

class MemHeapScope {
public:
    explicit MemHeapScope(int heap) { MemPushHeap(heap); }
    ~MemHeapScope() { MemPopHeap(); }
    MemHeapScope(const MemHeapScope&) = delete;
    MemHeapScope& operator=(const MemHeapScope&) = delete;
};

// While it lives, this thread's blocks come from the top end of the current heap: what is soon freed leaves
// no holes among what stays.
class MemDoTempAllocations {
public:
    MemDoTempAllocations();
    ~MemDoTempAllocations();
    MemDoTempAllocations(const MemDoTempAllocations&) = delete;
    MemDoTempAllocations& operator=(const MemDoTempAllocations&) = delete;

private:
    int mOuterHeap;
};

void* MemAllocTemp(int size, int align);

// ---- Handles: blocks that are locked while somebody uses their address

class MemHandle {
public:
    void* Lock();
    void Unlock();

private:
    friend MemHandle* MemAllocH(int size);
    friend void MemFreeH(MemHandle* handle);

    void* mBlock = nullptr;
    int mLocks = 0;
};

MemHandle* MemAllocH(int size);
void MemFreeH(MemHandle* handle);

// ---- Reports

int MemNumHeaps();
const char* MemHeapName(int heap);
int MemHeapSize(int heap);
void* MemHeapStartAddr(int heap);
void MemFreeBlockStats(int heap, int& count, int& totalBytes, int& largestBytes);
void MemPrint(int heap, TextStream& out, bool freeOnly);

// ---- Start-up

// Builds the heaps that the configuration's "mem" block describes.
void MemInit();
void MemTerminate();

// Holds every other thread's allocations off.
class MemLock {
public:
    MemLock();
    ~MemLock();
    MemLock(const MemLock&) = delete;
    MemLock& operator=(const MemLock&) = delete;
};

// ---- The console's two memory arenas, out of which the heaps are cut. The platform's own clients take
// blocks straight from here: region 0 is MEM1, any other MEM2.

// An oversized request gets what is left, less a reserve, and `size` tells how much that is.
void* WiiAllocHeap(int* size, int region);
// The same with any alignment and no reserve, for callers that hold the lock.
void* WiiAllocHeapAlign(int* size, int region, int align);
void WiiFreeHeap(void* block, int region);
void* WiiMalloc(int size);
void WiiFree(void* block);

#include "core/MemMgr.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/Heap.h"
#include "core/MemTrack.h"
#include "core/PoolAlloc.h"
#include "core/Symbol.h"
#include "platform/CLibrary.h"
#include "platform/MEM.h"
#include "platform/OS.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <utility>

// All of this stands before the first constructor of the program runs, and stays until its last destructor.
constexpr int kMaxHeaps = 16;
constinit static Heap sHeaps[kMaxHeaps];
constinit static int sNumHeaps = 0;
constinit static int sHeapStack[kMaxHeaps] = {};
constinit static int sHeapStackSize = 0;
constinit static OSMutex sLock;
// The heap in which this thread's blocks are temporary.
constinit static thread_local int tTempHeap = -1;

MemLock::MemLock() { OSLockMutex(sLock); }
MemLock::~MemLock() { OSUnlockMutex(sLock); }

static int CurrentHeap() { return sHeapStackSize > 0 ? sHeapStack[sHeapStackSize - 1] : -1; }

static int HeapOf(const void* block) {
    for (int i = 0; i < sNumHeaps; ++i) {
        if (sHeaps[i].Contains(block)) return i;
    }
    return -1;
}

// ---- Blocks

static void* AllocFromLibrary(int size, int align) {
    const size_t alignment = align == 0 ? 32 : std::bit_ceil(static_cast<size_t>(align));
    if (alignment <= alignof(std::max_align_t)) return std::malloc(size);
    return std::aligned_alloc(alignment, (size + alignment - 1) & ~(alignment - 1));
}

// Says once for each heap that it is too small for the game. What it cannot hold, the C library does.
static void ReportExhausted(int heap, int size) {
    static bool sReported[kMaxHeaps];
    if (std::exchange(sReported[heap], true)) return;
    int count, totalBytes, largestBytes;
    sHeaps[heap].FreeBlockStats(count, totalBytes, largestBytes);
    OSReport("Heap \"%s\" has no room for %d bytes: %d free in %d blocks, the largest of %d.\n",
             sHeaps[heap].Name(), size, totalBytes, count, largestBytes);
}

void* MemAlloc(int size, int align) {
    if (size < 0) return nullptr;
    MemLock lock;
    const int heap = CurrentHeap();
    void* block = nullptr;
    if (heap >= 0) {
        const Heap::Strategy strategy = heap == tTempHeap ? Heap::kLastFit : sHeaps[heap].DefaultStrategy();
        block = sHeaps[heap].Alloc(size, align, strategy);
        if (!block) ReportExhausted(heap, size);
    }
    if (!block) block = AllocFromLibrary(size, align);
    if (MemTracking()) MemTrackAlloc(size, std::max(size, MemAllocSize(block)), block, HeapOf(block), false);
    return block;
}

void MemFree(void* block) {
    if (!block || PoolRelease(block)) return;
    MemLock lock;
    if (MemTracking()) MemTrackFree(block);
    const int heap = HeapOf(block);
    if (heap >= 0)
        sHeaps[heap].Free(block);
    else
        std::free(block);
}

void* MemTruncate(void* block, int size) {
    if (!block) return nullptr;
    if (size <= 0) {
        MemFree(block);
        return nullptr;
    }
    MemLock lock;
    const int heap = HeapOf(block);
    if (heap < 0) return block;
    sHeaps[heap].Truncate(block, size);
    MemTrackRealloc(block, size, sHeaps[heap].AllocSize(block), block);
    return block;
}

void* MemRealloc(void* block, int size, int align) {
    void* copy = MemAlloc(size, align);
    if (!block || !copy) return copy;
    const size_t oldSize = HeapOf(block) >= 0 ? MemAllocSize(block) : MallocSize(block);
    std::memcpy(copy, block, std::min(oldSize, static_cast<size_t>(size)));
    MemFree(block);
    return copy;
}

int MemAllocSize(const void* block) {
    const int heap = HeapOf(block);
    return heap >= 0 ? sHeaps[heap].AllocSize(block) : 0;
}

// ---- The current heap

int MemFindHeap(const char* name) {
    for (int i = 0; i < sNumHeaps; ++i) {
        if (std::strcmp(sHeaps[i].Name(), name) == 0) return i;
    }
    return -1;
}

void MemPushHeap(int heap) {
    OSLockMutex(sLock);
    if (sHeapStackSize == kMaxHeaps) {
        OSReport("More than %d heaps pushed.\n", kMaxHeaps);
        std::abort();
    }
    sHeapStack[sHeapStackSize++] = heap;
}

void MemPopHeap() {
    --sHeapStackSize;
    OSUnlockMutex(sLock);
}

MemDoTempAllocations::MemDoTempAllocations() : mOuterHeap(tTempHeap) {
    MemLock lock;
    tTempHeap = CurrentHeap();
}
MemDoTempAllocations::~MemDoTempAllocations() { tTempHeap = mOuterHeap; }

void* MemAllocTemp(int size, int align) {
    MemDoTempAllocations temporary;
    return MemAlloc(size, align);
}

// ---- Handles

void* MemHandle::Lock() {
    ++mLocks;
    return mBlock;
}
void MemHandle::Unlock() { --mLocks; }

MemHandle* MemAllocH(int size) {
    void* block = MemAlloc(size, 16);
    if (!block) return nullptr;
    MemHandle* handle = new MemHandle;
    handle->mBlock = block;
    return handle;
}

void MemFreeH(MemHandle* handle) {
    if (!handle) return;
    MemFree(handle->mBlock);
    delete handle;
}

// ---- Reports

int MemNumHeaps() { return sNumHeaps; }
const char* MemHeapName(int heap) { return sHeaps[heap].Name(); }
int MemHeapSize(int heap) { return sHeaps[heap].Bytes(); }
void* MemHeapStartAddr(int heap) { return sHeaps[heap].Start(); }

void MemFreeBlockStats(int heap, int& count, int& totalBytes, int& largestBytes) {
    MemLock lock;
    sHeaps[heap].FreeBlockStats(count, totalBytes, largestBytes);
}

void MemPrint(int heap, TextStream& out, bool freeOnly) {
    MemHeapScope elsewhere(-1); // what the stream allocates must not move the blocks being listed
    sHeaps[heap].Print(heap, out, freeOnly);
}

// ---- Start-up

// One heap: (name (size bytes) (region 0) (debug 0) (strategy 0))
static void BuildHeap(Heap& heap, const DataArray* config) {
    int size = 0, region = 0, debugLevel = 0, strategy = 0;
    config->FindData("size", size);
    config->FindData("region", region);
    config->FindData("debug", debugLevel);
    config->FindData("strategy", strategy);
    void* memory = WiiAllocHeap(&size, region);
    if (!memory) { // its region is full: it gets what MEM1 has left
        size = INT_MAX;
        memory = WiiAllocHeapAlign(&size, 0, 4);
    }
    if (!memory) size = 0;
    heap = Heap(Symbol(config->Str(0)).Str(), memory, size & ~3, static_cast<Heap::Strategy>(strategy),
                debugLevel);
}

static void BuildHeaps(const DataArray* heaps) {
    if (!heaps || heaps->Size() < 2) return;
    // MEM1 keeps at least this much for the platform's clients.
    int reserveSize = 65536;
    void* reserve = WiiAllocHeap(&reserveSize, 0);
    const int count = std::min(heaps->Size() - 1, kMaxHeaps);
    for (int i = count - 1; i >= 0; --i) BuildHeap(sHeaps[i], heaps->Array(i + 1));
    WiiFreeHeap(reserve, 0);
    sNumHeaps = count;

    // The first heap is current whenever no other is.
    MemPushHeap(0);
    OSUnlockMutex(sLock);
    PoolAllocStart(0);
}

void MemInit() {
    MemLock lock;
    const DataArray* config = SystemConfig("mem");
    if (!config) return;
    bool track = false, disabled = false;
    config->FindData("enable_tracking", track);
    config->FindData("disable_mgr", disabled);
#ifdef FALWEN_SANITIZE
    disabled = true; // the sanitizers watch the C library's blocks
#endif
    if (const DataArray* pool = config->FindArray("pool")) PoolAllocInit(pool);
    if (!disabled) BuildHeaps(config->FindArray("heaps"));
    if (track || OptionBool("mem_tracking", false)) MemTrackInit();
}

void MemTerminate() {}

// ---- The arenas

static MEMHeap* sArenas[2];

static MEMHeap* MakeArena(void* low, void* high) {
    const uintptr_t start = (reinterpret_cast<uintptr_t>(low) + 31) & ~uintptr_t(31);
    const uintptr_t end = reinterpret_cast<uintptr_t>(high) & ~uintptr_t(31);
    return MEMCreateExpHeapEx(reinterpret_cast<void*>(start), static_cast<int>(end - start), 0);
}

// Both arenas are handed over whole at the first call.
static MEMHeap* Arena(int region) {
    if (!sArenas[0]) {
        OSInit();
        sArenas[0] = MakeArena(OSGetMEM1ArenaLo(), OSGetMEM1ArenaHi());
        OSSetMEM1ArenaLo(OSGetMEM1ArenaHi());
        sArenas[1] = MakeArena(OSGetMEM2ArenaLo(), OSGetMEM2ArenaHi());
        OSSetMEM2ArenaLo(OSGetMEM2ArenaHi());
    }
    return sArenas[region == 0 ? 0 : 1];
}

static void* AllocFromArena(int* size, int region, int align, int reserve) {
    MEMHeap* arena = Arena(region);
    const int available = MEMGetAllocatableSizeForExpHeapEx(arena, 4);
    if (*size < 0 || *size > available) *size = std::max(available - reserve, 0) & ~31;
    return MEMAllocFromExpHeapEx(arena, *size, align);
}

void* WiiAllocHeap(int* size, int region) {
    MemLock lock;
    return AllocFromArena(size, region, 32, 10000);
}

void* WiiAllocHeapAlign(int* size, int region, int align) { return AllocFromArena(size, region, align, 0); }

void WiiFreeHeap(void* block, int region) {
    if (!block) return;
    MemLock lock;
    MEMFreeToExpHeap(Arena(region), block);
}

void* WiiMalloc(int size) {
    MemLock lock;
    return MEMAllocFromExpHeapEx(Arena(0), size, 32);
}

void WiiFree(void* block) { WiiFreeHeap(block, 0); }

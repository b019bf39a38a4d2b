#include "core/PoolAlloc.h"

#include "core/DataArray.h"
#include "core/Heap.h"
#include "core/MemMgr.h"
#include "core/MemTrack.h"
#include "core/MemTracker.h"
#include "core/TextStream.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <utility>

constexpr int kClasses = 32;
constexpr int kClassBytes = 16;
constexpr int kMaxPooled = 128; // by MemOrPoolAlloc; PoolAlloc itself goes up to the largest class

// Every chunk is a multiple of this size and begins at a multiple of it from the heap's start, so that one
// byte for each tells whose blocks lie there.
constexpr size_t kGranule = 20 * kClassBytes;

// A pool for every 16 bytes of size.
using ChunkAllocator = std::array<FixedSizeAlloc, kClasses>;

template <int... I> static constexpr ChunkAllocator MakeClasses(std::integer_sequence<int, I...>) {
    return {FixedSizeAlloc(kClassBytes * (I + 1))...};
}
constinit static ChunkAllocator gChunkAlloc = MakeClasses(std::make_integer_sequence<int, kClasses>());
constinit static thread_local bool tOwnsPools = false;

// The heap below the pools: its range, and for each granule the number of its class, or 0.
constinit static char* sHeapStart = nullptr;
constinit static size_t sHeapSize = 0;
constinit static uint8_t* sClassOfGranule = nullptr;

// Chunks are cut from hunks: one large one at first, then small ones.
constexpr int kSmallHunk = 51200;
static int sNextHunkSize = kSmallHunk;
static char* sHunkCursor;
static char* sHunkEnd;
static int sTotalChunkBytes;

// Blocks that other threads freed, until the main thread runs out of some size.
struct ReturnedBlock {
    ReturnedBlock* next;
};
constinit static std::atomic<ReturnedBlock*> sReturned = nullptr;

static int ClassOf(const void* block) {
    const size_t offset = static_cast<const char*>(block) - sHeapStart;
    return offset < sHeapSize ? sClassOfGranule[offset / kGranule] : 0;
}

// ---- One size

void FixedSizeAlloc::Refill() {
    char* chunk = static_cast<char*>(RawAlloc(mBytes * kNodesPerChunk));
    if (!chunk) return;
    ++mChunks;
    for (int i = kNodesPerChunk - 1; i >= 0; --i) mFree = new (chunk + i * mBytes) Node{mFree};
}

void FixedSizeAlloc::GetStats(int& nodeBytes, int& allocations, int& peak, int& capacity,
                              int& wastedBytes) const {
    nodeBytes = mBytes;
    allocations = mAllocations;
    peak = mPeakAllocations;
    capacity = mChunks * kNodesPerChunk;
    wastedBytes = (capacity - allocations) * nodeBytes;
}

// What was left of the hunk before is given up.
static bool TakeHunk() {
    const int size = std::exchange(sNextHunkSize, kSmallHunk);
    MemHeapScope mainHeap(0);
    char* hunk = static_cast<char*>(MemAlloc(size, 32));
    const size_t offset = hunk - sHeapStart;
    if (offset >= sHeapSize) { // the heap is full: no pool can tell blocks from elsewhere
        MemFree(hunk);
        return false;
    }
    sHunkCursor = sHeapStart + (offset + kGranule - 1) / kGranule * kGranule;
    sHunkEnd = hunk + size;
    MemLock lock;
    if (AllocInfo* const info = MemTracking() ? gMemTracker->GetInfo(hunk) : nullptr)
        info->type = kPoolHunkType;
    return true;
}

void* FixedSizeAlloc::RawAlloc(int bytes) {
    if (sHunkEnd - sHunkCursor < bytes && !TakeHunk()) return nullptr;
    char* chunk = std::exchange(sHunkCursor, sHunkCursor + bytes);
    sTotalChunkBytes += bytes;
    std::fill_n(sClassOfGranule + (chunk - sHeapStart) / kGranule, bytes / kGranule, mBytes / kClassBytes);
    return chunk;
}

// ---- All sizes

void PoolAllocInit(const DataArray* config) { config->FindData("big_hunk", sNextHunkSize); }

void PoolAllocStart(int heap) {
    sHeapStart = static_cast<char*>(MemHeapStartAddr(heap));
    sClassOfGranule = static_cast<uint8_t*>(std::calloc(MemHeapSize(heap) / kGranule + 1, 1));
    if (!sClassOfGranule) return;
    sHeapSize = MemHeapSize(heap);
    sNextHunkSize = std::max(sNextHunkSize, kSmallHunk);
    tOwnsPools = true;
}

// Gives the returned blocks back to their pools.
static void CollectReturned() {
    ReturnedBlock* block = sReturned.exchange(nullptr, std::memory_order_acquire);
    while (block) {
        ReturnedBlock* next = block->next;
        gChunkAlloc[ClassOf(block) - 1].Free(block);
        block = next;
    }
}

void* PoolAlloc(int size, int) {
    void* block = nullptr;
    const unsigned number = static_cast<unsigned>(size - 1) / kClassBytes;
    if (tOwnsPools && number < kClasses) {
        FixedSizeAlloc& pool = gChunkAlloc[number];
        if (pool.IsEmpty()) [[unlikely]]
            CollectReturned();
        block = pool.Alloc();
    }
    const bool pooled = block;
    if (!pooled) block = std::malloc(size);
    if (MemTracking()) [[unlikely]]
        MemTrackAlloc(size, (size + kClassBytes - 1) / kClassBytes * kClassBytes, block, pooled ? 0 : -1,
                      pooled);
    return block;
}

bool PoolRelease(void* block) {
    const int number = ClassOf(block);
    if (number == 0) return false;
    if (MemTracking()) [[unlikely]]
        MemTrackFree(block);
    if (tOwnsPools) {
        gChunkAlloc[number - 1].Free(block);
        return true;
    }
    auto* returned = new (block) ReturnedBlock{sReturned.load(std::memory_order_relaxed)};
    while (!sReturned.compare_exchange_weak(returned->next, returned, std::memory_order_release)) {
    }
    return true;
}

void PoolFree(int, void* block) {
    if (!PoolRelease(block)) MemFree(block);
}

void* MemOrPoolAlloc(int size) {
    if (size == 0) return nullptr;
    return size > 0 && size <= kMaxPooled ? PoolAlloc(size, size) : MemAlloc(size, 0);
}

void MemOrPoolFree(int, void* block) {
    if (!PoolRelease(block)) MemFree(block);
}

void PoolReport(TextStream& out) {
    char line[128];
    const auto print = [&](const char* format, auto... values) {
        std::snprintf(line, sizeof line, format, values...);
        out.Print(line);
    };
    print("\n*** POOL REPORT (Total Capacity: %d)***\n", sTotalChunkBytes);
    out.Print("   NodeSize   NumAllocs  MaxAllocs  Capacity  Wasted\n");
    int totalWaste = 0;
    for (const FixedSizeAlloc& pool : gChunkAlloc) {
        int nodeBytes, allocations, peak, capacity, wasted;
        pool.GetStats(nodeBytes, allocations, peak, capacity, wasted);
        print("   %8d  %8d  %8d  %8d  %8d\n", nodeBytes, allocations, peak, capacity, wasted);
        totalWaste += wasted;
    }
    print("                             Total Waste = %8d\n", totalWaste);
}

// ---- A buffer of nodes

Pool::Pool(int nodeSize, void* buffer, int bufferBytes) {
    constexpr int align = alignof(Node);
    nodeSize = (nodeSize + align - 1) / align * align;
    char* nodes = static_cast<char*>(buffer);
    for (int i = bufferBytes / nodeSize - 1; i >= 0; --i) mFree = new (nodes + i * nodeSize) Node{mFree};
}

void* Pool::Alloc() {
    Node* node = mFree;
    if (node) mFree = node->next;
    return node;
}

void Pool::Free(void* node) {
    if (node) mFree = new (node) Node{mFree};
}

// ---- The program's own new and delete

#ifndef FALWEN_SANITIZE

void* operator new(size_t size) {
    void* block;
    if (size <= kMaxPooled)
        block = PoolAlloc(std::max(static_cast<int>(size), 1), 0);
    else if (size <= Heap::kMaxBytes)
        block = MemAlloc(static_cast<int>(size), __STDCPP_DEFAULT_NEW_ALIGNMENT__);
    else
        block = std::malloc(size);
    if (!block) throw std::bad_alloc();
    return block;
}

void operator delete(void* block) noexcept {
    if (!PoolRelease(block)) MemFree(block);
}
void operator delete(void* block, size_t) noexcept {
    if (!PoolRelease(block)) MemFree(block);
}

#endif

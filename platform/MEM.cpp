#include "platform/MEM.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

// The heap's record sits at the start of its range. A free range begins with its own record, and the records
// are chained by address. A block in use follows a note of its size.

namespace {

struct FreeRange {
    size_t mSize;
    FreeRange* mNext;
};

struct BlockNote {
    size_t mSize; // this note included
    size_t mUnused;
};

static_assert(sizeof(FreeRange) == sizeof(BlockNote));
constexpr size_t kGrain = sizeof(FreeRange); // every range starts on, and is a multiple of, this

char* AlignUp(char* address, size_t align) {
    return address + (-reinterpret_cast<uintptr_t>(address) & (align - 1));
}

// Where a block of that alignment would begin in the range.
char* BlockIn(FreeRange* range, size_t align) {
    return AlignUp(reinterpret_cast<char*>(range) + sizeof(BlockNote), align);
}

char* EndOf(FreeRange* range) { return reinterpret_cast<char*>(range) + range->mSize; }

} // namespace

struct MEMHeap {
    FreeRange* mFree;
};

MEMHeap* MEMCreateExpHeapEx(void* start, int size, int) {
    char* low = AlignUp(static_cast<char*>(start), kGrain);
    char* high = static_cast<char*>(start) + size;
    char* first = AlignUp(low + sizeof(MEMHeap), kGrain);
    if (high < first + 2 * kGrain) return nullptr;
    auto* range = reinterpret_cast<FreeRange*>(first);
    *range = {size_t(high - first) & ~(kGrain - 1), nullptr};
    auto* heap = reinterpret_cast<MEMHeap*>(low);
    heap->mFree = range;
    return heap;
}

void* MEMAllocFromExpHeapEx(MEMHeap* heap, int size, int align) {
    if (size < 0) return nullptr;
    const size_t alignment = std::max<size_t>(align, kGrain);
    const size_t bytes = (size_t(size) + kGrain - 1) & ~(kGrain - 1);
    for (FreeRange** link = &heap->mFree; *link; link = &(*link)->mNext) {
        FreeRange* range = *link;
        char* block = BlockIn(range, alignment);
        if (block > EndOf(range) || size_t(EndOf(range) - block) < bytes) continue;

        char* start = block - sizeof(BlockNote);
        char* end = block + bytes;
        if (end < EndOf(range)) {
            auto* rest = reinterpret_cast<FreeRange*>(end);
            *rest = {size_t(EndOf(range) - end), range->mNext};
            *link = rest;
        } else {
            *link = range->mNext;
        }
        if (start > reinterpret_cast<char*>(range)) {
            *range = {size_t(start - reinterpret_cast<char*>(range)), *link};
            *link = range;
        }
        *reinterpret_cast<BlockNote*>(start) = {size_t(end - start), 0};
        return block;
    }
    return nullptr;
}

void MEMFreeToExpHeap(MEMHeap* heap, void* block) {
    if (!block) return;
    char* start = static_cast<char*>(block) - sizeof(BlockNote);
    const size_t size = reinterpret_cast<BlockNote*>(start)->mSize;
    auto* range = reinterpret_cast<FreeRange*>(start);

    FreeRange* before = nullptr;
    FreeRange* after = heap->mFree;
    while (after && after < range) {
        before = after;
        after = after->mNext;
    }
    *range = {size, after};
    if (after && EndOf(range) == reinterpret_cast<char*>(after)) {
        *range = {range->mSize + after->mSize, after->mNext};
    }
    if (!before) {
        heap->mFree = range;
    } else if (EndOf(before) == reinterpret_cast<char*>(range)) {
        *before = {before->mSize + range->mSize, range->mNext};
    } else {
        before->mNext = range;
    }
}

int MEMGetAllocatableSizeForExpHeapEx(MEMHeap* heap, int align) {
    const size_t alignment = std::max<size_t>(align, kGrain);
    size_t largest = 0;
    for (FreeRange* range = heap->mFree; range; range = range->mNext) {
        char* block = BlockIn(range, alignment);
        if (block < EndOf(range)) largest = std::max<size_t>(largest, EndOf(range) - block);
    }
    return static_cast<int>(largest);
}

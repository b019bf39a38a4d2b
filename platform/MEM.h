#pragma once

// Expanded heaps: the platform's allocator over one range of memory, from which the arenas are handed out in
// large blocks. First fit by address; neighbouring free blocks join. Callers hold their own lock.

struct MEMHeap;

// The heap keeps its books inside the range; null when the range cannot hold them. Flags are 0.
MEMHeap* MEMCreateExpHeapEx(void* start, int size, int flags);

// A block aligned to a power of two, or null when none fits.
void* MEMAllocFromExpHeapEx(MEMHeap* heap, int size, int align);
void MEMFreeToExpHeap(MEMHeap* heap, void* block);

// The largest block that an allocation with that alignment would still get.
int MEMGetAllocatableSizeForExpHeapEx(MEMHeap* heap, int align);

#pragma once
// Pools for small blocks: one free list for every 16 bytes of size, carved in chunks out of the main heap.
// They serve `new`, the containers and everything else that is small and frequent, so taking a block and
// giving it back are a few instructions without a lock: the lists belong to the main thread. Other threads
// get small blocks from the C library, and what they free of the main thread's waits for it in a queue.

#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

class DataArray;
class TextStream;

// ---- Blocks of known size. Free them with the size they were allocated with.

// Up to 512 bytes. The second argument repeats the size.
void* PoolAlloc(int size, int sizeAgain);
void PoolFree(int size, void* block);

// From a pool up to 128 bytes, else from the current heap. Size 0 gives null.
void* MemOrPoolAlloc(int size);
void MemOrPoolFree(int size, void* block);

void PoolReport(TextStream& out);

// ---- For the memory manager

void PoolAllocInit(const DataArray* config);
// Opens the pools, over a heap from which all their memory will come, for the calling thread.
void PoolAllocStart(int heap);
// Takes the block back if it is a pool's.
bool PoolRelease(void* block);

// ---- One size of blocks

class FixedSizeAlloc {
public:
    constexpr explicit FixedSizeAlloc(int bytes) : mBytes(bytes) {}

    bool IsEmpty() const { return !mFree; }
    void* Alloc() {
        if (!mFree) Refill();
        if (!mFree) return nullptr;
        if (++mAllocations > mPeakAllocations) mPeakAllocations = mAllocations;
        return std::exchange(mFree, mFree->next);
    }
    void Free(void* node) {
        mFree = new (node) Node{mFree};
        --mAllocations;
    }
    void GetStats(int& nodeBytes, int& allocations, int& peak, int& capacity, int& wastedBytes) const;

protected:
    // The memory of a new chunk.
    virtual void* RawAlloc(int bytes);

private:
    static constexpr int kNodesPerChunk = 20;
    struct Node {
        Node* next;
    };

    void Refill();

    Node* mFree = nullptr;
    int mBytes;
    int mAllocations = 0, mPeakAllocations = 0, mChunks = 0;
};

// Equal nodes over a buffer that somebody else owns.
class Pool {
public:
    Pool(int nodeSize, void* buffer, int bufferBytes);
    // Null when none is left.
    void* Alloc();
    void Free(void* node);

private:
    struct Node {
        Node* next;
    };
    Node* mFree = nullptr;
};

#pragma once
// One heap: a range of memory handed out in blocks of 32-bit words from a list of free blocks in address
// order. The memory manager (core/MemMgr.h) builds the heaps and holds the lock that they need.
//
// Everything is counted in words from the heap's start. An allocated block is a gap of up to 8 zero words (as
// the alignment wants), a header and the data; a free block holds its place in the list in its first three
// words, and no block is smaller than that. Searching does not walk the whole list: an index at the end of
// the range knows for every 64 KB where its free blocks begin and how large they are at most.

#include <cstdint>

class TextStream;

class Heap {
public:
    enum Strategy { kFirstFit, kBestFit, kLeastRecentlyFreed, kLastFit };

    // Larger blocks do not fit a header.
    static constexpr int kMaxBytes = (1 << 26) - 128;

    constexpr Heap() = default;
    // A debug level of 1 or more fills free and fresh memory with patterns.
    Heap(const char* name, void* memory, int bytes, Strategy strategy, int debugLevel);

    // A block of at least so many bytes whose address is a multiple of `align`, rounded up to a power of two
    // and to 4 at least; 0 means 32. Null when no free block is large enough.
    void* Alloc(int bytes, int align, Strategy strategy);
    void Free(void* data);
    // Gives back what lies behind the first so many bytes, unless it is hardly worth a block.
    void Truncate(void* data, int bytes);
    int AllocSize(const void* data) const;

    bool Contains(const void* data) const {
        return static_cast<const uint32_t*>(data) >= mStart &&
               static_cast<const uint32_t*>(data) < mStart + mSize;
    }
    const char* Name() const { return mName; }
    void* Start() const { return mStart; }
    int Bytes() const { return static_cast<int>(mSize * 4); }
    Strategy DefaultStrategy() const { return mStrategy; }

    void FreeBlockStats(int& count, int& totalBytes, int& largestBytes) const;
    void Print(int number, TextStream& out, bool freeOnly) const;

private:
    static constexpr uint32_t kNone = ~0u;
    // What is left over and no larger stays with the block.
    static constexpr uint32_t kMaxRest = 8;

    struct FreeBlock {
        uint32_t size;
        uint32_t stamp; // when it became free
        uint32_t next;
    };
    static constexpr uint32_t kMinBlock = sizeof(FreeBlock) / 4;

    struct Page {
        uint32_t first;   // free block that begins here
        uint32_t largest; // no free block that begins here is larger
    };
    static constexpr uint32_t kPageWords = 1 << 14;

    struct Fit {
        uint32_t block, pad;
    };

    FreeBlock& At(uint32_t block) const { return *reinterpret_cast<FreeBlock*>(mStart + block); }
    Page& PageOf(uint32_t block) const { return mPages[block / kPageWords]; }
    uint32_t Next(uint32_t block) const { return block == kNone ? mFirst : At(block).next; }
    uint32_t FreeBefore(uint32_t block) const;

    bool Place(uint32_t block, uint32_t words, uint32_t alignWords, Strategy strategy, uint32_t& pad) const;
    bool IsBetter(uint32_t block, uint32_t best, Strategy strategy) const;
    Fit Find(uint32_t words, uint32_t alignWords, Strategy strategy);
    void* Take(Fit fit, uint32_t words);
    void Release(uint32_t start, uint32_t size);

    void Link(uint32_t prev, uint32_t block, uint32_t size, uint32_t stamp);
    void Unlink(uint32_t prev, uint32_t block);
    void Join(uint32_t block, uint32_t next);
    void Fill(uint32_t from, uint32_t to, uint32_t pattern);

    uint32_t* mStart = nullptr;
    uint32_t mSize = 0;
    uint32_t mFirst = kNone;
    Page* mPages = nullptr;
    const char* mName = "";
    Strategy mStrategy = kFirstFit;
    int mDebugLevel = 0;
};

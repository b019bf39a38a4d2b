#pragma once
// The records behind memory tracking (core/MemTrack.h): one for each block, totals for each heap, and tables
// by type that each report compares with the ones of the report before. Callers hold the memory manager's
// lock.

#include "core/KeylessHash.h"
#include "core/PoolAlloc.h"

#include <cstdint>
#include <vector>

class TextStream;

namespace Yrn {
class Object;
}

inline constexpr char kPoolHunkType[] = "pool hunk";

class AllocInfo {
public:
    int GetReportedSize() const { return actual; }
    // By type, then by the size asked for.
    int Compare(const AllocInfo& other) const;
    int StackCompare(const AllocInfo& other) const { return Compare(other); } // no stacks are recorded
    void Print(TextStream& out) const;

    int requested, actual; // bytes
    const char* type;
    const void* block;
    Yrn::Object* object; // null for blocks that hold no object
    int8_t heap;         // -1 outside the heaps
    bool pooled;
    uint8_t tag; // not 0: kept out of the allocation log
    int16_t generation;
};

TextStream& operator<<(TextStream& out, const AllocInfo& info);

template <> struct KeylessHashTraits<const void*, AllocInfo*> {
    static const void* Key(const AllocInfo* info) { return info->block; }
    static int Hash(const void* block, int size) {
        return static_cast<int>((reinterpret_cast<uintptr_t>(block) >> 3) % static_cast<unsigned>(size));
    }
    static bool Equal(const void* a, const void* b) { return a == b; }
};

// What a heap holds and held at most.
struct HeapStats {
    void Add(const AllocInfo& info);
    void Remove(const AllocInfo& info);

    int allocations = 0, allocatedBytes = 0, requestedBytes = 0;
    int peakAllocations = 0, peakBytes = 0;
};

// Totals by name and heap.
class BlockStatTable {
public:
    struct Row {
        const char* name;
        int requested, actual, largest, count;
        int heap;
    };

    void Clear() { mRows.clear(); }
    // A full table does not take new names.
    void Update(const char* name, int heap, int requested, int actual);
    void SortByName();
    void SortBySize();
    const std::vector<Row>& Rows() const { return mRows; }

private:
    static constexpr size_t kMaxRows = 2560;
    std::vector<Row> mRows;
};

class MemTracker {
public:
    // Null when there is no memory for the records.
    static MemTracker* New();

    void Alloc(int requested, int actual, const char* type, const void* block, int heap, bool pooled,
               int tag);
    void Free(const void* block);
    void Realloc(const void* old, int requested, int actual, const void* block);
    AllocInfo* GetInfo(const void* block) const;
    int RequestedBytes() const; // of all blocks in use; of a pool's hunk, what is taken of it

    // The log is one script array with an entry for each block of the first heap that comes or goes.
    void StartLog(TextStream& log);
    void StopLog();

    // Totals and tables, without the rows below so many bytes, and the changes since the last report.
    void Report(int minBytes, TextStream& out);
    // Every block that came or went since the last call.
    void DiffDump(TextStream& out);

private:
    // This report's table and the last one's.
    using TablePair = BlockStatTable[2];
    static constexpr int kMaxHeaps = 16;

    MemTracker(void* records, AllocInfo** slots, AllocInfo** freed);

    template <class F> void ForEachRecord(F&& visit) const;
    HeapStats& StatsOf(const AllocInfo& info) { return mHeaps[info.heap < 0 ? kMaxHeaps : info.heap]; }
    void Log(const char* event, const AllocInfo& info);
    void UpdateStats();
    void ReportHeap(int heap, TextStream& out) const;

    KeylessHash<const void*, AllocInfo*> mIndex;
    Pool mRecords;
    AllocInfo** mFreed; // blocks older than the last difference dump
    int mNumFreed = 0;
    int16_t mGeneration = 0;

    HeapStats mHeaps[kMaxHeaps + 1]; // the last one for what lies outside the heaps
    TablePair mTypes, mPooledTypes, mObjects;
    int mCurrent = 0;
    TextStream* mLog = nullptr;
};

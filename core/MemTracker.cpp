#include "core/MemTracker.h"

#include "core/Config.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "core/MemTrack.h"
#include "core/Object.h"
#include "core/Symbol.h"
#include "core/TextStream.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>

// Room for so many blocks at a time; the index has twice as many slots, a prime number of them because
// addresses are multiples of 16.
constexpr int kMaxRecords = 400000;
constexpr int kSlots = 881743;
static AllocInfo* const kFreedSlot = reinterpret_cast<AllocInfo*>(~uintptr_t(0));

// ---- Records

int AllocInfo::Compare(const AllocInfo& other) const {
    const int byType = std::strcmp(type, other.type);
    return byType != 0 ? byType : requested - other.requested;
}

void AllocInfo::Print(TextStream& out) const {
    out.Print(MakeString("(heap %d) (type \"%s\") (bytes %d) ", heap, type, requested));
    if (pooled) out.Print("(pooled) ");
}

TextStream& operator<<(TextStream& out, const AllocInfo& info) {
    info.Print(out);
    return out;
}

void HeapStats::Add(const AllocInfo& info) {
    ++allocations;
    allocatedBytes += info.actual;
    requestedBytes += info.requested;
    peakAllocations = std::max(peakAllocations, allocations);
    peakBytes = std::max(peakBytes, allocatedBytes);
}

void HeapStats::Remove(const AllocInfo& info) {
    --allocations;
    allocatedBytes -= info.actual;
    requestedBytes -= info.requested;
}

void BlockStatTable::Update(const char* name, int heap, int requested, int actual) {
    const auto same = [&](const Row& row) { return row.heap == heap && std::strcmp(row.name, name) == 0; };
    const auto found = std::find_if(mRows.begin(), mRows.end(), same);
    if (found != mRows.end()) {
        found->requested += requested;
        found->actual += actual;
        found->largest = std::max(found->largest, requested);
        ++found->count;
    } else if (mRows.size() < kMaxRows) {
        mRows.push_back({name, requested, actual, requested, 1, heap});
    }
}

void BlockStatTable::SortByName() {
    std::stable_sort(mRows.begin(), mRows.end(),
                     [](const Row& a, const Row& b) { return std::strcmp(a.name, b.name) < 0; });
}

void BlockStatTable::SortBySize() {
    SortByName();
    std::stable_sort(mRows.begin(), mRows.end(),
                     [](const Row& a, const Row& b) { return a.actual < b.actual; });
}

// ---- Blocks that come and go

MemTracker* MemTracker::New() {
    void* tracker = DebugHeapAlloc(sizeof(MemTracker));
    void* records = DebugHeapAlloc(kMaxRecords * sizeof(AllocInfo));
    void* slots = DebugHeapAlloc(kSlots * sizeof(AllocInfo*));
    void* freed = DebugHeapAlloc(kMaxRecords * sizeof(AllocInfo*));
    if (!tracker || !records || !slots || !freed) {
        for (void* block : {tracker, records, slots, freed}) DebugHeapFree(block);
        return nullptr;
    }
    return new (tracker)
        MemTracker(records, static_cast<AllocInfo**>(slots), static_cast<AllocInfo**>(freed));
}

MemTracker::MemTracker(void* records, AllocInfo** slots, AllocInfo** freed)
    : mIndex(kSlots, nullptr, kFreedSlot, slots),
      mRecords(sizeof(AllocInfo), records, kMaxRecords * sizeof(AllocInfo)), mFreed(freed) {}

template <class F> void MemTracker::ForEachRecord(F&& visit) const {
    for (AllocInfo** slot = mIndex.FirstFrom(mIndex.Begin()); slot; slot = mIndex.FirstFrom(slot + 1))
        visit(*slot);
}

int MemTracker::RequestedBytes() const {
    int bytes = 0;
    ForEachRecord([&](const AllocInfo* info) { bytes += info->type == kPoolHunkType ? 0 : info->requested; });
    return bytes;
}

AllocInfo* MemTracker::GetInfo(const void* block) const {
    AllocInfo** slot = mIndex.Find(block);
    return slot ? *slot : nullptr;
}

// Blocks beyond the number of records are not tracked.
void MemTracker::Alloc(int requested, int actual, const char* type, const void* block, int heap, bool pooled,
                       int tag) {
    void* memory = mRecords.Alloc();
    if (!memory) return;
    AllocInfo* info = new (memory) AllocInfo{.requested = requested,
                                             .actual = actual,
                                             .type = type,
                                             .block = block,
                                             .object = nullptr,
                                             .heap = static_cast<int8_t>(heap),
                                             .pooled = pooled,
                                             .tag = static_cast<uint8_t>(tag),
                                             .generation = mGeneration};
    mIndex.Insert(info);
    Log(" ((com new) (mem ", *info);
    if (!pooled) StatsOf(*info).Add(*info);
}

void MemTracker::Free(const void* block) {
    AllocInfo** slot = mIndex.Find(block);
    if (!slot) return;
    AllocInfo* info = *slot;
    Log(" ((com free) (", *info);
    if (!info->pooled) StatsOf(*info).Remove(*info);
    mIndex.Remove(slot);

    // Removed slots before an empty one need not be stepped over any more.
    AllocInfo** const first = mIndex.Begin();
    AllocInfo** const last = first + mIndex.Size() - 1;
    if (!*(slot == last ? first : slot + 1)) {
        for (; *slot == kFreedSlot; slot = slot == first ? last : slot - 1) *slot = nullptr;
    }

    info->object = nullptr;
    if (info->generation == mGeneration || mNumFreed == kMaxRecords)
        mRecords.Free(info);
    else
        mFreed[mNumFreed++] = info;
}

void MemTracker::Realloc(const void* old, int requested, int actual, const void* block) {
    const AllocInfo* found = GetInfo(old);
    if (!found) return;
    const AllocInfo info = *found;
    Free(old);
    Alloc(requested == -1 ? info.requested : requested, actual == -1 ? info.actual : actual, info.type, block,
          info.heap, false, info.tag);
}

void MemTracker::StartLog(TextStream& log) {
    log << "(elf " << (TheSystemArgs.empty() ? "" : TheSystemArgs[0]) << ")\n(data\n";
    mLog = &log;
}

void MemTracker::StopLog() {
    if (mLog) *mLog << ")";
    mLog = nullptr;
}

void MemTracker::Log(const char* event, const AllocInfo& info) {
    if (!mLog || info.pooled || info.heap != 0 || info.tag != 0) return;
    *mLog << event << (info.block != nullptr) << ") " << info << ")\n";
}

// ---- Reports

// Classes whose objects own bulky data elsewhere.
struct DataBytes {
    Symbol className;
    int (*bytes)(const Yrn::Object* object);
};
static std::vector<DataBytes>& DataBytesTable() {
    static std::vector<DataBytes> sTable;
    return sTable;
}

void MemTrackDataBytes(const char* className, int (*bytes)(const Yrn::Object* object)) {
    DataBytesTable().push_back({className, bytes});
}

// An object's row: a directory, or a class with data elsewhere, under its own name.
static void AddObject(const AllocInfo& info, BlockStatTable& table) {
    if (!info.object) return;
    const std::vector<DataBytes>& classes = DataBytesTable();
    const auto found = std::find_if(classes.begin(), classes.end(),
                                    [&](const DataBytes& entry) { return entry.className == info.type; });
    const bool isDir = !std::strcmp(info.type, "RndDir") || !std::strcmp(info.type, "ObjectDir");
    if (!isDir && found == classes.end()) return;
    const int dataBytes = found != classes.end() ? found->bytes(info.object) : 0;
    // As a symbol the name outlives the object, until the next report compares with this one.
    table.Update(Symbol(info.object->Name()).Str(), info.heap, info.requested, info.actual + dataBytes);
}

void MemTracker::UpdateStats() {
    for (TablePair* pair : {&mTypes, &mPooledTypes, &mObjects}) (*pair)[mCurrent].Clear();
    ForEachRecord([this](const AllocInfo* info) {
        AddObject(*info, mObjects[mCurrent]);
        (info->pooled ? mPooledTypes : mTypes)[mCurrent].Update(info->type, info->heap, info->requested,
                                                                info->actual);
    });
}

void MemTracker::ReportHeap(int heap, TextStream& out) const {
    out.Print(MakeString("\n*** FREE LIST for heap #%d ***\n", heap));
    const bool outside = heap == MemNumHeaps();
    if (outside) {
        const char* rows[][2] = {{"Heap name          =", "physical"},
                                 {"Heap size          =", "N/A"},
                                 {"Num Free Bytes     =", "N/A"},
                                 {"Biggest Free Block =", "N/A"},
                                 {"Num Free Blocks    =", "N/A"}};
        for (const auto& [label, value] : rows) out.Print(MakeString("  %s %14s\n", label, value));
    } else {
        int count, totalBytes, largestBytes;
        MemFreeBlockStats(heap, count, totalBytes, largestBytes);
        out.Print(MakeString("  Heap name          = %14s\n", MemHeapName(heap)));
        out.Print(MakeString("  Heap size          = %14d\n", MemHeapSize(heap)));
        out.Print(MakeString("  Num Free Bytes     = %14d\n", totalBytes));
        out.Print(MakeString("  Biggest Free Block = %14d\n", largestBytes));
        out.Print(MakeString("  Num Free Blocks    = %14d\n", count));
    }
    const HeapStats& stats = mHeaps[outside ? kMaxHeaps : heap];
    out.Print(MakeString("  Num Allocs         = %14d\n", stats.allocations));
    out.Print(MakeString("  Bytes Requested    = %14d\n", stats.requestedBytes));
    out.Print(MakeString("  Bytes Allocated    = %14d\n", stats.allocatedBytes));
    out.Print(MakeString("  Peak Num Allocs    = %14d\n", stats.peakAllocations));
    out.Print(MakeString("  Peak Bytes Alloc'd = %14d\n", stats.peakBytes));
}

static void PrintTypes(BlockStatTable& table, int minBytes, TextStream& out) {
    table.SortBySize();
    out.Print(MakeString("\n  %-70s %2s %5s %10s %10s\n", "TYPE", "Hp", "Num", "SzRequest", "SzActual"));
    for (const BlockStatTable::Row& row : table.Rows()) {
        if (row.actual < minBytes) continue;
        out.Print(MakeString("  %-70s %2d %5d %10d %10d\n", row.name, row.heap, row.count, row.requested,
                             row.actual));
    }
}

static void PrintNames(const char* title, BlockStatTable& table, int minBytes, TextStream& out) {
    table.SortBySize();
    out.Print(MakeString("\n  %-130s %5s %10s %10s\n", title, "Num", "SzRequest", "SzActual"));
    for (const BlockStatTable::Row& row : table.Rows()) {
        if (row.actual < minBytes) continue;
        out.Print(MakeString("  %-130s %5d %10d %10d\n", *row.name ? row.name : "<No name>", row.count,
                             row.requested, row.actual));
    }
}

// How a name's blocks changed from one report to the next.
struct MemDiffEntry {
    std::string name;
    int count, bytes, heap;
};

// Both tables by name, side by side.
static std::vector<MemDiffEntry> CompareTables(BlockStatTable& current, BlockStatTable& previous) {
    constexpr size_t kLongestName = 58;
    current.SortByName();
    previous.SortByName();
    std::vector<MemDiffEntry> changes;
    auto now = current.Rows().begin(), before = previous.Rows().begin();
    const auto nowEnd = current.Rows().end(), beforeEnd = previous.Rows().end();
    while (now != nowEnd || before != beforeEnd) {
        const int order = now == nowEnd ? 1 : before == beforeEnd ? -1 : std::strcmp(now->name, before->name);
        MemDiffEntry change = {std::string(order <= 0 ? now->name : before->name).substr(0, kLongestName), 0,
                               0, order < 0 ? now->heap : before->heap};
        if (order <= 0) {
            change.count += now->count;
            change.bytes += now->requested;
            ++now;
        }
        if (order >= 0) {
            change.count -= before->count;
            change.bytes -= before->requested;
            ++before;
        }
        if (change.count != 0 || change.bytes != 0) changes.push_back(std::move(change));
    }
    std::stable_sort(changes.begin(), changes.end(), [](const MemDiffEntry& a, const MemDiffEntry& b) {
        return a.heap != b.heap ? a.heap < b.heap : a.bytes > b.bytes;
    });
    return changes;
}

static void DiffTblReport(const char* title, BlockStatTable& current, BlockStatTable& previous,
                          TextStream& out) {
    out.Print(MakeString("%-62s %8s %8s\n", title, "Num", "Bytes"));
    int count = 0, bytes = 0;
    const MemDiffEntry* last = nullptr;
    const std::vector<MemDiffEntry> changes = CompareTables(current, previous);
    for (const MemDiffEntry& change : changes) {
        if (!last || last->heap != change.heap)
            out.Print(MakeString(" HEAP %d ------------------\n", change.heap));
        out.Print(MakeString("  %-60s %8d %8d\n", change.name.c_str(), change.count, change.bytes));
        count += change.count;
        bytes += change.bytes;
        last = &change;
    }
    out.Print(MakeString(" %-61s %8d %8d\n\n", "TOTAL ------", count, bytes));
}

void MemTracker::Report(int minBytes, TextStream& out) {
    for (int heap = 0; heap <= MemNumHeaps(); ++heap) ReportHeap(heap, out);

    UpdateStats();
    PrintTypes(mTypes[mCurrent], minBytes, out);
    PrintNames("POOL TYPE", mPooledTypes[mCurrent], minBytes, out);
    PrintNames("OBJECT NAME", mObjects[mCurrent], minBytes, out);
    out.Print("Diff from last report:\n");
    DiffTblReport("MALLOC DIFF TYPES", mTypes[mCurrent], mTypes[!mCurrent], out);
    DiffTblReport("POOL DIFF TYPES", mPooledTypes[mCurrent], mPooledTypes[!mCurrent], out);
    mCurrent = !mCurrent;
}

void MemTracker::DiffDump(TextStream& out) {
    if (mGeneration > 0) {
        // Copies: records come and go with the blocks that this dump itself takes.
        std::vector<AllocInfo> came, gone;
        ForEachRecord([&](const AllocInfo* info) {
            if (info->generation == mGeneration && info->block != came.data()) came.push_back(*info);
        });
        for (int i = 0; i < mNumFreed; ++i) gone.push_back(*mFreed[i]);
        const auto before = [](const AllocInfo& a, const AllocInfo& b) { return a.StackCompare(b) < 0; };
        std::sort(came.begin(), came.end(), before);
        std::sort(gone.begin(), gone.end(), before);

        out << "(executable " << (TheSystemArgs.empty() ? "" : TheSystemArgs[0]) << ")\n(data\n";
        const auto print = [&](const char* event, const AllocInfo& info) {
            out << "  ((com " << event << ") (rep 1 ) " << info << ")\n";
        };
        auto newer = came.begin(), older = gone.begin();
        while (newer != came.end() || older != gone.end()) {
            const int order = newer == came.end() ? 1 : older == gone.end() ? -1 : newer->Compare(*older);
            // One that came and one that went cancel out.
            if (order < 0) print("alloc", *newer);
            if (order > 0) print("free", *older);
            if (order <= 0) ++newer;
            if (order >= 0) ++older;
        }
        out << ")\n";
    }
    while (mNumFreed > 0) mRecords.Free(mFreed[--mNumFreed]);
    ++mGeneration;
}

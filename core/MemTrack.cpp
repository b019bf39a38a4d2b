#include "core/MemTrack.h"

#include "core/DataArray.h"
#include "core/DataFunc.h"
#include "core/File.h"
#include "core/FileStream.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "core/MemTracker.h"
#include "core/Object.h"
#include "core/PoolAlloc.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

constinit MemTracker* gMemTracker = nullptr;

// While a report or the log is written, the blocks that this takes are not recorded.
static bool sReporting;
static std::unique_ptr<TextFileStream> sLogFile;

class ReportScope {
public:
    ReportScope() : mOuter(std::exchange(sReporting, true)) {}
    ~ReportScope() { sReporting = mOuter; }

private:
    MemLock mLock;
    bool mOuter;
};

void* DebugHeapAlloc(int size) { return std::malloc(size); }
void DebugHeapFree(void* block) { std::free(block); }

// ---- Blocks

void MemTrackAlloc(int requested, int actual, void* block, int heap, bool pooled) {
    MemLock lock;
    if (gMemTracker && block && !sReporting)
        gMemTracker->Alloc(requested, actual, "", block, heap, pooled, 0);
}

void MemTrackFree(void* block) {
    MemLock lock;
    if (gMemTracker) gMemTracker->Free(block);
}

void MemTrackRealloc(void* old, int requested, int actual, void* block) {
    MemLock lock;
    if (gMemTracker) gMemTracker->Realloc(old, requested, actual, block);
}

const AllocInfo* MemTrackGetInfo(const void* block) {
    if (!gMemTracker) return nullptr;
    MemLock lock;
    return gMemTracker->GetInfo(block);
}

void MemTrackObject(Yrn::Object* object) {
    if (!gMemTracker || !object) return;
    MemLock lock;
    AllocInfo* info = gMemTracker->GetInfo(dynamic_cast<void*>(object));
    if (!info) return;
    info->type = object->ClassName().Str();
    info->object = object;
}

// ---- Reports

// The first file of that name whose number is free. A report and the difference that follows it share theirs.
static std::unique_ptr<TextFileStream> NewReportFile(const char* name) {
    static int sNumber = 0;
    int number = sNumber;
    if (std::strstr(name, "diff")) ++sNumber;
    FileStat stat;
    while (FileGetStat(MakeString("%s_%03i.txt", name, number), &stat) >= 0) ++number;
    return std::make_unique<TextFileStream>(MakeString("%s_%03i.txt", name, number), false);
}

void MemTrackReport(int minBytes) {
    if (!gMemTracker) return;
    ReportScope scope;
    const auto report = NewReportFile("mem_report");
    gMemTracker->Report(minBytes, *report);
    PoolReport(*report);
    gMemTracker->DiffDump(*NewReportFile("mem_diff"));
}

void MemTrackHeapDump(bool freeOnly) {
    ReportScope scope;
    const auto dump = NewReportFile("mem_dump");
    for (int heap = 0; heap < MemNumHeaps(); ++heap) MemPrint(heap, *dump, freeOnly);
}

static void StartLog() {
    MemTrackStopLog();
    ReportScope scope;
    sLogFile = NewReportFile("mem_log");
    gMemTracker->StartLog(*sLogFile);
}

void MemTrackStopLog() {
    ReportScope scope;
    if (gMemTracker) gMemTracker->StopLog();
    sLogFile.reset();
}

// ---- Script functions

static DataNode OnHeapReport(DataArray*) {
    MemTrackReport(1000);
    return 0;
}

static DataNode OnHeapDump(DataArray*) {
    MemTrackHeapDump(false);
    return 0;
}

static DataNode OnMemLog(DataArray* command) {
    if (command->Int(1) == 1)
        StartLog();
    else
        MemTrackStopLog();
    return 0;
}

static DataNode OnMemObjectLog(DataArray* command) {
    int bytes = 0;
    const DataArrayPtr objects = DataHeldArray(command, 1);
    for (const DataNode& node : *objects) {
        Yrn::Object* object = node.LiteralObj();
        const AllocInfo* info = object ? MemTrackGetInfo(dynamic_cast<void*>(object)) : nullptr;
        if (info) bytes += info->GetReportedSize();
    }
    return bytes;
}

void MemTrackInit() {
    MemLock lock;
    if (gMemTracker) return;
    gMemTracker = MemTracker::New();
    std::atexit(MemTrackStopLog);
    DataRegisterFunc("heap_report", OnHeapReport);
    DataRegisterFunc("heap_dump", OnHeapDump);
    DataRegisterFunc("mem_log", OnMemLog);
    DataRegisterFunc("mem_object_log", OnMemObjectLog);
}

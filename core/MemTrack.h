#pragma once
// Memory tracking, for development: what takes how much memory, and what changed since the last report. The
// memory manager and the pools tell it of every block; scripts ask for the reports by "heap_report",
// "heap_dump", "mem_log" and "mem_object_log". Switched on by the configuration or the option "mem_tracking".

class AllocInfo;
class MemTracker;

namespace Yrn {
class Object;
}

// Null unless blocks are tracked.
extern MemTracker* gMemTracker;
inline bool MemTracking() { return gMemTracker != nullptr; }

void MemTrackInit();

// ---- Blocks. Without a tracker nothing happens.

void MemTrackAlloc(int requested, int actual, void* block, int heap, bool pooled);
void MemTrackFree(void* block);
// A size of -1 stays as it was.
void MemTrackRealloc(void* old, int requested, int actual, void* block);
// The block's record, or null.
const AllocInfo* MemTrackGetInfo(const void* block);

// Names the block that holds a new object after the object's class. Classes whose objects own bulky data
// elsewhere may have it counted too.
void MemTrackObject(Yrn::Object* object);
void MemTrackDataBytes(const char* className, int (*bytes)(const Yrn::Object* object));

// ---- Reports, into new files: mem_report_000.txt and so on

void MemTrackReport(int minBytes);
void MemTrackHeapDump(bool freeOnly);
void MemTrackStopLog();

// Memory for the tracker's own records, which must not show in what it measures.
void* DebugHeapAlloc(int size);
void DebugHeapFree(void* block);

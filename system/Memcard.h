#pragma once
// The storage that saves go to, as the save manager sees it: one container of files on the internal storage,
// and what can go wrong there. Saves run on the worker thread (system/ThreadCall.h).

#include "platform/NAND.h"

#include <memory>

// Scripts and screens know these numbers.
enum MCResult {
    kMCNoError = 0,
    kMCBusy = 4,
    kMCCorrupt = 5,
    kMCNoSpace = 6,
    kMCFileExists = 7,
    kMCNoFile = 8,
    kMCObsolete = 10, // written by a program too old
    kMCFuture = 11,   // or too new
    kMCFailed = 12,
    kMCNoInodes = 15, // no room for another file
    kMCStreamCorrupt = 16,
    kMCStreamBusy = 17,
    kMCStreamFull = 18,
    kMCStorageCorrupt = 19,
    kMCUnknown = 20,
    kMCMaxBlocks = 21,
    kMCMaxFiles = 22,
    kMCInvalid = 23
};

enum AccessType { kAccessRead, kAccessWrite };
enum CreateType { kCreateNever, kCreateAlways };

class MCFileWii {
public:
    // Whether the file is there with exactly that size: kMCNoFile, or kMCCorrupt for another size.
    MCResult ValidateFile(const char* path, int size);
    MCResult DeleteFile(const char* path);

    // Room for so many blocks of 16 KB in so many new files: kMCNoSpace or kMCNoInodes.
    MCResult CheckTotalSpace(int blocks, int files);
    MCResult CheckOpenSpace(int blocks, int files) { return CheckTotalSpace(blocks, files); }
    int GetFreeUserBlocks(); // of 128 KB; -1 when the storage does not tell
    int GetFreeInodes();

    // What is written replaces the file when Close succeeds, and never before. A file opened for writing and
    // closed with nothing written is left as it was.
    MCResult Open(const char* path, AccessType access, CreateType create);
    MCResult Read(void* data, int bytes);
    MCResult Write(const void* data, int bytes);
    MCResult Close();

private:
    std::unique_ptr<NANDReader> mReader;
    std::unique_ptr<NANDWriter> mWriter;
    bool mWritten = false;
};

// -1 is the console's own storage, the only one there is.
using ContainerId = int;

class MemcardWii {
public:
    std::unique_ptr<MCFileWii> CreateContainer(const ContainerId& id);
};

extern MemcardWii TheMC;

// What a storage failure means while a save is streamed.
MCResult StreamResult(NANDResult result);

#pragma once
// A small cache of blocks of the disc's data files. Records are read a number at a time; each such read is a
// copy out of a block here instead of a call to the host. The block used longest ago makes room.

#include "core/CriticalSection.h"

#include <cstdint>
#include <vector>

class HostFile;

class BlockMgr {
public:
    static constexpr int kBlockSize = 0x8000;

    BlockMgr();

    // Reads from the data file with that number. The count of bytes read, or -1.
    int Read(HostFile& file, int ark, void* data, int size, int64_t offset);

private:
    struct Block {
        int mArk = -1;
        int64_t mNumber = 0;
        int mSize = 0;
        unsigned mUsed = 0; // the read that last needed it
        std::vector<char> mBytes;
    };
    Block* Get(HostFile& file, int ark, int64_t number);

    CriticalSection mLock;
    std::vector<Block> mBlocks;
    unsigned mReads = 0;
};

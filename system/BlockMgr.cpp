#include "system/BlockMgr.h"

#include "platform/HostFile.h"

#include <algorithm>
#include <cstring>

static constexpr int kNumBlocks = 32;

BlockMgr::BlockMgr() : mBlocks(kNumBlocks) {}

int BlockMgr::Read(HostFile& file, int ark, void* data, int size, int64_t offset) {
    const CritSecTracker lock(&mLock);
    int done = 0;
    while (done < size) {
        const int64_t at = offset + done;
        const Block* const block = Get(file, ark, at / kBlockSize);
        if (!block) return -1;
        const int start = static_cast<int>(at % kBlockSize);
        const int bytes = std::min(size - done, block->mSize - start);
        if (bytes <= 0) break; // the end of the file
        std::memcpy(static_cast<char*>(data) + done, block->mBytes.data() + start, bytes);
        done += bytes;
    }
    return done;
}

BlockMgr::Block* BlockMgr::Get(HostFile& file, int ark, int64_t number) {
    ++mReads;
    for (Block& block : mBlocks) {
        if (block.mArk != ark || block.mNumber != number) continue;
        block.mUsed = mReads;
        return &block;
    }
    Block& block = *std::min_element(mBlocks.begin(), mBlocks.end(),
                                     [](const Block& a, const Block& b) { return a.mUsed < b.mUsed; });
    block.mArk = -1;
    block.mBytes.resize(kBlockSize);
    block.mSize = file.Read(block.mBytes.data(), kBlockSize, number * kBlockSize);
    if (block.mSize < 0) return nullptr;
    block.mArk = ark;
    block.mNumber = number;
    block.mUsed = mReads;
    return &block;
}

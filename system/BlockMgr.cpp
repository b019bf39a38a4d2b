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
        const int bytes = std::min(size - done, block->size - start);
        if (bytes <= 0) break; // the end of the file
        std::memcpy(static_cast<char*>(data) + done, block->bytes.data() + start, bytes);
        done += bytes;
    }
    return done;
}

BlockMgr::Block* BlockMgr::Get(HostFile& file, int ark, int64_t number) {
    ++mReads;
    for (Block& block : mBlocks) {
        if (block.ark != ark || block.number != number) continue;
        block.used = mReads;
        return &block;
    }
    Block& block = *std::min_element(mBlocks.begin(), mBlocks.end(),
                                     [](const Block& a, const Block& b) { return a.used < b.used; });
    block.ark = -1;
    block.bytes.resize(kBlockSize);
    block.size = file.Read(block.bytes.data(), kBlockSize, number * kBlockSize);
    if (block.size < 0) return nullptr;
    block.ark = ark;
    block.number = number;
    block.used = mReads;
    return &block;
}

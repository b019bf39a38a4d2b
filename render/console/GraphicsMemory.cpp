#include "render/console/GraphicsMemory.h"

#include "core/MemMgr.h"
#include "platform/GX.h"

#include <cstring>
#include <utility>

GraphicsMemory::GraphicsMemory(size_t bytes, const char* heap) : mSize(bytes) {
    if (!bytes) return;
    const MemHeapScope scope(MemFindHeap(heap));
    mData = static_cast<uint8_t*>(MemAlloc(static_cast<int>(bytes), 32));
    std::memset(mData, 0, bytes);
}

GraphicsMemory::~GraphicsMemory() {
    if (!mData) return;
    GXReleaseMemory(mData, mSize);
    MemFree(mData);
}

void GraphicsMemory::Store() const { DCStoreRange(mData, mSize); }

void GraphicsMemory::swap(GraphicsMemory& other) noexcept {
    std::swap(mData, other.mData);
    std::swap(mSize, other.mSize);
}

#include "render/console/GPUQueue.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "render/Overlay.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kAlignment = 32;

GPUQueue gGPUMem[2];

} // namespace

int GPUQueue::msFrame = 0;
GPUQueue* GPUMem = gGPUMem;

void GPUQueue::Swap() { GPUMem = GPUMem == gGPUMem ? gGPUMem + 1 : gGPUMem; }

void GPUQueue::Init() {
    Terminate();
    SystemConfig("rnd")->FindData("gpu_queue", mSize);
    const MemHeapScope heap(MemFindHeap("fast"));
    mBuffer = mCursor = static_cast<uint8_t*>(MemAlloc(mSize, kAlignment));
}

void GPUQueue::Terminate() {
    MemFree(std::exchange(mBuffer, nullptr));
    mCursor = nullptr;
    mSize = 0;
}

void GPUQueue::Begin() {
    mCursor = mBuffer;
    RndOverlay* const overlay = RndOverlay::Find("gpu_queue", true);
    if (overlay->Showing())
        *overlay << MakeString("GPUQueue: Max bytes: %d, Requests: %d, Current bytes: %d\n", mMaxBytes,
                               mRequests, mBytes);
    mRequests = mBytes = 0;
    ++msFrame;
}

void* GPUQueue::Acquire(int bytes) {
    const int room = (bytes + kAlignment - 1) & -kAlignment;
    if (room > mBuffer + mSize - mCursor) return nullptr;
    ++mRequests;
    mBytes += room;
    return std::exchange(mCursor, mCursor + room);
}

void GPUQueue::End() { mMaxBytes = std::max(mMaxBytes, mBytes); }

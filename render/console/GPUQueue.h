#pragma once
// Memory that the graphics processor reads during one frame: skinned vertices. There are two queues, which
// take turns, so that one frame's memory is left alone while the next is built.

#include <cstdint>

class GPUQueue {
public:
    static int msFrame; // counts the frames begun

    static void Swap(); // the other queue becomes the current one

    ~GPUQueue() { Terminate(); }

    void Init(); // of the size that the configuration says
    void Terminate();

    void Begin();
    // Null when there is not so much left in this frame.
    void* Acquire(int bytes);
    void End();

private:
    int mSize = 0;
    uint8_t* mBuffer = nullptr;
    uint8_t* mCursor = nullptr;

    // For the overlay "gpu_queue".
    int mRequests = 0;
    int mBytes = 0;
    int mMaxBytes = 0;
};

extern GPUQueue* GPUMem; // the current one

#pragma once

// A thread of the middleware's own. The game starts none; other programs may (Core::s_bUsesThreads).

#include "middleware/runtime/RootObject.h"
#include "middleware/runtime/String.h"

#include "platform/OS.h"

#include <functional>

namespace Nimbrel {

class ObjectThread : public RootObject {
public:
    // Runs in the instance context that is current here.
    ObjectThread(String name, std::function<void()> body);
    ~ObjectThread(); // waits for its end
    ObjectThread(const ObjectThread&) = delete;
    ObjectThread& operator=(const ObjectThread&) = delete;

    bool Launch();                    // false when it was launched before, or the host has no more threads
    bool Wait(uint32_t milliseconds); // whether it has ended by then; true for one never launched

    static const char* GetThreadName(); // the calling thread's; null for one that is not the middleware's

private:
    static void* Run(void* self);

    String mName;
    std::function<void()> mBody;
    uint32_t mContext;
    OSThread mThread;
    bool mLaunched = false;
    std::atomic<bool> mFinished = false;
};

} // namespace Nimbrel

#include "middleware/runtime/Thread.h"

#include "middleware/runtime/Instance.h"
#include "middleware/runtime/Platform.h"
#include "middleware/runtime/SystemError.h"

namespace Nimbrel {

namespace {
thread_local const char* tName = nullptr;
}

ObjectThread::ObjectThread(String name, std::function<void()> body)
    : mName(std::move(name)), mBody(std::move(body)), mContext(InstanceControl::GetCurrentContext()) {}

ObjectThread::~ObjectThread() { Wait(Time::kForever); }

bool ObjectThread::Launch() {
    if (mLaunched) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    mFinished = false;
    OSCreateThread(mThread, &ObjectThread::Run, this);
    mLaunched = OSResumeThread(mThread);
    if (!mLaunched) SystemError::SignalError(SystemError::kHostFailure);
    return mLaunched;
}

void* ObjectThread::Run(void* self) {
    auto& thread = *static_cast<ObjectThread*>(self);
    tName = thread.mName.c_str();
    InstanceControl::SetContext(thread.mContext);
    thread.mBody();
    thread.mFinished = true;
    return nullptr;
}

bool ObjectThread::Wait(uint32_t milliseconds) {
    if (!mLaunched) return true;
    const Time deadline = Time::ConvertTimeoutToDeadline(milliseconds);
    while (!mFinished && milliseconds != Time::kForever) {
        if (Time::ConvertDeadlineToTimeout(deadline) == 0) {
            SystemError::SignalError(SystemError::kTimeout);
            return false;
        }
        Platform::Sleep(10);
    }
    OSJoinThread(mThread);
    mLaunched = false;
    return true;
}

const char* ObjectThread::GetThreadName() { return tName; }

} // namespace Nimbrel

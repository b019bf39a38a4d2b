#include "online/ContextWrapper.h"

#include "online/Vessary.h"

#include <algorithm>

static constexpr float kContextTimeoutPeriodMs = 30'000;
static constexpr int kNoFreeContext = 11;

// ---- ContextWrapper

void ContextWrapper::SetCallbackObject(Yrn::Object* callback, TakeResults take, int id) {
    mCall.emplace();
    mCallback = ObjectId(callback);
    mTakeResults = std::move(take);
    mID = id;
    mTimer.Restart();
}

void ContextWrapper::Reset() {
    mCall.reset();
    mCallback = {};
    mTakeResults = nullptr;
    mReporting = mFails = false;
}

// Whoever hears it may make new calls, cancel its own, or have all others fail.
void ContextWrapper::Report(bool success) {
    mReporting = true;
    mFails = false;
    if (success && mCallback && mTakeResults) mTakeResults();
    if (Yrn::Object* const callback = mCallback.Get()) callback->Send(VessaryOpCompleteMsg(success, 0, mID));
    Reset();
}

bool ContextWrapper::Poll() {
    if (!mCall->IsInProgress()) {
        Report(mCall->HasSucceeded());
        return true;
    }
    mTimer.Split();
    return mTimer.Ms() <= kContextTimeoutPeriodMs;
}

// ---- ContextWrapperPool

ContextWrapper* ContextWrapperPool::NewContextWrapper(Yrn::Object* callback, ContextWrapper::TakeResults take,
                                                      int id) {
    const auto free = std::ranges::find_if_not(mWrappers, &ContextWrapper::IsBusy);
    if (free == mWrappers.end()) {
        if (callback) callback->Send(VessaryOpCompleteMsg(false, kNoFreeContext, id));
        return nullptr;
    }
    free->SetCallbackObject(callback, std::move(take), id);
    return &*free;
}

void ContextWrapperPool::CancelOutstandingContexts(const Yrn::Object* callback) {
    for (ContextWrapper& wrapper : mWrappers)
        if (wrapper.IsBusy() && !wrapper.mReporting && wrapper.mCallback.Get() == callback) wrapper.Reset();
}

// Whoever hears of it may make new calls, which are spared.
void ContextWrapperPool::FailAllContexts() {
    for (ContextWrapper& wrapper : mWrappers) wrapper.mFails = wrapper.IsBusy() && !wrapper.mReporting;
    for (ContextWrapper& wrapper : mWrappers)
        if (wrapper.mFails) wrapper.Report(false);
}

bool ContextWrapperPool::Poll() {
    bool inTime = true;
    for (ContextWrapper& wrapper : mWrappers)
        if (wrapper.IsBusy() && !wrapper.mReporting) inTime = wrapper.Poll() && inTime;
    return inTime;
}

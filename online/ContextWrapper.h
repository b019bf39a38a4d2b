#pragma once
// The calls to the online service that are under way. The middleware completes them on its own thread. The
// gateway (online/Vessary.h) looks at them once a frame, and the object that asked then hears how its call
// ended.

#include "core/ObjectId.h"
#include "core/Timer.h"
#include "online/LobbyCall.h"

#include <array>
#include <functional>
#include <optional>

class ContextWrapper {
public:
    // Hands the results over: only after a success, and only while the object that asked is there.
    using TakeResults = std::function<void()>;

    bool IsBusy() const { return mCall.has_value(); }
    Nimbrel::ProtocolCallContext& Call() { return **mCall; }

private:
    friend class ContextWrapperPool;

    void SetCallbackObject(Yrn::Object* callback, TakeResults take, int id);
    void Reset();
    void Report(bool success);
    bool Poll(); // false when the call takes too long

    ObjectId mCallback;
    TakeResults mTakeResults;         // with the place that the answer is written to, so the call goes first
    std::optional<LobbyCall<>> mCall; // none: the wrapper is free
    int mID = -1;                     // what the call was given to know it by
    Timer mTimer;
    bool mReporting = false; // it stays busy until the callback has heard
    bool mFails = false;     // as soon as its turn comes
};

class ContextWrapperPool {
public:
    // Null when all are busy, which the callback has then heard.
    ContextWrapper* NewContextWrapper(Yrn::Object* callback, ContextWrapper::TakeResults take, int id);

    void CancelOutstandingContexts(const Yrn::Object* callback); // without a word
    void FailAllContexts();                                      // those that are busy now
    bool Poll(); // false when a call takes so long that the service must be gone

private:
    std::array<ContextWrapper, 20> mWrappers;
};

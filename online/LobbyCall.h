#pragma once
// A call to the lobby, with a place for its result. Both stay together until nobody writes there any more:
// the middleware's thread may be at it when the call is given up.

#include "middleware/duplication/ClientProtocol.h"

#include <variant>

template <class R = std::monostate> class LobbyCall {
public:
    ~LobbyCall() {
        Nimbrel::ScopedCS lock(Nimbrel::Scheduler::GlobalSystemLock());
        mContext = nullptr;
    }
    LobbyCall() = default;
    LobbyCall(const LobbyCall&) = delete;
    LobbyCall& operator=(const LobbyCall&) = delete;

    Nimbrel::ProtocolCallContext& operator*() { return *mContext; }
    bool IsInProgress() const { return mContext->GetState() == Nimbrel::CallContext::CallInProgress; }
    bool HasSucceeded() const { return mContext->GetState() == Nimbrel::CallContext::CallSuccess; }
    unsigned GetOutcome() const { return mContext->GetOutcome().GetCode(); }

    R mResult{};

private:
    Nimbrel::Ref<Nimbrel::ProtocolCallContext> mContext = Nimbrel::MakeRef<Nimbrel::ProtocolCallContext>();
};

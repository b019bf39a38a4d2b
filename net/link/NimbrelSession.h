#pragma once
// This console's place in a session of the middleware: all that it needs there, and news of who has left. It
// is alone in a session of its own, or joins another's with Nimbrel::Session::JoinSessionImpl.

#include "middleware/duplication/ProductFacade.h"

#include <vector>

// Learns from the middleware's thread what becomes of stations.
class FenloCallback : public Nimbrel::OperationCallback {
public:
    FenloCallback() : OperationCallback(1000) {}
    void CallMethod(Nimbrel::Operation& operation) override;

    bool TakeBecameMaster();
    std::vector<unsigned> TakeDepartedStations();

private:
    Nimbrel::CriticalSection mLock;
    bool mBecameMaster = false;
    std::vector<unsigned> mDepartedStations;
};

class NimbrelSession {
public:
    enum Kind { kOwn, kToJoin };
    explicit NimbrelSession(Kind kind);
    ~NimbrelSession(); // without waiting for anybody
    NimbrelSession(const NimbrelSession&) = delete;
    NimbrelSession& operator=(const NimbrelSession&) = delete;

    bool CanBeJoined() const { return mCanBeJoined; } // false also for one that could not be made

    bool HasHostLeft() { return mCallback.TakeBecameMaster(); } // and this console holds the session now
    std::vector<unsigned> TakeDepartedStations() { return mCallback.TakeDepartedStations(); }

    static void CancelJoinSession(); // ends a join that is under way

    // ---- Leaving takes a while. No other session can be made before the end.

    void Leave();
    bool HasLeft() const { return mDeparture.CallIsComplete(); }

private:
    void StopListening();

    FenloCallback mCallback;
    bool mIsListening = true;
    Nimbrel::CallContext mDeparture;
    Nimbrel::Fenlo mFacade;
    bool mCanBeJoined = false;
};

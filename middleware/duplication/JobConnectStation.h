#pragma once

// The jobs by which a station's connections come and go. The StationManager creates them, and runs one at a
// time for each other station.

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/StationManager.h"
#include "middleware/runtime/Job.h"

#include <functional>
#include <memory>

namespace Nimbrel {

class DOOperation;

class JobChangeConnection : public StepSequenceJob {
public:
    DOHandle GetStation() const { return mStation; }
    virtual bool Connects() const = 0;         // or else it disconnects
    void Supersede() { mIsSuperseded = true; } // a newer job waits for this one
    virtual void Drop() {}                     // it will not run any more

protected:
    explicit JobChangeConnection(DOHandle station) : mStation(station) {}

    void ReportJobCompletion(); // once: the next job may begin
    bool IsSuperseded() const { return mIsSuperseded; }
    bool HasReported() const { return mHasReported; }

private:
    const DOHandle mStation;
    bool mIsSuperseded = false;
    bool mHasReported = false;
};

// Finds a way to a station, by one technique after the other, and attaches the connection to the station's
// object. A station that has no object here yet gets one, which fetches the rest from there.
class JobConnectStation : public JobChangeConnection {
public:
    explicit JobConnectStation(DOHandle station);
    bool Connects() const override { return true; }
    void Drop() override { mWaitingWork.clear(); }

    // What needs the connection: it is done in this order once that stands, and never if it does not.
    void QueueWork(std::function<void()> work) { mWaitingWork.push_back(std::move(work)); }
    void QueueOperation(std::unique_ptr<DOOperation> operation);

private:
    // ---- The techniques, in this order
    void TryConnectViaUndelete();
    void TryConnectViaInitialEndPoint();
    void TryConnectViaIncomingEndPoint();
    void TryConnectViaURLs();
    void TryWaitingForIncomingEndPoint();

    // ---- The steps between
    void SelectConnectionTechnique();
    void ConnectBack();
    void ProcessIncomingConnectionResult();
    void RetrieveURLs();
    void ProcessRetrievedURLs();
    void ConnectViaURLs();
    void ProcessConnectionResult();
    void CompleteConnection();
    void ProcessConnectOrphanResult();
    void ConnectionSucceeded();
    void ConnectionFailed();

    void CheckExceptions() override;
    void TestSuspendedJobState() override;
    bool IsCancelled() const;
    bool AttachConnection();
    void TryAgain();

    const Ref<SystemComponent> mManager;
    const SystemComponent::Use mManagerUse;
    unsigned mNextTechnique = 0;
    unsigned mAttemptsLeft = 0;
    bool mIsConnected = false;
    bool mFetchesStation = false;
    Ref<EndPoint> mEndPoint;
    qResult mResult;
    Ref<RMCContext> mURLCall;
    qVector<StationURL> mURLs;
    CallContext mConnection;
    qList<std::function<void()>> mWaitingWork;
};

} // namespace Nimbrel

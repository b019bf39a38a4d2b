#pragma once

// Connects to a station that is known by several URLs, for ConnectionManager: first directly by each of them,
// then by each through the router. The first connection that stands is the result.

#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/Job.h"
#include "middleware/transport/EndPoint.h"

#include <span>

namespace Nimbrel {

class ConnectionManager;

class JobConnectEndPoint : public StepSequenceJob {
public:
    JobConnectEndPoint(ConnectionManager& manager, CallContext& call, Ref<Buffer> request, Ref<Buffer> reply,
                       std::span<const StationURL> urls, Ref<EndPoint>* result, uint32_t timeout);

private:
    struct Attempt {
        StationURL url;
        bool isRouted;
    };

    // ---- The steps
    void SortURLs();
    void TestCurrentURL();
    void ResolveCurrentURL();
    void TryCurrentURL();
    void ProcessConnectionResult();
    void ConnectionSucceeded();
    void ConnectionFailed();
    void ConnectionCancelled();

    void CheckExceptions() override;
    void TestSuspendedJobState() override;
    bool IsCancelled() const;
    CallContext* GetCall() const;    // null once the caller has cancelled it
    uint16_t GetUpdatedPort() const; // at which the station was seen; 0: just where its URL says

    Ref<SystemComponent> mManagerComponent; // outlives the manager
    SystemComponent::Use mManagerUse;
    ConnectionManager& mManager;
    const uint32_t mCallID;
    const Ref<Buffer> mRequest, mReply;
    Ref<EndPoint>* const mResult;
    const Time mDeadline;

    qVector<StationURL> mURLs;
    uint32_t mAttemptTimeout = 0; // a share for each way that is worth a try
    qDeque<Attempt> mAttempts;    // the current one and those after it
    CallContext mResolution;
    Ref<EndPoint> mEndPoint;
    Ref<CallContext> mConnection;
};

} // namespace Nimbrel

#pragma once

// Brings the remote calls of a set of connections to their protocols: requests to the server protocol of the
// id that they name, responses to the client protocol. Whoever owns the connections forwards what their end
// points report, or registers the broker as their handler.

#include "middleware/duplication/Protocol.h"
#include "middleware/runtime/Counters.h"
#include "middleware/runtime/Operation.h"

#include <memory>

namespace Nimbrel {

class ClientProtocol;
class ServerProtocol;

// One request that is being served.
class CallProtocolMethodOperation : public Operation {
public:
    CallProtocolMethodOperation() : Operation(0) {}
    uint32_t GetType() const override { return 17; }

    void InitializeForNewCallAttempt();
    uint32_t GetAttemptCount() const { return mAttemptCount; }

    // For the method: nothing is answered yet, and the request is served once more after the delay.
    void Postpone(int32_t milliseconds);
    bool IsPostponed() const { return mPostponed; }
    int32_t GetDelay() const { return mDelay; }

    void SetOutcome(qResult outcome) { mOutcome = outcome; }
    qResult GetOutcome() const { return mOutcome; }

private:
    uint32_t mAttemptCount = 0;
    bool mPostponed = false;
    int32_t mDelay = 0;
    qResult mOutcome = qResult::kSuccess;
};

class ProtocolRequestBroker : public RootObject, public EndPointEventHandler {
public:
    // A broker copies what it does not have itself from its parent.
    explicit ProtocolRequestBroker(ProtocolRequestBroker* parent = nullptr);
    ~ProtocolRequestBroker() override;

    // ---- Protocols, which are not owned and take themselves out when they end. There is one of an id and
    // side.

    bool RegisterProtocol(Protocol& protocol);
    void UnregisterProtocol(Protocol& protocol);
    Protocol* GetProtocol(uint8_t key);

    // ---- What connections report. A message waits for the scheduler.

    void Receive(EndPoint& endPoint, Buffer& message) override;
    void PeerDisconnected(EndPoint& endPoint) override;
    void FaultDetection(EndPoint& endPoint, uint32_t reason) override;

    void ProcessMessage(CallProtocolMethodOperation& operation, EndPoint* endPoint, Buffer& message);
    CallProtocolMethodOperation* GetCurrentOperation() const;

    // ---- Calls within the process

    // A request without its key, whose response goes back to the client at once.
    qResult DispatchLocalRMC(Message& request, ClientProtocol& client, ServerProtocol& server);

private:
    class OperationWrapper;

    void ProcessRequest(uint8_t key, Message& request, EndPoint* endPoint);
    bool ProcessLocalCallRequest(CallProtocolMethodOperation& operation, Message& request,
                                 ServerProtocol& server, Message& response); // whether there is one
    template <class Notify> void ConnectionLost(EndPoint& endPoint, Notify notify);

    BandwidthCounterMap mCounters{"Protocol"};
    qMap<uint8_t, Protocol*> mProtocols; // by key
    qVector<Ref<Protocol>> mCopies;      // of the parent's
    ProtocolRequestBroker* mParent;
    OperationManager mOperationManager;
    std::shared_ptr<ProtocolRequestBroker*> mSelf; // for the messages that wait: null once this one is gone
};

} // namespace Nimbrel

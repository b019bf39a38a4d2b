#include "middleware/duplication/ProtocolRequestBroker.h"

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/duplication/RemoteLog.h"
#include "middleware/duplication/ServerProtocol.h"
#include "middleware/runtime/Core.h"
#include "middleware/runtime/Log.h"

namespace Nimbrel {

// ---- CallProtocolMethodOperation

void CallProtocolMethodOperation::InitializeForNewCallAttempt() {
    mAttemptCount++;
    mPostponed = false;
    mOutcome = qResult::kSuccess;
}

void CallProtocolMethodOperation::Postpone(int32_t milliseconds) {
    mPostponed = true;
    mDelay = milliseconds;
}

class ProtocolRequestBroker::OperationWrapper {
public:
    OperationWrapper(OperationManager& manager, CallProtocolMethodOperation& operation)
        : mManager(manager), mOperation(operation) {
        operation.InitializeForNewCallAttempt();
        manager.OperationBegins(operation);
    }
    ~OperationWrapper() { mManager.OperationEnds(mOperation); }

private:
    OperationManager& mManager;
    CallProtocolMethodOperation& mOperation;
};

// ---- The job that processes a message. It may outlive the broker, and then does nothing.

class JobProcessProtocolMessage : public Job {
public:
    JobProcessProtocolMessage(std::shared_ptr<ProtocolRequestBroker*> broker, EndPoint& endPoint,
                              Buffer& message)
        : mBroker(std::move(broker)), mEndPoint(&endPoint), mMessage(&message) {
        InProgress().Inc();
    }
    ~JobProcessProtocolMessage() override { InProgress().Dec(); }

protected:
    void Execute() override {
        if (*mBroker) (*mBroker)->ProcessMessage(mOperation, mEndPoint.Get(), *mMessage);
        if (mOperation.IsPostponed()) SetToWaiting(mOperation.GetDelay());
    }

private:
    static WaterMark& InProgress() {
        static WaterMark mark("Nb of Protocol Msg in progress");
        return mark;
    }

    const std::shared_ptr<ProtocolRequestBroker*> mBroker;
    const Ref<EndPoint> mEndPoint;
    const Ref<Buffer> mMessage;
    CallProtocolMethodOperation mOperation;
};

// ---- Protocols

ProtocolRequestBroker::ProtocolRequestBroker(ProtocolRequestBroker* parent)
    : mParent(parent), mSelf(std::make_shared<ProtocolRequestBroker*>(this)) {
    OutputFormat::s_pfResolvers[OutputFormat::kCID] = SecurityContext::GetCurrentCID;
    OutputFormat::s_pfResolvers[OutputFormat::kPID] = SecurityContext::GetCurrentPID;
}

ProtocolRequestBroker::~ProtocolRequestBroker() {
    *mSelf = nullptr;
    for (const auto& [key, protocol] : mProtocols) protocol->AssociateProtocolRequestBroker(nullptr);
}

bool ProtocolRequestBroker::RegisterProtocol(Protocol& protocol) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const bool isFree = mProtocols.emplace(protocol.GetKey(), &protocol).second;
    if (isFree) protocol.AssociateProtocolRequestBroker(this);
    return isFree;
}

void ProtocolRequestBroker::UnregisterProtocol(Protocol& protocol) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    std::erase_if(mProtocols, [&](const auto& entry) { return entry.second == &protocol; });
}

Protocol* ProtocolRequestBroker::GetProtocol(uint8_t key) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto known = mProtocols.find(key);
    if (known != mProtocols.end()) return known->second;

    Protocol* original = mParent ? mParent->GetProtocol(key) : nullptr;
    const Ref<Protocol> copy = original ? original->Clone() : nullptr;
    if (!copy) return nullptr;
    if (!copy->GetProtocolID()) copy->SetProtocolID(original->GetProtocolID());
    RegisterProtocol(*copy);
    mCopies.push_back(copy);
    return copy.Get();
}

// ---- Messages

void ProtocolRequestBroker::Receive(EndPoint& endPoint, Buffer& message) {
    Scheduler::GetInstance()->Queue(MakeRef<JobProcessProtocolMessage>(mSelf, endPoint, message));
}

CallProtocolMethodOperation* ProtocolRequestBroker::GetCurrentOperation() const {
    return static_cast<CallProtocolMethodOperation*>(mOperationManager.GetCurrentOperation());
}

void ProtocolRequestBroker::ProcessMessage(CallProtocolMethodOperation& operation, EndPoint* endPoint,
                                           Buffer& buffer) {
    Message message(&buffer);
    const auto key = message.Extract<uint8_t>();
    if (!message.IsValid() || message.HasFailed()) return;
    mCounters[key & ~Protocol::kServerKey].mIncoming += buffer.GetContentSize();

    if (key & Protocol::kServerKey) {
        const OperationWrapper wrapper(mOperationManager, operation);
        return ProcessRequest(key, message, endPoint);
    }
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (auto* client = static_cast<ClientProtocol*>((mParent ? mParent : this)->GetProtocol(key)))
        client->ProcessResponse(message, endPoint);
}

static void PutResponse(Message& response, qResult outcome, uint32_t call, const Message& results) {
    if (outcome) {
        Put(response, uint8_t(1), call);
        response.AddDataFromMessage(results);
    } else {
        Put(response, uint8_t(0), outcome, call);
    }
}

void ProtocolRequestBroker::ProcessRequest(uint8_t key, Message& request, EndPoint* endPoint) {
    auto* server = static_cast<ServerProtocol*>(GetProtocol(key));
    const auto call = request.Extract<uint32_t>();
    if (request.HasFailed()) return;

    CallProtocolMethodOperation& operation = *GetCurrentOperation();
    Message results;
    bool answers = true;
    LogToClientController::Accumulate();
    if (server)
        answers = server->DispatchCallRequest(request, results, endPoint);
    else if (key == (RemoteLogDeviceServer::kProtocolID | Protocol::kServerKey))
        answers = false; // whoever logs here does not care whether anybody listens
    else
        operation.SetOutcome(qResult::kNotImplemented);
    LogToClientController::Flush(endPoint);
    if (!answers || operation.IsPostponed() || !endPoint) return;

    Message response;
    Put(response, uint8_t(key & ~Protocol::kServerKey));
    PutResponse(response, operation.GetOutcome(), call, results);
    endPoint->_Send(&response.GetBuffer(), EndPoint::kReliable);
    mCounters[key & ~Protocol::kServerKey].mOutgoing += response.GetBuffer().GetContentSize();
}

// ---- Calls within the process

qResult ProtocolRequestBroker::DispatchLocalRMC(Message& request, ClientProtocol& client,
                                                ServerProtocol& server) {
    std::optional<ScopedCS> lock;
    if (!server.FlagIsSet(Protocol::kNeedsNoLock)) lock.emplace(Scheduler::GlobalSystemLock());
    if (client.UsesLocalLoopback()) server.UseLocalLoopback(client.GetCallerPID(), client.GetCallerCID());

    CallProtocolMethodOperation operation;
    Message response;
    if (ProcessLocalCallRequest(operation, request, server, response)) {
        response.SetToBegining();
        const ScopedCS completionLock(Scheduler::GlobalSystemLock());
        client.ProcessResponse(response, nullptr);
    }
    return operation.GetOutcome();
}

bool ProtocolRequestBroker::ProcessLocalCallRequest(CallProtocolMethodOperation& operation, Message& request,
                                                    ServerProtocol& server, Message& response) {
    const OperationWrapper wrapper(mOperationManager, operation);
    const auto call = request.Extract<uint32_t>();
    Message results;
    if (!server.DispatchCallRequest(request, results, nullptr)) return false;
    PutResponse(response, operation.GetOutcome(), call, results);
    return true;
}

// ---- Lost connections

template <class Notify> void ProtocolRequestBroker::ConnectionLost(EndPoint& endPoint, Notify notify) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (endPoint.GetPrincipalID() && endPoint.GetConnectionID()) {
        const SecurityContext security(endPoint.GetPrincipalID(), endPoint.GetConnectionID());
        const auto protocols = mProtocols; // which may take themselves out
        for (const auto& [key, protocol] : protocols) {
            if (mProtocols.contains(key)) notify(*protocol);
        }
    }
    if (auto* calls = CallContextRegister::GetInstance())
        calls->CancelCallContexts(&endPoint, endPoint.GetConnectionID());
}

void ProtocolRequestBroker::PeerDisconnected(EndPoint& endPoint) {
    ConnectionLost(endPoint, [&](Protocol& protocol) { protocol.EndPointDisconnected(endPoint); });
}

void ProtocolRequestBroker::FaultDetection(EndPoint& endPoint, uint32_t reason) {
    ConnectionLost(endPoint, [&](Protocol& protocol) { protocol.FaultDetected(endPoint, reason); });
}

} // namespace Nimbrel

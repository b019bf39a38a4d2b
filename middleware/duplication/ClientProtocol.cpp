#include "middleware/duplication/ClientProtocol.h"

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/duplication/ServerProtocol.h"

namespace Nimbrel {

// ---- Requests

bool ClientProtocol::BeginRequest(ProtocolCallContext& call, Message& request, uint16_t method,
                                  std::function<qResult(Message&)> readResults) {
    if (!call.InitiateCall()) return false;
    call.mProtocol = this;
    call.mConnection = nullptr;
    call.mReadResults = [method, readResults = std::move(readResults)](Message& response) -> qResult {
        const auto answered = response.Extract<uint32_t>();
        if (response.HasFailed()) return qResult::kBufferOverflow;
        return answered == uint32_t(method + kResponse) ? readResults(response) : qResult::kNotImplemented;
    };
    Put(request, uint8_t(GetProtocolID() | kServerKey), call.GetIdentifier(), uint32_t(method));
    return true;
}

bool ClientProtocol::SendRMCMessage(ProtocolCallContext& call, Message& request) {
    const auto fail = [&](qResult result) {
        call.SignalFailure(result);
        return false;
    };
    if (request.HasFailed()) return fail(qResult::kInvalidArgument); // an argument too long for the wire
    if (!GetProtocolRequestBroker()) return fail(qResult::kUnknown);
    if (UsesLocalLoopback()) return SendOverLocalLoopback(call, request);

    ScopedCS lock(Scheduler::GlobalSystemLock());
    EndPoint* connection = GetOutgoingConnection();
    if (!connection) return fail(qResult::kUnknown);

    // Answers and faults arrive on the connection beneath, and may do so before this one has returned.
    call.mConnection = connection->GetPlainEndPoint();
    call.SetDependentConnection(call.mConnection, 0);
    const qResult sent = connection->_Send(&request.GetBuffer(), EndPoint::kReliable);
    return sent ? true : fail(sent);
}

bool ClientProtocol::SendOverLocalLoopback(ProtocolCallContext& call, Message& request) {
    const Ref<CallContext> alive = &call;
    auto* server = static_cast<ServerProtocol*>(
        GetProtocolRequestBroker()->GetProtocol(uint8_t(GetProtocolID() | kServerKey)));
    qResult result = qResult::kNotImplemented;
    if (server) {
        request.SetPosition(Message::kHeaderSize + 1); // behind the key
        result = server->GetProtocolRequestBroker()->DispatchLocalRMC(request, *this, *server);
    }
    if (!result && call.GetState() == CallContext::CallInProgress) call.SignalFailure(result);
    return bool(result);
}

// ---- Responses

void ClientProtocol::ProcessResponse(Message& response, EndPoint* endPoint) {
    SetIncomingConnection(endPoint);
    const bool succeeded = response.Extract<uint8_t>() != 0;
    qResult result = qResult::kSuccess;
    if (!succeeded) Get(response, result);
    const auto identifier = response.Extract<uint32_t>();
    if (response.HasFailed()) return;

    ProtocolCallContext* call = RetrieveCallContext(identifier, endPoint);
    if (!call) return;
    if (!succeeded) return call->SignalFailure(result ? qResult::kUnknown : result);
    result = call->mReadResults(response);
    if (result)
        call->SignalSuccess();
    else
        call->SignalFailure(result);
}

// Null when that call is over, or is not this protocol's to complete, or was made over another connection.
ProtocolCallContext* ClientProtocol::RetrieveCallContext(uint32_t identifier,
                                                         const EndPoint* endPoint) const {
    auto* calls = CallContextRegister::GetInstance();
    auto* call = calls ? dynamic_cast<ProtocolCallContext*>(calls->GetCallContext(identifier)) : nullptr;
    return call && call->mProtocol == this && call->mConnection == endPoint ? call : nullptr;
}

} // namespace Nimbrel

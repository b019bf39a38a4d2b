#pragma once

// The calling side of an interface (Protocol.h). The call's context tells how far it is; the results are in
// their places once it has succeeded, and untouched if it failed.

#include "middleware/duplication/Protocol.h"
#include "middleware/runtime/CallContext.h"
#include "middleware/runtime/CriticalSection.h"
#include "middleware/runtime/Scheduler.h"

#include <functional>

namespace Nimbrel {

class ClientProtocol;

// One call of a method. Whoever wants an end to it in any case gives it a deadline.
class ProtocolCallContext : public CallContext {
private:
    friend ClientProtocol;

    // Only the answer to this very request completes it.
    const ClientProtocol* mProtocol = nullptr;
    const EndPoint* mConnection = nullptr; // null over the loop-back
    std::function<qResult(Message& response)> mReadResults;
};

class ClientProtocol : public Protocol {
public:
    explicit ClientProtocol(uint32_t flags = kRegistersItself) : Protocol(flags) {}
    _Type GetProtocolType() const override { return kClient; }

    // False when the request did not leave: the context was in use, and is as it was, or the call has failed.
    template <uint16_t ID, class... R, class... A>
    bool Call(ProtocolCallContext& call, Method<ID, Results<R...>(A...)>,
              std::type_identity_t<std::tuple<R*...>> results, const std::type_identity_t<A>&... arguments) {
        ScopedCS lock(Scheduler::GlobalSystemLock());
        Message request;
        if (!BeginRequest(call, request, ID,
                          [results](Message& response) { return ReadResults<R...>(response, results); }))
            return false;
        Put(request, arguments...);
        if (UsesLocalLoopback() && FlagIsSet(kUnlocksLoopback)) lock.EndScope();
        return SendRMCMessage(call, request);
    }

    // Called by the broker with what follows the key.
    void ProcessResponse(Message& response, EndPoint* endPoint);

private:
    template <class... R> static qResult ReadResults(Message& response, const std::tuple<R*...>& results) {
        std::tuple<R...> read;
        if (!Get(response, read)) return qResult::kBufferOverflow;
        [&]<std::size_t... I>(std::index_sequence<I...>) {
            ((std::get<I>(results) ? void(*std::get<I>(results) = std::move(std::get<I>(read))) : void()),
             ...);
        }
        (std::index_sequence_for<R...>());
        return qResult::kSuccess;
    }

    bool BeginRequest(ProtocolCallContext& call, Message& request, uint16_t method,
                      std::function<qResult(Message&)> readResults);
    bool SendRMCMessage(ProtocolCallContext& call, Message& request);
    bool SendOverLocalLoopback(ProtocolCallContext& call, Message& request);
    ProtocolCallContext* RetrieveCallContext(uint32_t identifier, const EndPoint* endPoint) const;
};

} // namespace Nimbrel

#pragma once

// The serving side of an interface (Protocol.h). Its constructor says which member function serves a method:
//
//     Serve(kRequestURLs, &Registry::RequestURLs); // std::tuple<bool, qVector<StationURL>> (uint32_t,
//     uint32_t)
//
// The function returns the result, or a tuple of several. It can ask who calls (GetCallerPID), refuse the
// call (SetCallError), or have it made again later (GetCurrentOperation).

#include "middleware/duplication/Protocol.h"
#include "middleware/runtime/Counters.h"

#include <functional>
#include <optional>

namespace Nimbrel {

class ServerProtocol : public Protocol {
public:
    explicit ServerProtocol(uint32_t flags = kRegistersItself) : Protocol(flags) {}
    _Type GetProtocolType() const override { return kServer; }

    template <uint16_t ID, class... R, class... A, class Server, class Returned, class... P>
    void Serve(Method<ID, Results<R...>(A...)>, Returned (Server::*function)(P...)) {
        mMethods[ID] = [this, function](Message& request, Message& response) {
            std::tuple<A...> arguments;
            if (!Get(request, arguments)) return SetCallError(qResult::kInvalidArgument);
            std::apply(
                [&](A&... argument) {
                    auto& server = static_cast<Server&>(*this);
                    if constexpr (std::is_void_v<Returned>)
                        (server.*function)(argument...);
                    else
                        Put(response, std::tuple<R...>((server.*function)(argument...)));
                },
                arguments);
        };
    }

    // For a method: the call fails with this.
    void SetCallError(qResult result);

    // Called by the broker with what follows the call's number. True when there is something to answer.
    bool DispatchCallRequest(Message& request, Message& response, EndPoint* endPoint);

protected:
    // Makes each call of a method that is served: for whoever refuses some, or has work to do around all.
    virtual void PerformCall(uint16_t /* method */, const std::function<void()>& call) { call(); }

private:
    struct Counters {
        Counters(const String& protocol, Time now)
            : mCalls(protocol + "/Calls", now), mRequestTraffic(protocol + "/RequestTraffic", now),
              mResponseTraffic(protocol + "/ResponseTraffic", now) {}
        PerfCounter mCalls, mRequestTraffic, mResponseTraffic;
    };

    bool DispatchProtocolMessage(Message& request, Message& response);
    Counters& GetCounters();

    qMap<uint16_t, std::function<void(Message& request, Message& response)>> mMethods;
    std::optional<Counters> mCounters; // named at the first request
};

} // namespace Nimbrel

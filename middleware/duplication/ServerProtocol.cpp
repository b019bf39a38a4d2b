#include "middleware/duplication/ServerProtocol.h"

#include "middleware/duplication/ProtocolRequestBroker.h"
#include "middleware/runtime/Core.h"

namespace Nimbrel {

// What all servers count together.
struct RequestCounters {
    PerfCounter mNonBlocking{"Non Blocking Requests", Time::GetTime()};
    PerfCounter mBlocking{"Blocking Requests", Time::GetTime()};
    PerfCounter mSlow{"Slow Requests - Total", Time::GetTime()};
    PerfCounter mSlowExecution{"Slow Requests - Execution", Time::GetTime()};
};
static RequestCounters& TheRequestCounters() {
    static RequestCounters counters;
    return counters;
}

static void CountIfSlow(PerfCounter& counter, Time start) {
    constexpr int64_t kSlow = 500;
    const Time now = Time::GetTime();
    if (now - start > kSlow) counter.Inc(1, now);
}

ServerProtocol::Counters& ServerProtocol::GetCounters() {
    if (!mCounters) {
        const bool isNamed = GetName() != "<unknown>";
        mCounters.emplace(isNamed ? GetName() : Format("Protocol %d", GetProtocolID()), Time::GetTime());
    }
    return *mCounters;
}

void ServerProtocol::SetCallError(qResult result) {
    if (auto* operation = GetCurrentOperation()) operation->SetOutcome(result);
}

bool ServerProtocol::DispatchCallRequest(Message& request, Message& response, EndPoint* endPoint) {
    Counters& counters = GetCounters();
    RequestCounters& all = TheRequestCounters();
    const Time start = Time::GetTime();
    counters.mCalls.Inc(1, start);

    SetIncomingConnection(endPoint);
    const SecurityContext security(GetCallerPID(), GetCallerCID());
    std::optional<ScopedCS> lock;
    if (!FlagIsSet(kNeedsNoLock)) lock.emplace(Scheduler::GlobalSystemLock());
    (lock ? all.mBlocking : all.mNonBlocking).Inc(1, start);

    const Time executionStart = Time::GetTime();
    const bool answers = DispatchProtocolMessage(request, response) && !FlagIsSet(kOneWay);
    CountIfSlow(all.mSlow, start);
    CountIfSlow(all.mSlowExecution, executionStart);
    SetIncomingConnection(nullptr);

    if (FlagIsSet(kRegistersItself) && endPoint) {
        counters.mRequestTraffic.Inc(request.GetSize(), start);
        if (answers) counters.mResponseTraffic.Inc(response.GetSize(), start);
    }
    return answers;
}

bool ServerProtocol::DispatchProtocolMessage(Message& request, Message& response) {
    const auto id = uint16_t(request.Extract<uint32_t>()); // the upper half means nothing
    const auto method = mMethods.find(id);
    if (method == mMethods.end()) {
        SetCallError(qResult::kNotImplemented);
        return FlagIsSet(kAnswersUnknown);
    }
    Put(response, uint32_t(id | kResponse));
    PerformCall(id, [&] { method->second(request, response); });
    if (response.HasFailed()) SetCallError(qResult::kBufferOverflow); // a result too long for the wire
    return true;
}

} // namespace Nimbrel

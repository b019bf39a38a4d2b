#pragma once

// Brings this station into a session: it asks a station of the session to let it in, and then waits until it
// has all that everybody there has.
//
//     CallContext call;
//     JobJoinSession::Start(call, urls); // true: the call will tell the outcome

#include "middleware/duplication/DOMessages.h"
#include "middleware/runtime/CallContext.h"
#include "middleware/transport/StationProbe.h"

#include <span>

namespace Nimbrel {

class JobJoinSession : public StepSequenceJob {
public:
    static constexpr qResult kJoined = 0x00060001;
    static constexpr qResult kJoinFailed = 0x8006000B; // nobody answered
    static constexpr qResult kJoinDenied = 0x8006000C;
    static constexpr qResult kConnectivityTestFailed = 0x8006000D; // others could not be reached

    static constexpr uint32_t kLongestJoin = 120'000; // milliseconds

    // All ways to one station. False, with the system's last error, when it cannot even begin.
    static bool Start(CallContext& call, std::span<const StationURL> urls);
    static bool JoinAndWait(std::span<const StationURL> urls);

    // Afterwards: tells the session where this station is to be reached once the lobby knows it by another
    // connection id. Whoever joins later has to reach everybody.
    static void RenewURLs();

    JobJoinSession(CallContext& call, std::span<const StationURL> urls);

    EndPoint* GetEndPoint() const { return mEndPoint.Get(); } // to the station that it has asked

    // ---- The answers. Each request has one; the message is read up to what belongs to the answer.

    void ProcessGetParticipantsResponse(bool joinIsAllowed, Message& message);
    void ProcessJoinResponse(JoinResponseMsg::Response response, Message& message);

private:
    // ---- The steps
    void InitiateConnection();
    void ProcessConnectionResult();
    void SendGetParticipantsRequest();
    void SendJoinRequest();
    void WaitForResponse();
    void TestConnection();
    void ProcessTestResult();
    void WaitForJoinTermination();
    void JoinSuccess();
    void InitiateDisconnect();
    void CompleteDisconnect();
    void CompleteJob();

    void CheckExceptions() override;
    CallContext* GetCall() const; // the caller's
    void Fail(qResult outcome);
    void SendRequest(Message& request);
    bool Welcome(Message& message);
    bool HasAllThatItNeeds() const;
    void CleanupCancel();

    const uint32_t mCallID; // of the caller, who may have gone
    const Time mDeadline = Time::GetTime() + kLongestJoin;
    qVector<StationURL> mURLs;
    Ref<EndPoint> mEndPoint;
    CallContext mCall; // to connect, to disconnect and to test
    StationProbeList mParticipants;
    bool mAwaitsResponse = false;
    JoinResponseMsg::Response mResponse = JoinResponseMsg::kNone;
    bool mIsRedirected = false;
    bool mIsEnding = false;
    qResult mOutcome = kJoinFailed;
};

} // namespace Nimbrel

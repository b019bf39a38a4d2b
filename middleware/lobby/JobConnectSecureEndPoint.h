#pragma once

// Connects a secure end point: gets a ticket for the target and, unless the URL says it, learns from the
// lobby where the target is; then opens the plain connection with the ticket, and checks the target's answer.

#include "middleware/duplication/ClientProtocol.h"
#include "middleware/lobby/SecureConnectionProtocol.h"
#include "middleware/lobby/SecureEndPoint.h"
#include "middleware/lobby/Ticket.h"

namespace Nimbrel {

class TicketManager;

class JobConnectSecureEndPoint : public StepSequenceJob {
public:
    JobConnectSecureEndPoint(SecureEndPoint& endPoint, EndPoint::Callback callback, uint32_t timeout);
    ~JobConnectSecureEndPoint() override;

    qResult GetResult() const { return mResult; }

private:
    // ---- The steps
    void ParseURL();
    void CheckConnectionData();
    void RequestConnectionData();
    void PerformConnect();
    void ProcessConnectResult();

    void CheckExceptions() override;
    void Complete(qResult result);
    SecureStream* GetStream() const; // null when it is gone

    const Ref<SecureEndPoint> mEndPoint;
    const EndPoint::Callback mCallback;
    const Time mDeadline;
    const uint32_t mTargetPID, mTargetCID;
    qResult mResult;

    qVector<ConnectionData> mCandidates;
    ProtocolCallContext mDataRequest;
    Ref<TicketManager> mTicketManager;
    Ref<Ticket> mTicket;
    CallContext mTicketRequest;

    uint32_t mCheckValue = 0;
    const Ref<Buffer> mReply = MakeRef<Buffer>();
    CallContext mConnect;
    Ref<EndPoint> mPlainEndPoint;
};

} // namespace Nimbrel

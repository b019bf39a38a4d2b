#include "middleware/lobby/JobConnectSecureEndPoint.h"

#include "middleware/lobby/KerberosAuthentication.h"
#include "middleware/lobby/SecureStream.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/transport/TransportResult.h"

namespace Nimbrel {

static constexpr qResult kWrongAnswer = 0x8005000A;

JobConnectSecureEndPoint::JobConnectSecureEndPoint(SecureEndPoint& endPoint, EndPoint::Callback callback,
                                                   uint32_t timeout)
    : mEndPoint(&endPoint), mCallback(std::move(callback)),
      mDeadline(Time::ConvertTimeoutToDeadline(timeout)), mTargetPID(endPoint.GetURL().GetPrincipalID()),
      mTargetCID(endPoint.GetURL().GetConnectionID()) {
    SetStep(&JobConnectSecureEndPoint::ParseURL);
}

JobConnectSecureEndPoint::~JobConnectSecureEndPoint() {
    if (mTicket) mTicketManager->ReleaseTicket(std::move(mTicket));
}

SecureStream* JobConnectSecureEndPoint::GetStream() const {
    return static_cast<SecureStream*>(mEndPoint->GetStream());
}

void JobConnectSecureEndPoint::CheckExceptions() {
    if (!GetStream()) Complete(qResult::kOperationAborted);
}

void JobConnectSecureEndPoint::Complete(qResult result) {
    mResult = result;
    SetToComplete();
    if (mCallback) mCallback(*mEndPoint, result);
}

// ---- The steps

void JobConnectSecureEndPoint::ParseURL() {
    const StationURL& url = mEndPoint->GetURL();
    if (!mTargetPID && !mTargetCID) return Complete(kInvalidURL);
    if (url.GetInetAddress().GetAddress() && url.GetPortNumber() && url.GetStreamID()) {
        StationURL address;
        address.SetInetAddress(url.GetInetAddress());
        address.SetStreamID(url.GetStreamID());
        mCandidates.push_back({address, mTargetCID});
    }
    mTicketManager = &GetStream()->GetAuthenticationClient().GetTicketManager();
    SetStep(&JobConnectSecureEndPoint::CheckConnectionData);
}

void JobConnectSecureEndPoint::CheckConnectionData() {
    const bool isKnown = mTicket && !mCandidates.empty();
    if (isKnown)
        SetStep(&JobConnectSecureEndPoint::PerformConnect);
    else
        SetStep(&JobConnectSecureEndPoint::RequestConnectionData);
}

// Asks once for each thing that is missing, for both at the same time.
void JobConnectSecureEndPoint::RequestConnectionData() {
    const auto isUnasked = [](const CallContext& call) { return call.GetState() == CallContext::Available; };
    const Credentials* credentials = GetStream()->GetCredentials();
    if (mTargetPID && credentials && isUnasked(mTicketRequest))
        mTicketManager->AcquireTicket(mTicketRequest, credentials->GetPrincipalID(), mTargetPID, mTicket);
    if (mCandidates.empty() && isUnasked(mDataRequest)) {
        mDataRequest.SetDeadline(mDeadline);
        GetStream()->GetSecureConnectionClient().RequestConnectionData(mDataRequest, mTargetCID, mTargetPID,
                                                                       &mCandidates);
    }
    for (CallContext* request : {&mTicketRequest, static_cast<CallContext*>(&mDataRequest)}) {
        if (request->GetState() == CallContext::CallInProgress)
            return ResumeOnCallCompletion(*request, &JobConnectSecureEndPoint::CheckConnectionData);
    }
    Complete(qResult::kInitializationFailure);
}

void JobConnectSecureEndPoint::PerformConnect() {
    const auto request = MakeRef<Buffer>();
    *request = KerberosAuthentication::PrepareConnectionRequest(
        *mTicket, GetStream()->GetCredentials()->GetConnectionID(), mCheckValue);

    qVector<StationURL> urls;
    for (ConnectionData& candidate : mCandidates) {
        candidate.mURL.SetConnectionID(candidate.mConnectionID);
        urls.push_back(candidate.mURL);
    }
    const uint32_t timeout = Time::ConvertDeadlineToTimeout(mDeadline);
    GetStream()->GetStreamManager().GetConnectionManager().ConnectImpl(mConnect, request, mReply, urls,
                                                                       &mPlainEndPoint, timeout);
    ResumeOnCallCompletion(mConnect, &JobConnectSecureEndPoint::ProcessConnectResult);
}

// An impostor cannot read the check value.
void JobConnectSecureEndPoint::ProcessConnectResult() {
    if (!mPlainEndPoint) return Complete(qResult(0x80050001));
    if (!KerberosAuthentication::ValidateConnectionResponse(*mReply, mCheckValue)) {
        StreamManager::Leave(std::move(mPlainEndPoint));
        return Complete(kWrongAnswer);
    }
    mPlainEndPoint->SetPrincipalID(mTargetPID);
    mEndPoint->SetPrincipalID(mTargetPID);
    mEndPoint->SetConnectionID(mPlainEndPoint->GetConnectionID());
    mEndPoint->SetAssociatedEndPoint(std::move(mPlainEndPoint));
    Complete(qResult::kSuccess);
}

} // namespace Nimbrel

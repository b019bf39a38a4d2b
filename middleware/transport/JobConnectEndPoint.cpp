#include "middleware/transport/JobConnectEndPoint.h"

#include "middleware/transport/ConnectionManager.h"
#include "middleware/transport/NATTraversalEngine.h"
#include "middleware/transport/Network.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/Router.h"
#include "middleware/transport/TransportAdapter.h"
#include "middleware/transport/TransportResult.h"

#include <algorithm>

namespace Nimbrel {

JobConnectEndPoint::JobConnectEndPoint(ConnectionManager& manager, CallContext& call, Ref<Buffer> request,
                                       Ref<Buffer> reply, std::span<const StationURL> urls,
                                       Ref<EndPoint>* result, uint32_t timeout)
    : mManagerComponent(manager.mComponent), mManagerUse(*mManagerComponent), mManager(manager),
      mCallID(call.GetIdentifier()), mRequest(std::move(request)), mReply(std::move(reply)), mResult(result),
      mDeadline(Time::ConvertTimeoutToDeadline(timeout)), mURLs(urls.begin(), urls.end()) {
    call.RegisterCancellationCallback([] {}); // the job sees it at its next pass
    SetStep(&JobConnectEndPoint::SortURLs);
}

// ---- Cancellation

CallContext* JobConnectEndPoint::GetCall() const {
    return CallContextRegister::GetInstance()->GetCallContext(mCallID);
}

bool JobConnectEndPoint::IsCancelled() const {
    const bool managerStands = mManagerUse && !mManagerComponent->IsTerminating();
    return !managerStands || !GetCall();
}

void JobConnectEndPoint::CheckExceptions() {
    if (IsCancelled()) SetStep(&JobConnectEndPoint::ConnectionCancelled);
}

void JobConnectEndPoint::TestSuspendedJobState() {
    if (IsCancelled()) return Resume();
    // The station was seen at another port than the one that is being tried.
    const bool isConnecting = mEndPoint && mEndPoint->IsConnecting();
    if (isConnecting && GetUpdatedPort() != 0) mEndPoint->SetConnectionState(EndPoint::NotConnected);
}

uint16_t JobConnectEndPoint::GetUpdatedPort() const {
    StationURL updated;
    const bool isUpdated =
        Network::GetInstance()->GetNATTraversalEngine().GetUpdatedURL(mAttempts.front().url, updated);
    return isUpdated ? updated.GetPortNumber() : 0;
}

// ---- The steps

void JobConnectEndPoint::SortURLs() {
    Network::GetInstance()->SortAndFilterTargetURLs(mURLs);
    if (mManager.mTriesDirectConnection)
        for (const StationURL& url : mURLs) mAttempts.push_back({url, false});
    if (mManager.mTriesRouting)
        for (const StationURL& url : mURLs) mAttempts.push_back({url, true});
    if (!mAttempts.empty())
        mAttemptTimeout = Time::ConvertDeadlineToTimeout(mDeadline) / uint32_t(mAttempts.size());
    SetStep(&JobConnectEndPoint::TestCurrentURL);
}

void JobConnectEndPoint::TestCurrentURL() {
    if (mAttempts.empty() || Time::ConvertDeadlineToTimeout(mDeadline) == 0)
        return SetStep(&JobConnectEndPoint::ConnectionFailed);

    const StationURL& url = mAttempts.front().url;
    constexpr uint32_t kBehindTranslator = StationURL::kTranslated | StationURL::kPublic;
    const bool isTranslated = (url.GetType() & kBehindTranslator) == kBehindTranslator;
    if (isTranslated && !RootTransport::GetInstance()->GetRouter().ShouldRoute(url.GetInetAddress()))
        Network::GetInstance()->GetNATTraversalEngine().PrepareNATTraversal(url);
    SetStep(&JobConnectEndPoint::ResolveCurrentURL);
}

void JobConnectEndPoint::ResolveCurrentURL() {
    StationURL& url = mAttempts.front().url;
    if (const uint16_t port = GetUpdatedPort()) url.SetPortNumber(port);
    TransportAdapter::GetRegistered().ResolveAddress(mResolution, url);
    mResolution.SetDeadline(Time::ConvertTimeoutToDeadline(mAttemptTimeout));
    ResumeOnCallCompletion(mResolution, &JobConnectEndPoint::TryCurrentURL);
}

void JobConnectEndPoint::TryCurrentURL() {
    const bool isResolved = bool(mResolution.GetOutcome());
    mResolution.Reset();
    const Attempt& attempt = mAttempts.front();
    mEndPoint = isResolved ? mManager.OpenEndPoint(attempt.url) : nullptr;
    if (mEndPoint && attempt.isRouted) mManager.ConfigureEndPointForRouting(*mEndPoint);

    mConnection = MakeRef<CallContext>();
    mConnection->InitiateSpecialCall();
    const auto finish = [connection = mConnection](EndPoint&, qResult result) {
        connection->SetStateImpl(result ? CallContext::CallSuccess : CallContext::CallFailure, result, true);
    };
    const uint32_t timeout = std::min(mAttemptTimeout, Time::ConvertDeadlineToTimeout(mDeadline));
    if (!mEndPoint || !mEndPoint->_Connect(mRequest, mReply, finish, timeout)) {
        mEndPoint = nullptr;
        mAttempts.pop_front();
        return SetStep(&JobConnectEndPoint::TestCurrentURL);
    }
    ResumeOnCallCompletion(*mConnection, &JobConnectEndPoint::ProcessConnectionResult);
}

void JobConnectEndPoint::ProcessConnectionResult() {
    if (mConnection->GetOutcome()) return SetStep(&JobConnectEndPoint::ConnectionSucceeded);
    mEndPoint = nullptr;
    if (GetUpdatedPort() == 0) mAttempts.pop_front(); // else it deserves another try
    SetStep(&JobConnectEndPoint::TestCurrentURL);
}

void JobConnectEndPoint::ConnectionSucceeded() {
    if (const uint32_t id = mAttempts.front().url.GetConnectionID()) mEndPoint->SetConnectionID(id);
    *mResult = std::move(mEndPoint);
    GetCall()->SignalSuccess();
    SetToComplete();
}

void JobConnectEndPoint::ConnectionFailed() {
    GetCall()->SignalFailure(kConnectionFailure);
    SetToComplete();
}

void JobConnectEndPoint::ConnectionCancelled() {
    if (mEndPoint && mEndPoint->IsConnecting()) mEndPoint->SetConnectionState(EndPoint::NotConnected);
    mEndPoint = nullptr;
    if (CallContext* call = GetCall())
        call->SetStateImpl(CallContext::CallCancelled, qResult::kOperationAborted, true);
    SetToComplete();
}

} // namespace Nimbrel

#include "middleware/lobby/JobBackEndServicesLogin.h"

#include "middleware/lobby/LobbyResult.h"
#include "middleware/lobby/SecureStream.h"
#include "middleware/lobby/StreamManager.h"

namespace Nimbrel {

JobBackEndServicesLogin::JobBackEndServicesLogin(BackEndServices& backEnd, CallContext& call,
                                                 const HostCredentials& host, Ref<Credentials>* credentials,
                                                 String* message)
    : ServiceJob(call), mBackEnd(backEnd), mHost(host), mDestination(credentials), mMessage(message),
      mDeadline(Time::ConvertTimeoutToDeadline(host.mTimeout)) {
    if (credentials) *credentials = nullptr;
    SetStep(&JobBackEndServicesLogin::ValidateArguments);
}

// ---- The end

void JobBackEndServicesLogin::Fail(qResult result) {
    mResult = result;
    mBackEnd.LogoutImpl(mConnection);
    ResumeOnCallCompletion(mConnection, &JobBackEndServicesLogin::CompleteJob);
}

void JobBackEndServicesLogin::CompleteJob() {
    if (GetCall()) {
        if (mMessage) *mMessage = mAnswer.mMessage;
        if (mDestination && mResult) *mDestination = mBackEnd.GetCredentials();
    }
    Complete(mResult);
}

// ---- The door

void JobBackEndServicesLogin::ValidateArguments() {
    if (mBackEnd.GetCredentials()) return Complete(kAlreadyLoggedIn);
    if (!mHost.IsValid()) return Complete(qResult::kInvalidArgument);
    if (!mBackEnd.CreateCredentials()) return Complete(qResult::kInitializationFailure);
    GetCredentials().SetName(mHost.mUser);
    SetStep(&JobBackEndServicesLogin::ConnectToAuthenticationService);
}

template <class Next> void JobBackEndServicesLogin::Connect(const StationURL& url, Next next) {
    mBackEnd.GetCredentials()->GetStreamManager()->GetConnectionManager().Connect(
        mConnection, url, &mEndPoint, Time::ConvertDeadlineToTimeout(mDeadline));
    ResumeOnCallCompletion(mConnection, next);
}

void JobBackEndServicesLogin::ConnectToAuthenticationService() {
    const String url =
        Format("prudp:/address=%s;port=%d;stream=3;sid=1;type=2", mHost.mHost.c_str(), mHost.mPort);
    Connect(url.c_str(), &JobBackEndServicesLogin::ProcessAuthConnectionResult);
}

void JobBackEndServicesLogin::ProcessAuthConnectionResult() {
    if (!mEndPoint) return Fail(mConnection.GetOutcome());
    GetCredentials().SetAuthenticationConnection(std::move(mEndPoint));
    mBackEnd.GetAuthenticationClient()->Bind(&GetCredentials());
    SetStep(&JobBackEndServicesLogin::Authenticate);
}

void JobBackEndServicesLogin::Authenticate() {
    mCall.SetDeadline(mDeadline);
    AuthenticationClient& client = *mBackEnd.GetAuthenticationClient();
    if (!client.Login(mCall, mHost.mUser, mHost.mPassword, {}, mAnswer)) return Fail(kNotAuthenticated);
    ResumeOnCallCompletion(mCall, &JobBackEndServicesLogin::ProcessAuthenticationResult);
}

void JobBackEndServicesLogin::ProcessAuthenticationResult() {
    if (!mAnswer.mResult) return Fail(mAnswer.mResult);
    if (mCall.GetState() != CallContext::CallSuccess) return Fail(mCall.GetOutcome());
    GetCredentials().SetPrincipalID(mAnswer.mPrincipalID);
    mBackEnd.GetSecureStream()->SetCredentials(&GetCredentials());
    SetStep(&JobBackEndServicesLogin::ConnectToSecureConnectionService);
}

// ---- The servers behind it

static bool IsEmpty(const StationURL& url) { return url.GetInetAddress().GetAddress() == 0; }

// Unless the lobby says something else, it is at the next port.
StationURL JobBackEndServicesLogin::GetSecureURL() const {
    if (!IsEmpty(mAnswer.mConnectionData.mRegularProtocolsURL))
        return mAnswer.mConnectionData.mRegularProtocolsURL;
    return Format("prudps:/address=%s;port=%d;stream=3;sid=1;PID=%u;CID=1;type=2", mHost.mHost.c_str(),
                  mHost.mPort + 1, s_pidBackEnd)
        .c_str();
}

void JobBackEndServicesLogin::ConnectToSecureConnectionService() {
    if (mAnswer.mPrincipalID == s_pidBackEnd) { // who is already there
        GetCredentials().SetConnectionID(1);
        return SetStep(&JobBackEndServicesLogin::CompleteLogin);
    }
    Connect(GetSecureURL(), &JobBackEndServicesLogin::ProcessSecConnConnectionResult);
}

void JobBackEndServicesLogin::ProcessSecConnConnectionResult() {
    if (!mEndPoint) return Fail(mConnection.GetOutcome());
    GetCredentials().SetSecureConnection(std::move(mEndPoint));
    mBackEnd.GetSecureConnectionClient()->Bind(&GetCredentials());
    SetStep(&JobBackEndServicesLogin::ConnectToSpecialConnection);
}

void JobBackEndServicesLogin::ConnectToSpecialConnection() {
    const StationURL& url = mAnswer.mConnectionData.mSpecialProtocolsURL;
    if (IsEmpty(url)) return SetStep(&JobBackEndServicesLogin::RegisterURLs);
    Connect(url, &JobBackEndServicesLogin::ProcessSpecialConnResult);
}

void JobBackEndServicesLogin::ProcessSpecialConnResult() {
    if (!mEndPoint) return Fail(mConnection.GetOutcome());
    GetCredentials().SetSpecialSecureConnection(std::move(mEndPoint));
    GetCredentials().SetSpecialProtocolList(mAnswer.mConnectionData.mSpecialProtocols);
    SetStep(&JobBackEndServicesLogin::RegisterURLs);
}

void JobBackEndServicesLogin::RegisterURLs() {
    mCall.Reset();
    mCall.SetDeadline(mDeadline);
    mBackEnd.GetSecureConnectionClient()->RegisterURLsEx(mCall, BackEndServices::GetCustomData(),
                                                         mRegistration);
    ResumeOnCallCompletion(mCall, &JobBackEndServicesLogin::CompleteLogin);
}

void JobBackEndServicesLogin::CompleteLogin() {
    if (mAnswer.mPrincipalID != s_pidBackEnd) {
        if (mCall.GetState() != CallContext::CallSuccess) return Fail(mCall.GetOutcome());
        if (!mRegistration.mResult) return Fail(mRegistration.mResult);
        GetCredentials().SetConnectionID(mRegistration.mConnectionID);
    }
    if (StationURL& url = mRegistration.mPublicURL; !IsEmpty(url)) {
        url.SetSQConnectionID(GetCredentials().GetConnectionID());
        Network::GetInstance()->AddLocalURL(url);
    }
    mBackEnd.RegisterProtocols();
    SetStep(&JobBackEndServicesLogin::DisconnectFromAuthenticationService);
}

// ---- Leaving the door. Its service goes on behind it.

void JobBackEndServicesLogin::DisconnectFromAuthenticationService() {
    Ref<EndPoint> door = GetCredentials().GetAuthenticationConnection();
    GetCredentials().GetStreamManager()->GetConnectionManager().Disconnect(mConnection, door);
    ResumeOnCallCompletion(mConnection, &JobBackEndServicesLogin::ProcessAuthDisconnectionResult);
}

void JobBackEndServicesLogin::ProcessAuthDisconnectionResult() {
    GetCredentials().SetAuthenticationConnection(GetCredentials().GetSecureConnection());
    mBackEnd.GetAuthenticationClient()->Bind(&GetCredentials());
    CompleteJob();
}

} // namespace Nimbrel

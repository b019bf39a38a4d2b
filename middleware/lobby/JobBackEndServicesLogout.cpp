#include "middleware/lobby/JobBackEndServicesLogout.h"

#include "middleware/lobby/StreamManager.h"

namespace Nimbrel {

JobBackEndServicesLogout::JobBackEndServicesLogout(BackEndServices& backEnd, CallContext& call)
    : ServiceJob(call), mBackEnd(backEnd), mCredentials(backEnd.GetCredentials()) {
    SetStep(&JobBackEndServicesLogout::DisconnectFromSpecialSecureConnection);
}

// ---- Leaving the servers. One that is gone is just forgotten, and calls that still wait for it fail.

template <class Next> void JobBackEndServicesLogout::Disconnect(EndPoint* connection, Next next) {
    mDisconnection.Reset();
    if (!connection || !connection->IsConnected()) return SetStep(next);
    CallContextRegister::GetInstance()->CancelCallContexts(connection->GetPlainEndPoint(), 0);
    Ref<EndPoint> endPoint = connection;
    mCredentials->GetStreamManager()->GetConnectionManager().Disconnect(mDisconnection, endPoint);
    ResumeOnCallCompletion(mDisconnection, next);
}

void JobBackEndServicesLogout::DisconnectFromSpecialSecureConnection() {
    Disconnect(mCredentials->GetSpecialSecureConnection(),
               &JobBackEndServicesLogout::ProcessSpecialDisconnectionResult);
}

void JobBackEndServicesLogout::ProcessSpecialDisconnectionResult() {
    mHasFailed = mDisconnection.CallIsComplete() && !mDisconnection.GetOutcome();
    SetStep(&JobBackEndServicesLogout::DisconnectFromSecureConnectionService);
}

void JobBackEndServicesLogout::DisconnectFromSecureConnectionService() {
    Disconnect(mCredentials->GetSecureConnection(),
               &JobBackEndServicesLogout::DisconnectFromAuthenticationService);
}

// A login that failed may still stand at the lobby's door.
void JobBackEndServicesLogout::DisconnectFromAuthenticationService() {
    Disconnect(mCredentials->GetAuthenticationConnection(),
               &JobBackEndServicesLogout::MarkCredentialsInvalid);
}

// ---- Taking down the streams

void JobBackEndServicesLogout::MarkCredentialsInvalid() {
    mBackEnd.UnregisterAllProtocols();
    if (const uint32_t id = mCredentials->GetConnectionID()) Network::GetInstance()->RemoveLobbyURL(id);
    mStreamManager = mCredentials->MarkInvalid();
    SetStep(&JobBackEndServicesLogout::WaitForStreamManagerTermination);
}

void JobBackEndServicesLogout::WaitForStreamManagerTermination() {
    mStreamManager->Terminate();
    if (!mStreamManager->IsTerminated()) return SetToWaiting(50);
    mStreamManager = nullptr;
    mCredentials->Logout(); // whoever is still bound to them
    mBackEnd.mCredentials = nullptr;
    Complete(mHasFailed ? CallContext::CallFailure : CallContext::CallSuccess, qResult::kSuccess);
}

// ---- JobBackEndServicesTerminate

JobBackEndServicesTerminate::JobBackEndServicesTerminate(BackEndServices& backEnd, CallContext& call)
    : ServiceJob(call), mBackEnd(backEnd) {
    SetStep(&JobBackEndServicesTerminate::StepWaitOnPendingJobs);
}

void JobBackEndServicesTerminate::StepWaitOnPendingJobs() {
    if (mBackEnd.HasPendingJobs()) return SetToWaiting(100);
    mBackEnd.LogoutImpl(mLogout);
    ResumeOnCallCompletion(mLogout, &JobBackEndServicesTerminate::StepLogoutComplete);
}

void JobBackEndServicesTerminate::StepLogoutComplete() { Complete(mLogout.GetState(), mLogout.GetOutcome()); }

} // namespace Nimbrel

#include "middleware/lobby/BackEndServices.h"

#include "middleware/lobby/JobBackEndServicesLogin.h"
#include "middleware/lobby/JobBackEndServicesLogout.h"
#include "middleware/lobby/NotificationEventManager.h"
#include "middleware/lobby/SecureStream.h"
#include "middleware/lobby/StreamManager.h"
#include "middleware/transport/RootTransport.h"

namespace Nimbrel {

// ---- Logging in and out

bool BackEndServices::LoginImpl(CallContext& call, const HostCredentials& host, Ref<Credentials>* credentials,
                                String* message) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const bool isBusy = IsInProgress(mTerminateJob) || IsInProgress(mLoginJob) || IsInProgress(mLogoutJob);
    if (isBusy || !call.InitiateCall()) return false;
    mLoginJob = MakeRef<JobBackEndServicesLogin>(*this, call, host, credentials, message);
    Scheduler::GetInstance()->Queue(mLoginJob);
    return true;
}

bool BackEndServices::Logout(CallContext& call) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return !IsInProgress(mTerminateJob) && !IsInProgress(mLoginJob) && LogoutImpl(call);
}

bool BackEndServices::LogoutImpl(CallContext& call) {
    if (IsInProgress(mLogoutJob) || !call.InitiateCall()) return false;
    if (!mCredentials) {
        call.SignalSuccess();
        return true;
    }
    mLogoutJob = MakeRef<JobBackEndServicesLogout>(*this, call);
    Scheduler::GetInstance()->Queue(mLogoutJob);
    return true;
}

bool BackEndServices::Terminate(CallContext& call) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsInProgress(mTerminateJob) || !call.InitiateCall()) return false;
    mTerminateJob = MakeRef<JobBackEndServicesTerminate>(*this, call);
    Scheduler::GetInstance()->Queue(mTerminateJob);
    return true;
}

void BackEndServices::TerminateAndWait() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mCredentials && !HasPendingJobs() && !IsInProgress(mTerminateJob)) return;
    lock.EndScope();
    CallContext call;
    Terminate(call);
    Scheduler::WaitUntil([this] { return !IsInProgress(mTerminateJob); }, Time::kForever);
}

// ---- The login

bool BackEndServices::CreateCredentials() {
    auto streamManager = std::make_unique<ClientStreamManager>(Stream::kSQSecure);
    if (!streamManager->Initialize(RootTransport::GetWellKnownPortNumber(), 0,
                                   StreamManager::kAcceptsConnections))
        return false;
    streamManager->AssociateSecureStream();
    mCredentials = MakeRef<Credentials>(0, std::move(streamManager));
    return true;
}

SecureStream* BackEndServices::GetSecureStream() const {
    StreamManager* streamManager = mCredentials ? mCredentials->GetStreamManager() : nullptr;
    return streamManager ? streamManager->GetSecureStream() : nullptr;
}

AuthenticationClient* BackEndServices::GetAuthenticationClient() const {
    SecureStream* stream = GetSecureStream();
    return stream ? &stream->GetAuthenticationClient() : nullptr;
}

SecureConnectionClient* BackEndServices::GetSecureConnectionClient() const {
    SecureStream* stream = GetSecureStream();
    return stream ? &stream->GetSecureConnectionClient() : nullptr;
}

bool BackEndServices::IsConnected() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const SecureConnectionClient* client = GetSecureConnectionClient();
    return client && client->IsConnected();
}

AnyObject& BackEndServices::GetCustomData() {
    static PseudoGlobalVariable<AnyObject> data;
    return *data;
}

void BackEndServices::RegisterProtocols() {
    auto manager = MakeRef<NotificationEventManager>();
    const bool isRegistered =
        mCredentials->GetStreamManager()->GetProtocolRequestBroker().RegisterProtocol(*manager);
    if (isRegistered) mNotificationEventManager = manager;
}

void BackEndServices::UnregisterAllProtocols() { mNotificationEventManager = nullptr; }

} // namespace Nimbrel

#pragma once

// The end of a login, for BackEndServices: leaves the servers, and takes down the lobby's streams.

#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/ServiceJob.h"

namespace Nimbrel {

class JobBackEndServicesLogout : public ServiceJob {
public:
    JobBackEndServicesLogout(BackEndServices& backEnd, CallContext& call);

private:
    // ---- The steps
    void DisconnectFromSpecialSecureConnection();
    void ProcessSpecialDisconnectionResult();
    void DisconnectFromSecureConnectionService();
    void DisconnectFromAuthenticationService();
    void MarkCredentialsInvalid();
    void WaitForStreamManagerTermination();

    template <class Next> void Disconnect(EndPoint* connection, Next next);
    bool SkipWaitDelayAtTermination() const override { return true; }

    BackEndServices& mBackEnd;
    const Ref<Credentials> mCredentials;
    std::unique_ptr<StreamManager> mStreamManager;
    CallContext mDisconnection;
    bool mHasFailed = false;
};

// Logs out once nothing else is under way.
class JobBackEndServicesTerminate : public ServiceJob {
public:
    JobBackEndServicesTerminate(BackEndServices& backEnd, CallContext& call);

private:
    void StepWaitOnPendingJobs();
    void StepLogoutComplete();
    bool SkipWaitDelayAtTermination() const override { return true; }

    BackEndServices& mBackEnd;
    CallContext mLogout;
};

} // namespace Nimbrel

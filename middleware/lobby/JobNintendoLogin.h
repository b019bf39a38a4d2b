#pragma once

// A console's login, for NintendoClient: first at its maker's online service, which gives it a token, and
// then at the lobby.

#include "middleware/lobby/JobLoginOrCreateAccount.h"
#include "platform/DWC.h"

namespace Nimbrel {

class JobNintendoLogin : public JobLoginOrCreateAccount {
public:
    JobNintendoLogin(BackEndServices& backEnd, CallContext& call, const String& userName,
                     const SandboxConnectionInfo& lobby, Ref<Credentials>* credentials, String* message);

private:
    // ---- The steps
    void StepLoginToDWC();
    void StepWaitingDWCLoginCompletion();
    void StepRequestTicket();
    void StepWaitingForTicket();
    void PrepareSQLogin();

    // Waits on while the service is busy; what else it says ends the job.
    void WaitOrEnd(DWCState state, qResult error, void (*abort)());

    const String mUserName;
    const SandboxConnectionInfo mLobby;
    DWCSvlResult mToken;
};

} // namespace Nimbrel

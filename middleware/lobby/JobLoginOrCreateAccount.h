#pragma once

// Logs a player in, after making an account for one whom the lobby does not know.

#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/ServiceJob.h"

#include <functional>

namespace Nimbrel {

class JobLoginOrCreateAccount : public ServiceJob {
protected:
    using CreateAccountCommand = std::function<bool(CallContext& call)>;

    JobLoginOrCreateAccount(BackEndServices& backEnd, CallContext& call, const SandboxConnectionInfo& lobby,
                            Ref<Credentials>* credentials, String* message);

    // The last step of a derived job: as whom to log in, and how to get an account.
    void BeginSQLogin(const String& user, const String& password, CreateAccountCommand createAccount);

    Time GetDeadline() const { return mDeadline; } // for what comes before the lobby

private:
    void SQLogin();
    void ProcessSQLoginResult();
    void CreateAccount();
    void ProcessCreateAccountResult();

    BackEndServices& mBackEnd;
    const SandboxConnectionInfo mLobby;
    Ref<Credentials>* const mCredentials;
    String* const mMessage;
    const Time mDeadline;

    HostCredentials mHost;
    CreateAccountCommand mCreateAccount;
    bool mTriedToCreate = false;
    CallContext mLogin, mCreation;
};

} // namespace Nimbrel

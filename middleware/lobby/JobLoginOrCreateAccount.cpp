#include "middleware/lobby/JobLoginOrCreateAccount.h"

#include "middleware/lobby/LobbyResult.h"

namespace Nimbrel {

JobLoginOrCreateAccount::JobLoginOrCreateAccount(BackEndServices& backEnd, CallContext& call,
                                                 const SandboxConnectionInfo& lobby,
                                                 Ref<Credentials>* credentials, String* message)
    : ServiceJob(call), mBackEnd(backEnd), mLobby(lobby), mCredentials(credentials), mMessage(message),
      mDeadline(Time::ConvertTimeoutToDeadline(lobby.mTimeout)) {
    if (credentials) *credentials = nullptr;
}

// Every login has the time that was left when the first began.
void JobLoginOrCreateAccount::BeginSQLogin(const String& user, const String& password,
                                           CreateAccountCommand createAccount) {
    mHost = mLobby.As(user, password);
    mHost.mTimeout = Time::ConvertDeadlineToTimeout(mDeadline);
    if (mHost.mTimeout == 0) return Complete(qResult::kTimeout);
    mCreateAccount = std::move(createAccount);
    SetStep(&JobLoginOrCreateAccount::SQLogin);
}

void JobLoginOrCreateAccount::SQLogin() {
    if (!mBackEnd.LoginImpl(mLogin, mHost, mCredentials, mMessage))
        return Complete(qResult::kInitializationFailure);
    ResumeOnCallCompletion(mLogin, &JobLoginOrCreateAccount::ProcessSQLoginResult);
}

void JobLoginOrCreateAccount::ProcessSQLoginResult() {
    const qResult outcome = mLogin.GetOutcome();
    if (outcome != kInvalidUsername) return Complete(outcome);
    if (mTriedToCreate) return Complete(qResult::kOperationAborted);
    SetStep(&JobLoginOrCreateAccount::CreateAccount);
}

void JobLoginOrCreateAccount::CreateAccount() {
    mTriedToCreate = true;
    if (!mCreateAccount(mCreation)) return Complete(qResult::kInitializationFailure);
    ResumeOnCallCompletion(mCreation, &JobLoginOrCreateAccount::ProcessCreateAccountResult);
}

void JobLoginOrCreateAccount::ProcessCreateAccountResult() {
    if (!mCreation.GetOutcome()) return Complete(mCreation.GetOutcome());
    SetStep(&JobLoginOrCreateAccount::SQLogin);
}

} // namespace Nimbrel

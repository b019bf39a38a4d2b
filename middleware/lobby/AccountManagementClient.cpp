#include "middleware/lobby/AccountManagementClient.h"

#include "middleware/lobby/GuestJob.h"
#include "middleware/lobby/KerberosEncryption.h"

namespace Nimbrel {

// ---- Requests with a password

class AccountManagementClient::JobManageAccount : public ServiceJob {
public:
    JobManageAccount(CallContext& call, const String& password, Request request)
        : ServiceJob(call), mPassword(password), mRequest(std::move(request)) {
        mCall.SetDeadline(call.GetDeadline());
        SetStep(&JobManageAccount::PasswordInitialHash);
    }

private:
    void PasswordInitialHash() {
        if (!GetCall()) return SetToComplete();
        MD5KeyDerivation::InitializeKey(mDerivation, mPassword, mKey);
        ResumeOnCallCompletion(mDerivation, &JobManageAccount::PasswordInitialHashCompletion);
    }
    void PasswordInitialHashCompletion() {
        if (mDerivation.GetState() != CallContext::CallSuccess) return Complete(mDerivation.GetOutcome());
        if (!mRequest(mCall, mKey.ToString())) return Complete(qResult::kInitializationFailure);
        ResumeOnCallCompletion(mCall, &JobManageAccount::CompleteJob);
    }
    void CompleteJob() { Complete(mCall.GetState(), mCall.GetOutcome()); }

    const String mPassword;
    const Request mRequest;
    Key mKey;
    CallContext mDerivation;
    ProtocolCallContext mCall;
};

bool AccountManagementClient::Manage(CallContext& call, const String& password, Request request) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;
    Scheduler::GetInstance()->Queue(MakeRef<JobManageAccount>(call, password, std::move(request)));
    return true;
}

bool AccountManagementClient::CreateAccount(CallContext& call, const NewAccount& account, qResult* answer) {
    return Manage(call, account.mPassword,
                  [=, protocol = mProtocol](ProtocolCallContext& request, const String& key) {
                      return protocol->Call(request, AccountManagementProtocol::kCreateAccount, {answer},
                                            account.mName, key, account.mValue, account.mEmail);
                  });
}

bool AccountManagementClient::CreateAccount(CallContext& call, const NewAccount& account,
                                            const AnyObject& one, const AnyObject& other) {
    return Manage(
        call, account.mPassword, [=, protocol = mProtocol](ProtocolCallContext& request, const String& key) {
            return protocol->Call(request, AccountManagementProtocol::kCreateAccountWithCustomData, {},
                                  account.mName, key, account.mValue, account.mEmail, one, other);
        });
}

bool AccountManagementClient::CustomCreateAccount(CallContext& call, const NewAccount& account,
                                                  const AnyObject& data, uint32_t* principalID) {
    return Manage(
        call, account.mPassword, [=, protocol = mProtocol](ProtocolCallContext& request, const String& key) {
            return protocol->Call(request, AccountManagementProtocol::kCustomCreateAccount, {principalID},
                                  account.mName, key, account.mValue, account.mEmail, data);
        });
}

bool AccountManagementClient::ChangePassword(CallContext& call, const String& name, const String& other,
                                             const String& newPassword) {
    return Manage(call, newPassword,
                  [=, protocol = mProtocol](ProtocolCallContext& request, const String& key) {
                      return protocol->Call(request, AccountManagementProtocol::kChangePasswordByGuest, {},
                                            name, other, key);
                  });
}

// ---- Through the guest

class JobCreateAccount : public GuestJob {
public:
    // Begins the creation with the guest's client.
    using Operation = std::function<bool(AccountManagementClient&, CallContext&, qResult* answer)>;

    JobCreateAccount(CallContext& call, const SandboxConnectionInfo& lobby, Operation operation)
        : GuestJob(call, lobby), mOperation(std::move(operation)) {}

private:
    void Work() override {
        mClient.Bind(GetCredentials());
        mCall.SetDeadline(GetDeadline());
        mOperation(mClient, mCall, &mAnswer);
        ResumeOnCallCompletion(mCall, &JobCreateAccount::ProcessCreateAccountResult);
    }
    void ProcessCreateAccountResult() {
        EndWork(mCall.GetState() == CallContext::CallSuccess ? mAnswer : mCall.GetOutcome());
    }

    const Operation mOperation;
    AccountManagementClient mClient;
    CallContext mCall;
    qResult mAnswer = qResult::kSuccess; // of a service that gives one
};

bool AccountManagementClient::CreateAccount(CallContext& call, const SandboxConnectionInfo& lobby,
                                            const NewAccount& account) {
    const auto create = [=](auto& client, CallContext& operation, qResult* answer) {
        return client.CreateAccount(operation, account, answer);
    };
    return bool(GuestJob::Begin<JobCreateAccount>(call, lobby, create));
}

bool AccountManagementClient::CustomCreateAccount(CallContext& call, const SandboxConnectionInfo& lobby,
                                                  const NewAccount& account, const AnyObject& data,
                                                  uint32_t* principalID) {
    const auto create = [=](auto& client, CallContext& operation, qResult*) {
        return client.CustomCreateAccount(operation, account, data, principalID);
    };
    return bool(GuestJob::Begin<JobCreateAccount>(call, lobby, create));
}

} // namespace Nimbrel

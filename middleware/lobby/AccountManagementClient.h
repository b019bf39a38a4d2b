#pragma once

// Makes and changes accounts. No password travels: the lobby gets the text form of a key that is derived from
// it.

#include "middleware/lobby/AccountManagementProtocol.h"
#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/ServiceClient.h"

#include <functional>

namespace Nimbrel {

struct NewAccount {
    String mName;
    String mPassword;
    uint32_t mValue = 0; // the program's own
    String mEmail;
};

class AccountManagementClient : public ServiceClient {
public:
    AccountManagementClient() : ServiceClient(14) {}

    // All of these are false when the call is in use. Places for results must stay until it is over.

    bool CreateAccount(CallContext& call, const NewAccount& account, qResult* answer);
    bool CreateAccount(CallContext& call, const NewAccount& account, const AnyObject& one,
                       const AnyObject& other);
    bool CustomCreateAccount(CallContext& call, const NewAccount& account, const AnyObject& data,
                             uint32_t* principalID);
    bool ChangePassword(CallContext& call, const String& name, const String& other,
                        const String& newPassword);

    // ---- For who has no account yet: these log in as the lobby's guest, and out again

    static bool CreateAccount(CallContext& call, const SandboxConnectionInfo& lobby,
                              const NewAccount& account);
    static bool CustomCreateAccount(CallContext& call, const SandboxConnectionInfo& lobby,
                                    const NewAccount& account, const AnyObject& data, uint32_t* principalID);

private:
    // Sends a request in which the key stands for the password.
    using Request = std::function<bool(ProtocolCallContext&, const String& key)>;
    class JobManageAccount;
    static bool Manage(CallContext& call, const String& password, Request request);

    bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }

    const Ref<ClientProtocol> mProtocol = MakeProtocol(AccountManagementProtocol::kID);
};

} // namespace Nimbrel

#pragma once

// The way to the lobby: logs a player in and out. Between the two there are credentials, to which clients of
// the lobby's services can be bound.
//
//     BackEndServices lobby;
//     lobby.LoginImpl(call, {"10.0.0.1", 9200, "ann", password}, &credentials);
//     ...                                           // until the call is over
//     friends.Bind(credentials.Get());

#include "middleware/duplication/ServerProtocol.h"
#include "middleware/lobby/Credentials.h"
#include "middleware/transport/Network.h"

namespace Nimbrel {

class AuthenticationClient;
class SecureConnectionClient;
class SecureStream;

// A lobby, and as whom to enter it.
struct HostCredentials {
    String mHost; // its address: a name would be looked up while everybody else waits
    uint16_t mPort = 0;
    String mUser;
    String mPassword;
    uint32_t mTimeout = 30'000; // of the whole login, in milliseconds

    bool IsValid() const { return !mHost.empty() && mPort && !mUser.empty() && !mPassword.empty(); }
};

// A lobby, and the password of its guest, who can make accounts for others.
struct SandboxConnectionInfo {
    String mHost;
    uint16_t mPort = 0;
    String mGuestPassword;
    uint32_t mTimeout = 30'000;

    HostCredentials As(String user, String password) const {
        return {mHost, mPort, std::move(user), std::move(password), mTimeout};
    }
    HostCredentials AsGuest() const { return As("guest", mGuestPassword); }
};

class BackEndServices : public RootObject {
public:
    BackEndServices() = default;
    virtual ~BackEndServices() { TerminateAndWait(); }
    BackEndServices(const BackEndServices&) = delete;
    BackEndServices& operator=(const BackEndServices&) = delete;

    // ---- These are false, and nothing has begun, while the call is in use or another of them runs.

    // The places must stay until the call is over; the message is the lobby's to the player. Fails when there
    // is a login already, which goes on.
    bool LoginImpl(CallContext& call, const HostCredentials& host, Ref<Credentials>* credentials,
                   String* message = nullptr);
    bool Logout(CallContext& call);

    // Waits for what is under way, and logs out.
    bool Terminate(CallContext& call);

    // ---- The login

    Credentials* GetCredentials() const { return mCredentials.Get(); }
    bool IsConnected() const;

    // These are null without one.
    SecureStream* GetSecureStream() const;
    AuthenticationClient* GetAuthenticationClient() const;
    SecureConnectionClient* GetSecureConnectionClient() const;

    // What the lobby learns about this station besides its URLs.
    static AnyObject& GetCustomData();

protected:
    // Whether something runs that a termination must wait for.
    virtual bool HasPendingJobs() const { return IsInProgress(mLoginJob) || IsInProgress(mLogoutJob); }
    static bool IsInProgress(const Ref<Job>& job) { return job && job->GetState() != Job::Complete; }

    // For destructors: a class that has pending jobs of its own needs it in its own one.
    void TerminateAndWait();

private:
    friend class JobBackEndServicesLogin;
    friend class JobBackEndServicesLogout;
    friend class JobBackEndServicesTerminate;

    bool LogoutImpl(CallContext& call);
    bool CreateCredentials(); // with a stream manager; false without a port for it
    void RegisterProtocols();
    void UnregisterAllProtocols();

    Network::Reference mNetwork;
    Ref<Credentials> mCredentials;
    Ref<ServerProtocol> mNotificationEventManager; // from the login to the logout
    Ref<Job> mLoginJob, mLogoutJob, mTerminateJob; // the latest of each kind
};

} // namespace Nimbrel

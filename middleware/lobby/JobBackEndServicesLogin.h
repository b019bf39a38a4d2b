#pragma once

// A login, for BackEndServices: connects to the lobby's door, proves who the player is, connects to the
// servers behind it with a ticket, tells them where this station can be reached, and leaves the door.

#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/SecureConnectionClient.h"
#include "middleware/lobby/ServiceJob.h"
#include "middleware/lobby/TicketManager.h"

namespace Nimbrel {

class JobBackEndServicesLogin : public ServiceJob {
public:
    JobBackEndServicesLogin(BackEndServices& backEnd, CallContext& call, const HostCredentials& host,
                            Ref<Credentials>* credentials, String* message);

private:
    // ---- The steps
    void ValidateArguments();
    void ConnectToAuthenticationService();
    void ProcessAuthConnectionResult();
    void Authenticate();
    void ProcessAuthenticationResult();
    void ConnectToSecureConnectionService();
    void ProcessSecConnConnectionResult();
    void ConnectToSpecialConnection();
    void ProcessSpecialConnResult();
    void RegisterURLs();
    void CompleteLogin();
    void DisconnectFromAuthenticationService();
    void ProcessAuthDisconnectionResult();
    void CompleteJob();

    template <class Next> void Connect(const StationURL& url, Next next);
    void Fail(qResult result); // undoes what has been done
    StationURL GetSecureURL() const;
    Credentials& GetCredentials() const { return *mBackEnd.GetCredentials(); }

    static constexpr uint32_t s_pidBackEnd = 2; // the lobby's own principal

    BackEndServices& mBackEnd;
    const HostCredentials mHost;
    Ref<Credentials>* const mDestination;
    String* const mMessage;
    const Time mDeadline;
    qResult mResult = qResult::kSuccess;

    CallContext mConnection; // connects, disconnects and the logout
    Ref<EndPoint> mEndPoint;
    ProtocolCallContext mCall;
    LoginAnswer mAnswer;
    SecureConnectionClient::Registration mRegistration;
};

} // namespace Nimbrel

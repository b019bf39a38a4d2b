#pragma once

// A job that logs in as the lobby's guest, and out again, for players who get an account or a new name. It
// has a login of its own beside the player's.

#include "middleware/lobby/BackEndServices.h"
#include "middleware/lobby/ServiceJob.h"

namespace Nimbrel {

class GuestJob : public ServiceJob {
public:
    // Null when the call is in use.
    template <class J, class... Arguments>
    static Ref<Job> Begin(CallContext& call, Arguments&&... arguments) {
        ScopedCS lock(Scheduler::GlobalSystemLock());
        if (!call.InitiateCall()) return nullptr;
        const Ref<Job> job = MakeRef<J>(call, std::forward<Arguments>(arguments)...);
        Scheduler::GetInstance()->Queue(job);
        return job;
    }

protected:
    GuestJob(CallContext& call, const SandboxConnectionInfo& lobby);

    virtual void Work() = 0;      // the step that follows the login
    void EndWork(qResult result); // and the one that ends it

    Credentials* GetCredentials() const { return mGuest.GetCredentials(); }
    AuthenticationClient& GetAuthenticationClient() const { return *mGuest.GetAuthenticationClient(); }
    Time GetDeadline() const { return mDeadline; } // for the work

private:
    void LoginGuest();
    void ProcessLoginGuestResult();
    void LogoutGuest();
    void ProcessLogoutGuestResult();

    const SandboxConnectionInfo mLobby;
    Time mDeadline;
    BackEndServices mGuest;
    CallContext mCall;
    qResult mResult; // of the work
};

} // namespace Nimbrel

#include "middleware/lobby/GuestJob.h"

namespace Nimbrel {

GuestJob::GuestJob(CallContext& call, const SandboxConnectionInfo& lobby) : ServiceJob(call), mLobby(lobby) {
    SetStep(&GuestJob::LoginGuest);
}

void GuestJob::LoginGuest() {
    mGuest.LoginImpl(mCall, mLobby.AsGuest(), nullptr);
    ResumeOnCallCompletion(mCall, &GuestJob::ProcessLoginGuestResult);
}

void GuestJob::ProcessLoginGuestResult() {
    if (mCall.GetState() != CallContext::CallSuccess) return Complete(mCall.GetOutcome());
    mDeadline = Time::ConvertTimeoutToDeadline(mLobby.mTimeout);
    SetStep(&GuestJob::Work);
}

void GuestJob::EndWork(qResult result) {
    mResult = result;
    SetStep(&GuestJob::LogoutGuest);
}

void GuestJob::LogoutGuest() {
    mGuest.Logout(mCall);
    ResumeOnCallCompletion(mCall, &GuestJob::ProcessLogoutGuestResult);
}

void GuestJob::ProcessLogoutGuestResult() { Complete(mCall.GetOutcome() ? mResult : mCall.GetOutcome()); }

} // namespace Nimbrel

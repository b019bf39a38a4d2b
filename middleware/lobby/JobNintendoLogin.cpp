#include "middleware/lobby/JobNintendoLogin.h"

#include "middleware/lobby/AccountManagementClient.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "platform/NWC24.h"

namespace Nimbrel {

static constexpr qResult kNoConsole = 0x80010005; // its online service does not work

JobNintendoLogin::JobNintendoLogin(BackEndServices& backEnd, CallContext& call, const String& userName,
                                   const SandboxConnectionInfo& lobby, Ref<Credentials>* credentials,
                                   String* message)
    : JobLoginOrCreateAccount(backEnd, call, lobby, credentials, message), mUserName(userName),
      mLobby(lobby) {
    SetStep(&JobNintendoLogin::StepLoginToDWC);
}

// ---- The console's online service

void JobNintendoLogin::StepLoginToDWC() {
    if (!DWC_NasLoginAsync()) return Complete(kNoConsole);
    SetStep(&JobNintendoLogin::StepWaitingDWCLoginCompletion);
}

void JobNintendoLogin::StepWaitingDWCLoginCompletion() {
    const DWCState state = DWC_NasLoginProcess();
    if (state == DWCState::Success) return SetStep(&JobNintendoLogin::StepRequestTicket);
    const qResult error = 0x80090000 | uint32_t(-DWC_GetLastErrorEx());
    WaitOrEnd(state, error, DWC_NasLoginAbort);
}

void JobNintendoLogin::StepRequestTicket() {
    if (!DWC_SvlGetTokenAsync("", mToken)) return Complete(kNoConsole);
    SetStep(&JobNintendoLogin::StepWaitingForTicket);
}

void JobNintendoLogin::StepWaitingForTicket() {
    const DWCState state = DWC_SvlProcess();
    if (state == DWCState::Success) return SetStep(&JobNintendoLogin::PrepareSQLogin);
    WaitOrEnd(state, kNoConsole, DWC_SvlAbort);
}

void JobNintendoLogin::WaitOrEnd(DWCState state, qResult error, void (*abort)()) {
    const auto end = [&](qResult result) {
        abort();
        Complete(result);
    };
    if (state == DWCState::Error) return end(error);
    if (state == DWCState::Cancelled) return end(qResult::kOperationAborted);
    if (GetDeadline() < Time::GetTime()) return end(qResult::kTimeout);
    SetToWaiting(100);
}

// ---- The lobby

void JobNintendoLogin::PrepareSQLogin() {
    uint64_t userID = 0;
    if (!NWC24GetMyUserId(userID)) return Complete(kNoConsole); // without a password anybody could log in
    const NewAccount account{mUserName, Format("%llu", static_cast<unsigned long long>(userID)), 0x20,
                             "nobody@example.invalid"};
    const AnyObject token(NintendoToken::kType, NintendoToken{mToken.svltoken.c_str()});
    BackEndServices::GetCustomData() = token;
    BeginSQLogin(mUserName, account.mPassword, [lobby = mLobby, account, token](CallContext& call) {
        return AccountManagementClient::CustomCreateAccount(call, lobby, account, token, nullptr);
    });
}

} // namespace Nimbrel

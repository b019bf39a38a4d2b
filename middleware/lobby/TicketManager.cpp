#include "middleware/lobby/TicketManager.h"

#include "middleware/lobby/LobbyResult.h"
#include "middleware/lobby/ServiceJob.h"

namespace Nimbrel {

// ---- Logging in

class JobTicketManagerLogin : public ServiceJob {
public:
    JobTicketManagerLogin(TicketManager& manager, CallContext& call, const String& name,
                          const String& password, const AnyObject& customData, LoginAnswer& destination)
        : ServiceJob(call), mManager(&manager), mName(name), mPassword(password), mCustomData(customData),
          mDestination(destination) {
        SetStep(&JobTicketManagerLogin::InitiateLogin);
    }

private:
    void InitiateLogin() {
        if (!mManager->IsConnected()) return Complete(kAlreadyLoggedIn);
        mLogin.SetDeadline(mManager->mLoginDeadline);
        if (!CallLogin()) return Complete(qResult::kInitializationFailure);
        ResumeOnCallCompletion(mLogin, &JobTicketManagerLogin::ProcessLoginResult);
    }

    bool CallLogin() {
        using namespace TicketGrantingProtocol;
        const std::tuple results{&mAnswer.mResult, &mAnswer.mPrincipalID, &mResponse,
                                 &mAnswer.mConnectionData, &mAnswer.mMessage};
        ClientProtocol& protocol = *mManager->mProtocol;
        if (mCustomData.GetType().empty()) return protocol.Call(mLogin, kLogin, results, mName);
        return protocol.Call(mLogin, kLoginEx, results, mName, mCustomData);
    }

    void ProcessLoginResult() {
        if (mLogin.GetState() != CallContext::CallSuccess) return Complete(mLogin.GetOutcome());
        if (!mAnswer.mResult) return Deliver(CallContext::CallSuccess, mLogin.GetOutcome());
        SetStep(&JobTicketManagerLogin::DeriveKey);
    }

    void DeriveKey() {
        mDerivation.SetDeadline(mManager->mLoginDeadline);
        if (!MD5KeyDerivation::CreateKey(mDerivation, mAnswer.mPrincipalID, mPassword, mKey))
            return Complete(qResult::kUnknown);
        ResumeOnCallCompletion(mDerivation, &JobTicketManagerLogin::ValidateKey);
    }

    // Only who knows the password can read the response.
    void ValidateKey() {
        if (mDerivation.GetState() != CallContext::CallSuccess)
            return Deliver(mDerivation.GetState(), mDerivation.GetOutcome());
        mManager->mCipher.SetKey(mKey);
        Buffer content;
        const bool isRight = mManager->mCipher.Decrypt(mResponse, content);
        if (!isRight) mAnswer.mResult = kInvalidPassword;
        Deliver(CallContext::CallSuccess, isRight ? qResult(qResult::kSuccess) : kEncryptionFailure);
    }

    void Deliver(CallContext::State state, qResult outcome) {
        if (GetCall()) mDestination = mAnswer;
        Complete(state, outcome);
    }

    const Ref<TicketManager> mManager;
    const String mName, mPassword;
    const AnyObject mCustomData;
    LoginAnswer& mDestination;
    LoginAnswer mAnswer;
    Buffer mResponse;
    Key mKey;
    ProtocolCallContext mLogin;
    CallContext mDerivation;
};

bool TicketManager::Login(CallContext& call, const String& name, const String& password,
                          const AnyObject& customData, LoginAnswer& answer) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;
    mLoginDeadline = call.GetDeadline();
    Scheduler::GetInstance()->Queue(
        MakeRef<JobTicketManagerLogin>(*this, call, name, password, customData, answer));
    return true;
}

// ---- Tickets

class JobTicketManagerAcquireTicket : public ServiceJob {
public:
    JobTicketManagerAcquireTicket(TicketManager& manager, CallContext& call, uint32_t source, uint32_t target,
                                  Ref<Ticket>& destination)
        : ServiceJob(call), mManager(&manager), mSource(source), mTarget(target), mDestination(destination) {
        SetStep(&JobTicketManagerAcquireTicket::PrepareCall);
    }

private:
    void PrepareCall() {
        if (Ticket* known = mManager->FindTicket(mTarget)) return Deliver(known);
        if (!mManager->IsConnected()) return Complete(CallContext::CallFailure, qResult::kSuccess);
        mRequest.SetDeadline(mManager->GetDeadline());
        mManager->mProtocol->Call(mRequest, TicketGrantingProtocol::kRequestTicket, {&mResult, &mResponse},
                                  mSource, mTarget);
        ResumeOnCallCompletion(mRequest, &JobTicketManagerAcquireTicket::ProcessResponse);
    }

    void ProcessResponse() {
        const bool isGranted = mRequest.GetState() == CallContext::CallSuccess && mResult;
        const Ref<Ticket> ticket =
            isGranted ? Ticket::FromResponse(mResponse, mManager->mCipher, mSource, mTarget) : nullptr;
        if (!ticket) return Complete(CallContext::CallFailure, qResult::kSuccess);
        mManager->mTickets[mTarget] = ticket;
        Deliver(ticket);
    }

    void Deliver(Ref<Ticket> ticket) {
        if (GetCall()) mDestination = std::move(ticket);
        Complete(qResult::kSuccess);
    }

    const Ref<TicketManager> mManager;
    const uint32_t mSource, mTarget;
    Ref<Ticket>& mDestination;
    ProtocolCallContext mRequest;
    qResult mResult;
    Buffer mResponse;
};

bool TicketManager::AcquireTicket(CallContext& call, uint32_t source, uint32_t target, Ref<Ticket>& ticket) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!call.InitiateCall()) return false;
    call.SetDeadline(GetDeadline());
    ticket = nullptr;
    Scheduler::GetInstance()->Queue(
        MakeRef<JobTicketManagerAcquireTicket>(*this, call, source, target, ticket));
    return true;
}

// What the login has left of its time; afterwards each ticket has its own.
Time TicketManager::GetDeadline() const {
    constexpr int64_t kTimeout = 30'000;
    const Time now = Time::GetTime();
    return mLoginDeadline > now ? mLoginDeadline : now + kTimeout;
}

bool TicketManager::IsConnected() const {
    const EndPoint* connection = mProtocol->GetOutgoingConnection();
    return connection && connection->IsConnected();
}

Ticket* TicketManager::FindTicket(uint32_t target) const {
    const auto known = mTickets.find(target);
    return known != mTickets.end() ? known->second.Get() : nullptr;
}

void TicketManager::ReleaseTicket(Ref<Ticket> ticket) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto known = mTickets.find(ticket->GetTarget());
    ticket = nullptr;
    if (known != mTickets.end() && known->second->GetRefCount() == 1) mTickets.erase(known);
}

} // namespace Nimbrel

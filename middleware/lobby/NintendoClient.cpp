#include "middleware/lobby/NintendoClient.h"

#include "middleware/lobby/AuthenticationClient.h"
#include "middleware/lobby/GuestJob.h"
#include "middleware/lobby/JobNintendoLogin.h"
#include "middleware/lobby/NintendoManagementProtocol.h"
#include "middleware/lobby/StreamManager.h"

namespace Nimbrel {

// ---- Logging in

NintendoClient::~NintendoClient() {
    TerminateAndWait();
    GetCustomData() = {};
}

bool NintendoClient::HasPendingJobs() const {
    return BackEndServices::HasPendingJobs() || IsInProgress(mConsoleLoginJob) || IsInProgress(mRenameJob);
}

bool NintendoClient::Login(CallContext& call, const String& userName, const SandboxConnectionInfo& lobby,
                           Ref<Credentials>* credentials, String* message) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsInProgress(mConsoleLoginJob) || !call.InitiateCall()) return false;
    mConsoleLoginJob = MakeRef<JobNintendoLogin>(*this, call, userName, lobby, credentials, message);
    Scheduler::GetInstance()->Queue(mConsoleLoginJob);
    return true;
}

// ---- A new name

class JobNintendoUpdateNameByGuest : public GuestJob {
public:
    JobNintendoUpdateNameByGuest(CallContext& call, const SandboxConnectionInfo& lobby, const String& oldName,
                                 const String& newName)
        : GuestJob(call, lobby), mOldName(oldName), mNewName(newName) {}

private:
    void Work() override {
        mCall.SetDeadline(GetDeadline());
        GetAuthenticationClient().GetPID(mCall, mOldName, &mPrincipalID);
        ResumeOnCallCompletion(mCall, &JobNintendoUpdateNameByGuest::UpdateNameByGuest);
    }
    void UpdateNameByGuest() {
        if (mCall.GetState() != CallContext::CallSuccess) return EndWork(mCall.GetOutcome());
        mCall.Reset();
        mCall.SetDeadline(GetDeadline());
        mClient.Bind(GetCredentials());
        mClient.mProtocol->Call(mCall, NintendoManagementProtocol::kUpdateAccountNameByGuest, {},
                                mPrincipalID, mNewName);
        ResumeOnCallCompletion(mCall, &JobNintendoUpdateNameByGuest::ProcessUpdateNameByGuestResult);
    }
    void ProcessUpdateNameByGuestResult() { EndWork(mCall.GetOutcome()); }

    class ManagementClient : public ServiceClient {
    public:
        ManagementClient() : ServiceClient(14) {}
        bool RegisterProtocols() override { return RegisterProtocol(mProtocol); }
        const Ref<ClientProtocol> mProtocol = MakeProtocol(NintendoManagementProtocol::kID);
    };

    const String mOldName, mNewName;
    uint32_t mPrincipalID = 0;
    ManagementClient mClient;
    ProtocolCallContext mCall;
};

bool NintendoClient::UpdateAccountNameByGuest(CallContext& call, const SandboxConnectionInfo& lobby,
                                              const String& oldName, const String& newName) {
    if (IsInProgress(mRenameJob)) return false;
    const Ref<Job> job = GuestJob::Begin<JobNintendoUpdateNameByGuest>(call, lobby, oldName, newName);
    if (job) mRenameJob = job;
    return bool(job);
}

// ---- Friend keys

// The access key's checksum, folded to 32 bits.
static uint32_t GetMask() {
    const String& accessKey = StreamManager::GetSandboxAccessKey();
    Buffer digest(std::span(reinterpret_cast<const uint8_t*>(accessKey.data()), accessKey.size()));
    MD5Checksum md5;
    md5.ReduceChecksumLength(sizeof(uint32_t));
    md5.AppendChecksum(digest);
    uint32_t mask = 0;
    for (const uint8_t byte : digest.GetContent().last(sizeof mask)) mask = mask << 8 | byte;
    return mask;
}

static uint32_t EncryptPID(uint32_t principalID) { return principalID ^ GetMask(); } // and decrypts it again

// From 1 to 126.
static uint32_t CalculatePIDChecksum(uint32_t principalID) {
    constexpr uint32_t kMultiplier = 0x9E3779B1;
    uint32_t sum = 0;
    for (uint32_t rest = principalID * kMultiplier; rest; rest >>= 7) sum += rest & 0x7F;
    return sum % 127 ? sum % 127 : 1;
}

uint64_t NintendoClient::PrincipalIDToFriendKey(uint32_t principalID) {
    return uint64_t(CalculatePIDChecksum(principalID)) << 32 | EncryptPID(principalID);
}

uint32_t NintendoClient::FriendKeyToPrincipalID(uint64_t key) {
    const uint32_t principalID = EncryptPID(uint32_t(key));
    const bool isValid = principalID && CalculatePIDChecksum(principalID) == (key >> 32 & 0x7F);
    return isValid ? principalID : 0;
}

} // namespace Nimbrel

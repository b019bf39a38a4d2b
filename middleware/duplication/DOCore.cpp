#include "middleware/duplication/DOCore.h"

#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/MessageBundle.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/SafetyExecutive.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/duplication/StationManager.h"
#include "middleware/runtime/SystemError.h"
#include "middleware/transport/PRUDPStream.h"
#include "middleware/transport/SessionDiscoveryTable.h"

namespace Nimbrel {

static constexpr const char* kErrors[] = {
    "Operation invalid on a duplica",
    "Operation invalid on a duplication master",
    "Invalid property transition",
    "Callback not defined",
    "Duplicated object not found",
    "Method called with an invalid parameter",
    "Duplicated object cannot emmigrate",
    "Invalid duplicated object construction",
    "Duplicated object already published",
    "Missing dataset callback",
    "Some well known handles are not initialized ",
    "Invalid well known handle creation",
    "Mismatched duplicated object types",
    "Well known handle already created",
    "Duplicated object (generic) cannot publish",
    "Station not found",
    "Cluster redefinition",
    "Cluster join denied",
    "Cluster join failed (server did not respond)",
    "Mismatched barrier ID",
    "Barrier timeout",
    "Cluster not initialized",
    "Not a cluster master",
    "Invalid state transition",
    "Cluster already initialized",
    "Transport not found",
};
static const ErrorDescriptionTable gErrorTable(kErrors, 3);

// Stations share datagrams: packets wait for nothing but the end of the round.
static void EnableBundling() { Stream::GetSettings(Stream::kDO).bundling.Enable(0); }

DOCore::DOCore() {
    Station::SetLocalStation({});
    mSafetyExecutive = std::make_unique<SafetyExecutive>();
    mBundlingPolicy = std::make_unique<BundlingPolicy>();
    mStationManager = MakeRef<StationManager>();
    mDOSelections = std::make_unique<DOSelections>();
    mUserDOs = MakeRef<UserDOSubset>();
    EnableBundling();
    mStream = std::make_unique<PRUDPStream>(Stream::kDO);
    mProtocol = std::make_unique<ObjDupProtocol>();
    mConnectionManager = std::make_unique<StationConnectionManager>(*mProtocol);
    mConnectionManager->AttachStream(*mStream);
    mSessionDiscoveryTable = std::make_unique<SessionDiscoveryTable>();
    mStationManager->Initialize();
    mFaultState->Initialize();
}

DOCore::~DOCore() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsCorrupted()) mStationManager->SetState(SystemComponent::Faulty);
    mDOSelections->Clear(); // objects use all that follows
    mProtocol->GetCallRegister().CancelPendingCalls();
    mSessionDiscoveryTable = nullptr;
    mDOSelections = nullptr;
    mConnectionManager = nullptr;
    mStream = nullptr; // tells the protocol about the connections that it drops
    mProtocol = nullptr;
    mStationManager->ForgetJobs();
    mStationManager = nullptr;
}

void DOCore::QueuePeriodicJobs() { mProtocol->GetCallRegister().Start(); }
void DOCore::CancelPeriodicJobs() { mProtocol->GetCallRegister().CancelPeriodicJobs(); }

bool DOCore::HasStartedTermination() const {
    return mState->GetState() &
           (SystemComponent::Terminating | SystemComponent::Terminated | SystemComponent::Faulty);
}

void DOCore::TraceSystemState() const { mDOSelections->Trace(); }

} // namespace Nimbrel

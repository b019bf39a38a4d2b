#include "middleware/duplication/ProductFacade.h"

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DefaultCell.h"
#include "middleware/duplication/DuplicationSpaceTable.h"
#include "middleware/duplication/GlobalDiscovery.h"
#include "middleware/duplication/IDGenerator.h"
#include "middleware/duplication/JobTerminateDOCore.h"
#include "middleware/duplication/MessageBundle.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/PromotionReferee.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/SessionSpace.h"
#include "middleware/duplication/Station.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/runtime/Log.h"
#include "middleware/transport/SessionDiscoveryTable.h"

namespace Nimbrel {

// ---- The middleware's own classes

static DDLDeclarations gSessionClockClasses(true, 6, {{5, &SessionClock::kFace, &g_hdoSessionClock}});
static DDLDeclarations gDupSpaceClasses(true, 6, {{5, &DefaultCell::kFace}});
static DDLDeclarations gCoreClasses(true, 5,
                                    {{3, &IDGenerator::kFace},
                                     {4, &PromotionReferee::kFace, &g_hdoPromotionReferee},
                                     {0, &RootDO::kFace},
                                     {2, &Session::kFace, &g_hdoSession},
                                     {1, &Station::kFace}});

// ---- Fenlo

Fenlo::Fenlo(void (*registerClasses)()) {
    if (!mIsValid) return;
    ScopedCS lock(Scheduler::GlobalSystemLock());
    OutputFormat::s_pfResolvers[OutputFormat::kStationHandle] = [] {
        return Station::GetLocalStation().mValue;
    };
    OutputFormat::s_pfResolvers[OutputFormat::kContext] = InstanceControl::GetCurrentContext;
    LocalClock::SetStart(Time::GetTime());
    if (registerClasses) registerClasses();
    gSessionClockClasses.Register();
    gDupSpaceClasses.Register();
    gCoreClasses.Register();
    DDLDeclarations::LoadAll();

    mDOCore = std::make_unique<DOCore>();
    mDOCoreGroup = MakeRef<SystemComponentGroup>("DOCore");
    mDOCoreGroup->RegisterComponent(MakeRef<DupSpaceExtension>());
    if (!SessionSpace::s_bUseSessionSpace)
        mDOCoreGroup->RegisterComponent(MakeRef<GlobalDiscoveryExtension>());
    mDOCore->GetSessionComponents().RegisterComponent(MakeRef<SessionClockExtension>());
    SystemComponentGroup& components = Core::GetInstance()->GetSystemComponents();
    components.RegisterComponent(mDOCoreGroup);
    components.RegisterComponent(&mDOCore->GetSessionComponents());
    mDOCore->QueuePeriodicJobs();
    mDOCoreGroup->Initialize();

    Session::InitStaticSessionDescription();
    mLANDiscovery = std::make_unique<LANSessionDiscovery>();
    mDOCore->GetSessionDiscoveryTable().RegisterSessionDiscovery(*mLANDiscovery, false);
}

bool Fenlo::Terminate() {
    CallContext call;
    return Terminate(call) && call.Wait(Time::kForever) && call.GetState() == CallContext::CallSuccess;
}

// What remains once the station has left, or has to go without leaving.
void Fenlo::TearDown() {
    mLANDiscovery = nullptr;
    SystemComponentGroup& components = Core::GetInstance()->GetSystemComponents();
    components.UnregisterComponent(*mDOCoreGroup);
    components.UnregisterComponent(mDOCore->GetSessionComponents());
    mDOCore->GetProtocol().StopToListen();
    mDOCore = nullptr;
    mDOCoreGroup = nullptr;
    DDLDeclarations::UnloadAll();
    Station::SetLocalStation({});
    constexpr int kMostSteps = 10; // the other components serve whoever comes next
    for (int i = 0; i < kMostSteps && components.Initialize() != SystemComponent::Ready; i++) {
    }
}

// ---- Leaving

class JobTerminateFacade : public StepSequenceJob {
public:
    JobTerminateFacade(Fenlo& facade, uint32_t call) : mFacade(facade), mCallID(call) {
        SetStep(&JobTerminateFacade::TerminateSessionGroup);
    }

    // Its jobs would otherwise take down whatever comes next.
    void Abort() {
        Scheduler& scheduler = *Scheduler::GetInstance();
        scheduler.Cancel(*this);
        if (mCoreJob) scheduler.Cancel(*mCoreJob);
        scheduler.SetSkipWait(false);
        if (CallContext* call = GetCall()) call->SignalFailure(qResult::kOperationAborted);
    }

private:
    static constexpr int32_t kPeriod = 50;

    void TerminateSessionGroup() {
        TerminateComponent(mFacade.mDOCore->GetSessionComponents(),
                           &JobTerminateFacade::TerminateDOCoreGroup);
    }
    void TerminateDOCoreGroup() {
        TerminateComponent(*mFacade.mDOCoreGroup, &JobTerminateFacade::ClearTheStore);
    }
    void ClearTheStore() {
        mCoreJob = MakeRef<JobTerminateDOCore>();
        Scheduler::GetInstance()->Queue(mCoreJob);
        SetStep(&JobTerminateFacade::WaitForClearStore);
    }
    void WaitForClearStore() {
        if (mCoreJob->GetState() != Complete) return SetToWaiting(kPeriod);
        mFacade.mDOCore->GetProtocol().StopToListen();
        SetStep(&JobTerminateFacade::CompleteAllJobs);
    }
    // Jobs that others run for the same instance go on, and must not keep this one from ending.
    void CompleteAllJobs() {
        Core::GetInstance()->GetSystemComponents().Terminate();
        Scheduler::GetInstance()->SetSkipWait(true);
        SetStep(&JobTerminateFacade::WaitForJobsTermination);
    }
    void WaitForJobsTermination() {
        constexpr uint32_t kLongestWait = 10'000;
        Scheduler& scheduler = *Scheduler::GetInstance();
        const bool goesOn = !mFacade.mDOCore->IsCorrupted() && GetStepDuration() < kLongestWait;
        if (scheduler.GetTotalQueueSize() > 0 && goesOn) return SetToWaiting(kPeriod);
        scheduler.SetSkipWait(false);
        SetStep(&JobTerminateFacade::TerminateStationConnectionManager);
    }
    void TerminateStationConnectionManager() {
        constexpr uint32_t kLongestWait = 10'000;
        StationConnectionManager& connections = mFacade.mDOCore->GetConnectionManager();
        connections.Terminate();
        if (!connections.IsTerminated() && GetStepDuration() < kLongestWait) return SetToWaiting(kPeriod);
        mFacade.TearDown();
        mFacade.mTerminationJob = nullptr;
        SetToComplete();
        if (CallContext* call = GetCall()) call->SignalSuccess();
    }

    CallContext* GetCall() const { return CallContextRegister::GetInstance()->GetCallContext(mCallID); }

    Fenlo& mFacade;
    const uint32_t mCallID;
    Ref<JobTerminateDOCore> mCoreJob;
};

bool Fenlo::Terminate(CallContext& call) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mIsTerminating || !call.InitiateCall()) return false;
    mIsTerminating = true;
    if (!mIsValid) {
        call.SignalSuccess();
        return true;
    }
    mDOCore->GetConnectionManager().DenyIncomingConnectionsFromNewStation();
    mLANDiscovery = nullptr;
    mDOCore->GetBundlingPolicy().Disable();
    mDOCore->CancelPeriodicJobs();
    mTerminationJob = MakeRef<JobTerminateFacade>(*this, call.GetIdentifier());
    Scheduler::GetInstance()->Queue(mTerminationJob);
    return true;
}

Fenlo::~Fenlo() {
    if (!mIsValid) return;
    if (!mIsTerminating) Terminate();
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mDOCore) return;
    mTerminationJob->Abort();
    mDOCore->SetToCorruptedState();
    TearDown();
}

} // namespace Nimbrel

#include "middleware/duplication/Session.h"

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/IDGenerator.h"
#include "middleware/duplication/JobJoinSession.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/ProcessAuthentication.h"
#include "middleware/duplication/ProductInfo.h"
#include "middleware/duplication/PromotionReferee.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/SystemError.h"

#include <algorithm>
#include <random>

namespace Nimbrel {

DOHandle g_hdoSession;

const DOFace Session::kFace = {
    .mName = "Session",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<Session>,
    .mTraits = DOFace::kGlobal | DOFace::kBootstrap,
    .mDataSets = {DataSet<&Session::mDescription>("SharedSessionDescription"),
                  DataSet<&Session::mInfo>("SessionInfo"), DataSet<&Session::mState>("SessionState"),
                  DataSet<&Session::mUserDefinedState>("UserDefinedState")},
    .mMethods = {Remote<&Session::RetrieveURLs>("RetrieveURLs"),
                 Remote<&Session::SynchronizeTermination>("SynchronizeTermination",
                                                          {kNamedStation, kOnMaster})},
};

Session* Session::GetInstance() { return Find<Session>(g_hdoSession); }

Session::Role Session::GetRole() {
    const Session* session = GetInstance();
    if (!session) return kNone;
    return session->IsADuplicationMaster() ? kMaster : kDuplica;
}

// ---- What this station remembers of sessions

static PseudoGlobalVariable<Time> gPromotionTime;
static PseudoGlobalVariable<Session::SystemState> gPersistantState{Session::kRunning};
static PseudoGlobalVariable<qVector<void (*)()>> gFactories;

Time Session::GetPromotionTime() { return *gPromotionTime; }
Session::SystemState Session::GetPersistantState() { return *gPersistantState; }
void Session::RegisterWellKnownDOsFactory(void (*factory)()) { gFactories->push_back(factory); }
void Session::UnregisterWellKnownDOsFactory(void (*factory)()) { std::erase(*gFactories, factory); }

// ---- Coming in

bool Session::JoinSessionImpl(CallContext& call, std::span<const StationURL> urls) {
    return JobJoinSession::Start(call, urls);
}
bool Session::JoinSessionImpl(std::span<const StationURL> urls) { return JobJoinSession::JoinAndWait(urls); }

static bool Listen() {
    ObjDupProtocol& protocol = *ObjDupProtocol::GetInstance();
    return Session::s_bUseDynamicPort ? protocol.ListenOnAnyPort() : protocol.ListenOnWellKnown();
}

bool Session::CreateSession(const char* name, bool listen) {
    constexpr uint32_t kMissingWellKnown = 0xE003000A;
    DOCore* core = DOCore::GetInstance();
    if (!core) return false;
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const auto fail = [&] {
        if (Session* session = GetInstance()) session->SetSystemState(kTerminating);
        core->GetProtocol().StopToListen();
        return false;
    };
    if (listen && !Listen()) return fail();
    *gPersistantState = kRunning;
    *gPromotionTime = Time();
    Station::SetLocalStation(Station::ConvertIDToDOHandle(1));

    auto* session = static_cast<Session*>(CreateWellKnown(g_hdoSession));
    if (!session) return fail();
    session->mInfo.mName = name ? name : "";
    session->mInfo.mSessionID = std::random_device()();
    if (!session->Publish()) return fail();
    DuplicatedObject* referee = CreateWellKnown(g_hdoPromotionReferee);
    if (!referee || !referee->Publish()) return fail();
    for (const auto factory : qVector<void (*)()>(*gFactories)) factory();
    if (!WKHandle::AllInDOS()) {
        SystemError::SignalError(kMissingWellKnown);
        return fail();
    }
    if (!CompleteCreation()) return fail();

    IDGenerator::CreateAll();
    Station::GetLocalInstance()->SetState(Station::kParticipating);
    Station::GetLocalInstance()->SetURLsInitialized();
    core->SetToReadyState();
    session->InitSessionDescription(listen);
    core->GetSessionDiscoveryTable().Create();
    session->UpdateSessionDiscoverySessionDescription();
    core->GetSessionComponents().Initialize();
    return true;
}

// This station's own object, which those made before it belong to.
bool Session::CompleteCreation() {
    Station* station = Create<Station>();
    if (!station) return false;
    station->InitIdentification(DOCore::GetInstance()->GetLocalIdentification());
    station->SetState(Station::kCreatingSession);
    station->InitLocalStationInfo();
    if (!station->Publish()) return false;
    DOSelections::ForEach<RootDO>([](RootDO& object) { object.AcquireReferenceToMaster(); });
    return true;
}

// ---- What all stations know of it

void Session::SetSystemState(SystemState state) {
    *gPersistantState = state;
    mState.mState = state;
    Update(mState);
}

// ---- Called by other stations

qVector<StationURL> Session::RetrieveURLs(StationHandle handle) {
    const Station* station = Station::Find(handle);
    return station ? station->GetStationURLs() : qVector<StationURL>();
}

static bool IsPresent(DOHandle station) { return station && Station::Find(station); }

// Stations leave one after the other, so that what each hands over finds somebody who stays. The master goes
// last.
bool Session::SynchronizeTermination(StationHandle station) {
    if (MigrationInProgress() || IsPresent(mDepartingMaster) || IsPresent(mTerminatingMaster)) return false;
    mDepartingMaster = mTerminatingMaster = {};

    auto* referee = Find<PromotionReferee>(g_hdoPromotionReferee);
    if (!referee) return true;
    if (referee->GetMasterStation() == station && referee->ElectionIsInProgress()) return false;
    if (station != GetMasterStation()) {
        mMayTerminate.push_back(station);
        return true;
    }
    std::erase_if(mMayTerminate, [](DOHandle other) { return !IsPresent(other); });
    if (!mMayTerminate.empty()) return false;
    mTerminatingMaster = station;
    return true;
}

// ---- How others on the local network find it

static SessionDiscoveryTable& DiscoveryTable() { return DOCore::GetInstance()->GetSessionDiscoveryTable(); }

SessionDescription& Session::GetLocalSessionDescription() {
    return DiscoveryTable().GetLocalSessionDescription();
}

void Session::InitStaticSessionDescription() {
    SessionDescription& description = GetLocalSessionDescription();
    const char* title = ProcessAuthentication::GetTitle();
    const ProductInfo* product = ProductInfo::FindAnyInstance();
    description.applicationTitle = title ? SessionDescription::Text(title) : std::nullopt;
    description.version = product ? product->GetVersion() : 0;
    description.build = product ? product->GetBuild() : 0;
}

void Session::InitSessionDescription(bool withURL) {
    InitStaticSessionDescription();
    SessionDescription& description = GetLocalSessionDescription();
    description.sessionName = GetName();
    description.sessionID = GetSessionID();
    const Station* master = Station::Find(GetMasterStation());
    if (!withURL || !master || master->GetStationURLs().empty()) return;
    StationURL url = master->GetStationURLs().front();
    const uint16_t port = ObjDupProtocol::GetInstance()->GetListeningPort();
    if (IsADuplicationMaster() && port) url.SetPortNumber(port);
    if (url.IsValid()) description.stationURL = url.GetURL();
}

void Session::UpdateSessionDiscoverySessionDescription() {
    GetLocalSessionDescription().sessionID = GetSessionID();
    PullSharedSessionDescription();
    Update(mDescription);
}

void Session::PullSharedSessionDescription() {
    const SessionDescription& local = GetLocalSessionDescription();
    mDescription.mAttributes = local.StreamAttributesOut(1023);
    mDescription.mDiscoveryContext = local.discoveryContext.value_or("");
    mDescription.mDiscoveryType = local.discoveryType.value_or("");
}

void Session::PushSharedSessionDescription() const {
    SessionDescription& local = GetLocalSessionDescription();
    local.StreamAttributesIn(mDescription.mAttributes.mText);
    local.discoveryType = mDescription.mDiscoveryType.mText;
    local.discoveryContext = mDescription.mDiscoveryContext.mText;
}

// ---- Its operations

void Session::OperationBegin(DOOperation& operation) {
    if (operation.GetType() == DOOperation::kAddToStore && IsADuplicationMaster())
        PullSharedSessionDescription();
    if (operation.GetType() != DOOperation::kChangeMasterStation || IsADuplicationMaster()) return;
    const Station* master = Station::Find(GetMasterStation());
    if (master && master->IsGone()) mDepartingMaster = GetMasterStation();
}

void Session::OperationEnd(DOOperation& operation) {
    SessionDiscoveryTable& table = DiscoveryTable();
    const bool isMaster = IsADuplicationMaster();
    switch (operation.GetType()) {
    case DOOperation::kUpdateDataSet:
        if (operation.CallsBackOnDataSet(1)) PushSharedSessionDescription();
        if (operation.CallsBackOnDataSet(3)) *gPersistantState = GetSystemState();
        return;
    case DOOperation::kAddToStore:
        if (!isMaster) PushSharedSessionDescription();
        *gPersistantState = GetSystemState();
        table.SetInSession(true);
        InitSessionDescription(true);
        GetLocalSessionDescription().updateCallback = [] {
            if (GetRole() == kMaster) GetInstance()->UpdateSessionDiscoverySessionDescription();
        };
        break;
    case DOOperation::kChangeMasterStation:
        InitSessionDescription(true);
        if (isMaster && !table.IsMaster()) {
            *gPromotionTime = Time::GetTime();
            table.UpdateDescription();
        }
        break;
    default:
        return;
    }
    table.SetMaster(isMaster);
}

} // namespace Nimbrel

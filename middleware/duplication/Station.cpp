#include "middleware/duplication/Station.h"

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/JobListenOnWellKnown.h"
#include "middleware/duplication/JobProcessFault.h"
#include "middleware/duplication/MessageBundle.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/PromotionReferee.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionOperation.h"
#include "middleware/duplication/StationConnectionManager.h"
#include "middleware/duplication/StationManager.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemError.h"
#include "middleware/transport/RootTransport.h"
#include "middleware/transport/Router.h"
#include "middleware/transport/TransportAdapter.h"

#include <algorithm>

namespace Nimbrel {

const DOFace Station::kFace = {
    .mName = "Station",
    .mParent = &RootDO::kFace,
    .mCreate = DOFace::New<Station>,
    .mTraits = DOFace::kBootstrap | DOFace::kRecovers, // others learn of it from the session's master
    .mDataSets = {DataSet<&Station::mConnectionInfo>("ConnectionInfo"),
                  DataSet<&Station::mIdentification>("StationIdentification", kConstant),
                  DataSet<&Station::mInfo>("StationInfo"), DataSet<&Station::mState>("StationState")},
    .mMethods = {Remote<&Station::SignalAsFaulty>("SignalAsFaulty", {kSessionMaster})},
};

Station::Station() = default;

// Nobody can be connected to it again.
Station::~Station() {
    JobListenOnWellKnown::Activate();
    StationManager* manager = StationManager::GetInstance();
    if (manager && !IsLocal() && IsGone()) manager->AddDeadStation(GetHandle());
}

// ---- Who is who

static PseudoGlobalVariable<DOHandle> gLocalStation;

DOHandle Station::GetLocalStation() { return *gLocalStation; }
void Station::SetLocalStation(DOHandle station) { *gLocalStation = station; }
Station* Station::GetLocalInstance() { return Find(GetLocalStation()); }

Station* Station::Find(DOHandle station) {
    if (station.GetDOClassID() != StationHandle::kClassID) return nullptr;
    return static_cast<Station*>(DuplicatedObject::Find(station));
}

void Station::ForEach(const std::function<void(Station&)>& work) { DOSelections::ForEach<Station>(work); }

// ---- Its place in the session

bool Station::ValidateTransition(_State from, _State to) {
    constexpr std::pair<_State, _State> kAllowed[] = {
        {kJoining, kParticipating}, {kJoining, kFailed},       {kCreatingSession, kParticipating},
        {kParticipating, kLeaving}, {kParticipating, kFailed}, {kLeaving, kFailed},
    };
    return from == kNone || from == to ||
           std::ranges::find(kAllowed, std::pair(from, to)) != std::end(kAllowed);
}

void Station::SetState(_State state) {
    mState.mState = state;
    if (state == kParticipating) DOCore::GetInstance()->GetJoinState().Initialize();
    if (!IsADuplica()) Update(mState);
}

bool Station::DiscoversGlobalObject(const DuplicatedObject& object) const {
    if (GetState() == kParticipating) return true;
    return GetState() == kJoining && (object.IsWellKnown() || object.IsABootstrapDO());
}

// ---- What is known of it

void Station::InitLocalStationInfo() {
    const qVector<StationURL> adapterURLs = TransportAdapter::GetRegistered().GetLocalURLs();
    if (!adapterURLs.empty())
        mInfo.mMachineUID = TransportAdapter::GetRegistered().GetUniqueMachineID(adapterURLs.front());

    if (StationConnectionManager::s_Topology == StationConnectionManager::kStar && GetStationID() != 1)
        return;
    const qVector<StationURL> urls = Network::GetInstance()->GetLocalURLs();
    if (!urls.empty() && urls.front().GetType() & StationURL::kPublic)
        mConnectionInfo.SetURL(0, urls.front().GetURL().c_str());
    for (const StationURL& url : urls) mConnectionInfo.AddURL(url);
}

void Station::SetURLsInitialized() {
    mConnectionInfo.mURLInitialized = true;
    Update(mConnectionInfo);
}

void Station::RenewURLs() {
    mConnectionInfo.mStationURLs = {};
    InitLocalStationInfo();
    Update(mConnectionInfo);
}

qVector<StationURL> Station::GetStationURLs() const {
    qVector<StationURL> urls;
    for (const String& url : mConnectionInfo.mStationURLs) {
        if (url.empty()) break;
        urls.push_back(StationURL::FromStation(url));
    }
    return urls;
}

// ---- The connection to it

void Station::SetConnection(EndPoint* endPoint) { mEndPoint = endPoint; }

Ref<EndPoint> Station::ReleaseConnection() {
    FlushBundle(true);
    return std::exchange(mEndPoint, nullptr);
}

bool Station::IsConnected() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mEndPoint && mEndPoint->IsConnected();
}

bool Station::IsFaulty() const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return mEndPoint && mEndPoint->IsFaulty();
}

bool Station::Send(Message& message, uint32_t flags) {
    if (!HoldsMainReference()) return false;
    if (!IsLocal()) return bool(SendRemoteMessage(message, flags));
    ObjDupProtocol::GetInstance()->QueueMessageFromLocalStation(message);
    return true;
}

qResult Station::SendRemoteMessage(Message& message, uint32_t flags) {
    if (!IsConnected()) return qResult::kUnknown;
    ObjDupProtocol& protocol = *ObjDupProtocol::GetInstance();
    const BundlingPolicy& policy = *BundlingPolicy::GetInstance();
    if (!policy.IsEnabled()) return protocol.Send(*mEndPoint, message, flags);

    const bool isReliable = flags & EndPoint::kReliable || policy.FlagIsSet(BundlingPolicy::kSharesReliable);
    MessageBundle& bundle = isReliable ? mReliableBundle : mOtherBundle;
    if (bundle.MustFlushBefore(message, flags)) FlushBundle(true);
    if (flags & EndPoint::kSendNow) return protocol.Send(*mEndPoint, message, flags);
    bundle.Add(message, flags);
    return bundle.MustFlushNow() ? FlushBundle(true) : qResult::kSuccess;
}

static void FlushStream() {
    StreamBundling& bundling = Stream::GetSettings(Stream::kDO).bundling;
    if (bundling.IsEnabled()) bundling.Flush();
}

qResult Station::FlushBundle(bool flushStream) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!IsConnected()) return qResult::kUnknown;
    qResult result = mOtherBundle.Send(*mEndPoint);
    if (result) result = mReliableBundle.Send(*mEndPoint);
    if (flushStream) FlushStream();
    return result;
}

void Station::FlushAllBundles() {
    ForEach([](Station& station) { station.FlushBundle(false); });
    FlushStream();
}

// ---- Its failure

static constexpr uint32_t kStateIsFailed = 4; // the reasons of a fault
static constexpr uint32_t kSignalled = 5;

bool Station::SignalFault(bool now) {
    const Ref<EndPoint> endPoint = mEndPoint;
    if (endPoint) endPoint->SignalFaultEvent(kSignalled, now);
    return bool(endPoint);
}

void Station::SignalAsFaulty(uint32_t reason) {
    const Ref<EndPoint> endPoint = mEndPoint;
    if (endPoint) endPoint->SignalFaultEvent(reason, false);
}

bool Station::TestAndSetFaultFlag() {
    CallRegister::GetInstance()->QueueCancelCallToStation(GetHandle());
    PromotionReferee::ProcessLeavingStation(GetHandle());
    return mFaultFlag.exchange(true);
}

void Station::ReleaseSystemReferences() {
    CallRegister::GetInstance()->QueueCancelCallToStation(GetHandle());
    PromotionReferee::ProcessLeavingStation(GetHandle());
    RemoveAllDuplicasOnLeavingStation(GetHandle());
    StationManager& manager = *StationManager::GetInstance();
    if (manager.GetInitialStation() == GetHandle()) manager.ClearInitialEndPoint();
}

void Station::InitiateFaultProcessingForStation(DOHandle station, uint32_t reason) {
    const Session* session = Session::GetInstance();
    const bool isSessionMaster = session && session->GetMasterStation() == station;
    if (StationConnectionManager::s_Topology != StationConnectionManager::kMesh && isSessionMaster)
        RootTransport::GetInstance()->GetRouter().EnableRouting(false);
    if (isSessionMaster) StationManager::GetInstance()->ConnectRecordedStations();

    if (Session::s_bMasterSignalsFaultsToAll) {
        Station* faulty = Find(station);
        if (Session::GetRole() == Session::kMaster && faulty) faulty->TellAllThatItIsFaulty(reason);
        if (isSessionMaster) {
            ForEach([station](Station& other) {
                if (other.IsAPeer() && other.GetHandle() != station) other.SignalFault(false);
            });
        }
    }
    JobProcessFault::Start(station);
}

void Station::TellAllThatItIsFaulty(uint32_t reason) {
    const auto call = MakeRef<RMCContext>();
    call->SetFlag(DOCallContext::kOneWay | DOCallContext::kToAllStations);
    Call<&Station::SignalAsFaulty>(*call, nullptr, reason);
}

// ---- Its operations

// One that has gone gets no duplicas any more, and does not come back.
bool Station::ValidOperation(const DOOperation& operation) {
    const bool comesBack = operation.GetType() == DOOperation::kAddToStore;
    const bool getsDuplicas = operation.GetType() == DOOperation::kChangeDupSet &&
                              static_cast<const ChangeDupSetOperation&>(operation).mAdds;
    if (!IsGone() || !(comesBack || getsDuplicas)) return RootDO::ValidOperation(operation);
    SystemError::SignalError(SystemError::kInvalidOperation);
    return false;
}

void Station::OperationBegin(DOOperation& operation) {
    if (operation.GetType() == DOOperation::kUpdateDataSet) mPreviousState = GetState();
    if (operation.GetType() == DOOperation::kRemoveFromStore) mWasOrphan = IsOrphan();
}

void Station::OperationEnd(DOOperation& operation) {
    switch (operation.GetType()) {
    case DOOperation::kUpdateDataSet:
        return StateIsUpdated();
    case DOOperation::kFaultRecovery:
        if (!IsADuplicationMaster()) return;
        SetState(kFailed);
        DeleteMainRef();
        return;
    case DOOperation::kChangeMasterStation: // it has come home
        if (IsLocal() && IsADuplicationMaster()) InitLocalStationInfo();
        return;
    case DOOperation::kRemoveFromStore:
        return Leave();
    default:
        return;
    }
}

void Station::StateIsUpdated() {
    if (!ValidateTransition(mPreviousState, GetState())) mState.mState = mPreviousState;
    if (GetState() == kFailed && mPreviousState != kFailed)
        InitiateFaultProcessingForStation(GetHandle(), kStateIsFailed);
}

void Station::Leave() {
    if (mWasOrphan && IsADuplica() && !IsGone()) SetState(kLeaving);
    std::optional<LeaveSessionOperation> departure;
    if (IsADuplicationMaster()) departure.emplace(GetHandle());
    if (departure) departure->Begin();
    if (IsAPeer()) StationManager::GetInstance()->DisconnectStation(*this);
    if (departure) departure->End();
}

} // namespace Nimbrel

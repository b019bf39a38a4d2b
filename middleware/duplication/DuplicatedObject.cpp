#include "middleware/duplication/DuplicatedObject.h"

#include "middleware/duplication/CallMethodOperation.h"
#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/DOSelections.h"
#include "middleware/duplication/FetchContext.h"
#include "middleware/duplication/IDGenerator.h"
#include "middleware/duplication/JobConnectStation.h"
#include "middleware/duplication/MigrationContext.h"
#include "middleware/duplication/MulticastInterface.h"
#include "middleware/duplication/ObjDupProtocol.h"
#include "middleware/duplication/SafetyExecutive.h"
#include "middleware/duplication/Session.h"
#include "middleware/duplication/SessionClock.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/SystemError.h"

namespace Nimbrel {

static constexpr uint32_t kInvalidOnDuplica = 0xE0030000;
static constexpr uint32_t kInvalidOnMaster = 0xE0030001;
static constexpr uint32_t kCannotEmigrate = 0xE0030006;
static constexpr uint32_t kAlreadyPublished = 0xE0030008;
static constexpr uint32_t kWellKnownExists = 0xE003000D;
static constexpr uint32_t kNoSession = 0xE0030015;

// When an operation's callbacks are called, beside the object's own steps.
static constexpr OperationManager::Moment kBeforeBegin{-1024, -513}, kBeforeExecution{-511, -1},
    kAfterExecution{1, 511}, kAfterEnd{513, 1024};

static bool Refuse(uint32_t error) {
    SystemError::SignalError(error);
    return false;
}

// ---- Roles

DuplicatedObject::DuplicatedObject() { Start(&DuplicatedObject::InitialState); }

DuplicatedObject::~DuplicatedObject() {
    if (DOSelections* selections = DOSelections::GetInstance()) selections->Remove(*this);
}

DuplicatedObject* DuplicatedObject::Find(DOHandle object) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const DOSelections* selections = DOSelections::GetInstance();
    return selections && object ? selections->Find(object) : nullptr;
}

bool DuplicatedObject::IsWellKnown() const { return WKHandle::IsAWKHandle(mHandle); }

bool DuplicatedObject::IsADuplicationMaster() const {
    const DOHandle local = Station::GetLocalStation();
    return mMaster.mStation && (!local || mMaster.mStation == local);
}

// A station does not keep itself in use.
void DuplicatedObject::SetMaster(const MasterStationRef& master) {
    mMaster = master;
    mLastTaken = master.mClock;
    mMasterObject = nullptr;
    AcquireReferenceToMaster();
}

void DuplicatedObject::AcquireReferenceToMaster() {
    if (!mMasterObject && mMaster.mStation != mHandle) mMasterObject = Find(mMaster.mStation);
}

// ---- Creation

DuplicatedObject* DuplicatedObject::CreateDuplica(DOHandle handle, const MasterStationRef& master) {
    const DOFace& face = *DOFace::Find(handle.GetDOClassID());
    DuplicatedObject* object = face.mCreate();
    object->mFace = &face;
    object->mHandle = handle;
    object->SetMaster(master);
    return object;
}

DuplicatedObject* DuplicatedObject::CreateMaster(DOHandle handle, DOHandle master) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (handle.GetDOID() && Find(handle)) return nullptr;
    DuplicatedObject* object = CreateDuplica(handle, {});
    CreateMasterOperation creation(handle, master);
    object->ExecuteOperation(creation);
    return object;
}

DuplicatedObject* DuplicatedObject::Create(uint32_t classID, uint32_t timeout) {
    if (Session::GetRole() == Session::kNone) return CreateMaster(DOHandle::Of(classID, 0), {});
    const uint32_t id = IDGenerator::GenerateObjectID(classID, timeout);
    if (id) return CreateMaster(DOHandle::Of(classID, id), Station::GetLocalStation());
    SystemError::SignalError(SystemError::kTimeout);
    return nullptr;
}

DuplicatedObject* DuplicatedObject::CreateWellKnown(DOHandle handle) {
    DuplicatedObject* object = CreateMaster(handle, Station::ConvertIDToDOHandle(1));
    if (!object) SystemError::SignalError(kWellKnownExists);
    return object;
}

bool DuplicatedObject::Publish(uint32_t timeout) {
    const uint32_t id =
        mHandle.GetDOID() ? 0 : IDGenerator::GenerateObjectID(mHandle.GetDOClassID(), timeout);
    if (!mHandle.GetDOID() && !id) return Refuse(SystemError::kTimeout);

    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mHoldsMainReference) return Refuse(SystemError::kInvalidOperation);
    if (!IsWellKnown() && Session::GetRole() == Session::kNone) return Refuse(kNoSession);
    if (mHasBeenStored) return Refuse(kAlreadyPublished);
    if (id) {
        mHandle = DOHandle::Of(mHandle.GetDOClassID(), id);
        SetMaster({Station::GetLocalStation()});
        DOSelections::GetInstance()->Add(*this);
    }
    AddToStoreOperation addition({}, mHandle, true, nullptr);
    return ExecuteOperation(addition);
}

bool DuplicatedObject::AddToStoreAsDuplica(DOHandle origin, Message* datasets) {
    AddToStoreOperation addition(origin, mHandle, false, datasets);
    return ExecuteOperation(addition);
}

// ---- Deletion

void DuplicatedObject::AcquireMainReference() {
    AcquireRef();
    mHoldsMainReference = true;
}

void DuplicatedObject::ReleaseMainReference() {
    mHoldsMainReference = false;
    ReleaseRef();
}

bool DuplicatedObject::RemoveFromStore(DOHandle origin, bool deleteDuplicas) {
    RemoveFromStoreOperation removal(origin, mHandle, deleteDuplicas);
    return ExecuteOperation(removal);
}

bool DuplicatedObject::DeleteMainRef() {
    return IsADuplica() ? Refuse(kInvalidOnDuplica) : DeleteDuplicaMainRef();
}

bool DuplicatedObject::DeleteDuplicaMainRef() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (!mHoldsMainReference) return true;
    if (mHasBeenStored) return RemoveFromStore({}, true);
    ReleaseMainReference();
    return true;
}

bool DuplicatedObject::UndeleteMainRef() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (mHoldsMainReference) return false;
    if (mHasBeenStored) return AddToStoreAsDuplica(Station::GetLocalStation(), nullptr);
    AcquireMainReference();
    return true;
}

// ---- Operations

bool DuplicatedObject::ValidOperation(const DOOperation& operation) {
    if (!DOCore::GetInstance()->HasStartedTermination()) return true;
    const uint32_t type = operation.GetType();
    const bool isPromotion = type == DOOperation::kChangeMasterStation &&
                             static_cast<const ChangeMasterStationOperation&>(operation).IsAPromotion();
    const bool brings =
        type == DOOperation::kFaultRecovery || type == DOOperation::kAddToStore || isPromotion;
    return !brings || Refuse(SystemError::kInvalidOperation);
}

bool DuplicatedObject::ExecuteOperation(DOOperation& operation) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const Ref<DuplicatedObject> alive = this;
    DOCore& core = *DOCore::GetInstance();
    const bool isSafe = core.GetSafetyExecutive().CheckOperationValidity(operation, operation.IsLocal());
    if (!isSafe) SystemError::SignalError(SystemError::kAccessDenied);
    if (!isSafe || !ValidOperation(operation)) {
        if (operation.GetType() == DOOperation::kAddToStore)
            core.GetProtocol().GetCallRegister().SignalRelevantFetchContextes(
                mHandle, DOCallContext::ErrorAccessDenied);
        return false;
    }
    if (const DOHandle station = operation.GetImplicitStationConnection()) {
        StationManager& stations = core.GetStationManager();
        const StationManager::Connection connection = stations.ConnectStation(station);
        if (connection == StationManager::kImpossible) return false;
        if (connection == StationManager::kUnderWay) {
            stations.GetLatestConnectionJob(station)->QueueOperation(operation.Clone());
            return true;
        }
    }
    OperationManager& manager = core.GetOperationManager();
    manager.Push(operation);
    manager.InvokeCallbacks(kBeforeBegin, operation);
    OperationBegin(operation);
    manager.InvokeCallbacks(kBeforeExecution, operation);
    ExecuteOperationImpl(operation);
    const bool result = operation.GetType() != DOOperation::kFaultRecovery ||
                        FaultRecoveryImpl(static_cast<const FaultRecoveryOperation&>(operation));
    manager.InvokeCallbacks(kAfterExecution, operation);
    OperationEnd(operation);
    manager.InvokeCallbacks(kAfterEnd, operation);
    manager.Pop();
    return result;
}

void DuplicatedObject::ExecuteOperationImpl(DOOperation& operation) {
    DOOperation* const outer = std::exchange(mOperation, &operation);
    DispatchEvent(operation);
    mOperation = outer;
}

void DuplicatedObject::ExecAddToStore(const AddToStoreOperation& addition) {
    if (addition.mDataSets) mFace->GetDataSets(this, *addition.mDataSets);
    if (!addition.mAsMaster) Refresh();
    if (mHoldsMainReference) {
        DOSelections::GetInstance()->Add(*this);
        if (!mHasBeenStored) InitDO();
    } else {
        AcquireMainReference();
    }
    mHasBeenStored = true;
    if (!addition.mAsMaster && addition.mDataSets)
        CallRegister::GetInstance()->SignalRelevantFetchContextes(mHandle, DOCallContext::Success);
}

void DuplicatedObject::ExecRemoveFromStore(const RemoveFromStoreOperation& removal) {
    if (removal.mDeleteDuplicas) {
        const Session* session = Session::GetInstance();
        if (session && session->GetSystemState() != Session::kTerminating) {
            Message deletion = CreateMessage(DeleteMsg{mHandle});
            SendToAllDuplicas(deletion, EndPoint::kReliable);
        }
        mDuplicationSet.clear();
    }
    ReleaseMainReference();
}

// ---- The states

StateMachine::State DuplicatedObject::ValidState(const QEvent& event) {
    if (event.GetSignal() < kFirstSignal) return &DuplicatedObject::TopState;
    return StateTransition(&DuplicatedObject::InvalidState); // nobody below knew the operation
}

StateMachine::State DuplicatedObject::InvalidState(const QEvent&) { return &DuplicatedObject::TopState; }

StateMachine::State DuplicatedObject::InitialState(const QEvent& event) {
    switch (event.GetSignal()) {
    case DOOperation::kCreateMaster:
        if (!mHandle.GetDOID()) return StateTransition(&DuplicatedObject::UnidentifiedMasterState);
        SetMaster(Current<CreateMasterOperation>().mMaster);
        DOSelections::GetInstance()->Add(*this);
        return StateTransition(&DuplicatedObject::UnpublishedMasterState);
    case DOOperation::kAddToStore: {
        const auto& addition = Current<AddToStoreOperation>();
        if (addition.mAsMaster) break;
        ExecAddToStore(addition);
        return StateTransition(addition.IsLocal() ? &DuplicatedObject::OrphanDuplicaState
                                                  : &DuplicatedObject::InStoreDuplicaState);
    }
    }
    return &DuplicatedObject::ValidState;
}

StateMachine::State DuplicatedObject::DuplicationMasterState(const QEvent& event) {
    switch (event.GetSignal()) {
    case DOOperation::kCallMethod:
        DispatchRMCCall(static_cast<CallMethodOperation&>(*mOperation));
        return Handled();
    case DOOperation::kChangeDupSet:
        ExecChangeDupSet(Current<ChangeDupSetOperation>());
        return Handled();
    case DOOperation::kFaultRecovery: // another station has been told that this one failed
        return Handled();
    }
    return &DuplicatedObject::ValidState;
}

StateMachine::State DuplicatedObject::UnpublishedMasterState(const QEvent& event) {
    if (event.GetSignal() != DOOperation::kAddToStore || !Current<AddToStoreOperation>().mAsMaster)
        return &DuplicatedObject::DuplicationMasterState;
    ExecAddToStore(Current<AddToStoreOperation>());
    return StateTransition(&DuplicatedObject::InStoreMasterState);
}

StateMachine::State DuplicatedObject::UnidentifiedMasterState(const QEvent&) {
    return &DuplicatedObject::UnpublishedMasterState;
}

StateMachine::State DuplicatedObject::InStoreMasterState(const QEvent& event) {
    switch (event.GetSignal()) {
    case DOOperation::kRemoveFromStore:
        ExecRemoveFromStore(Current<RemoveFromStoreOperation>());
        return StateTransition(&DuplicatedObject::DeletedMasterState);
    case DOOperation::kChangeMasterStation: {
        const auto& change = Current<ChangeMasterStationOperation>();
        ExecChangeMasterStation(change);
        if (change.mReplaced != Station::GetLocalStation()) return Handled();
        return StateTransition(&DuplicatedObject::ConnectedDuplicaState);
    }
    }
    return &DuplicatedObject::DuplicationMasterState;
}

StateMachine::State DuplicatedObject::DeletedMasterState(const QEvent&) {
    return &DuplicatedObject::DuplicationMasterState;
}

StateMachine::State DuplicatedObject::DuplicaState(const QEvent& event) {
    switch (event.GetSignal()) {
    case DOOperation::kCallMethod:
        DispatchRMCCall(static_cast<CallMethodOperation&>(*mOperation));
        return Handled();
    case DOOperation::kChangeDupSet:
        ExecChangeDupSet(Current<ChangeDupSetOperation>());
        return Handled();
    case DOOperation::kUpdateDataSet:
        ExecUpdateDataSet(Current<UpdateDataSetOperation>());
        return Handled();
    case DOOperation::kFaultRecovery: // it follows the dispatch
        return Handled();
    }
    return &DuplicatedObject::ValidState;
}

StateMachine::State DuplicatedObject::InStoreDuplicaState(const QEvent& event) {
    switch (event.GetSignal()) {
    case DOOperation::kRemoveFromStore:
        ExecRemoveFromStore(Current<RemoveFromStoreOperation>());
        return StateTransition(&DuplicatedObject::DeletedDuplicaState);
    case DOOperation::kChangeMasterStation: {
        const auto& change = Current<ChangeMasterStationOperation>();
        ExecChangeMasterStation(change);
        if (change.IsAPromotion()) return StateTransition(&DuplicatedObject::InStoreMasterState);
        if (change.mContext != ChangeMasterStationOperation::kFaultRecovered) return Handled();
        return StateTransition(&DuplicatedObject::OrphanDuplicaState);
    }
    }
    return &DuplicatedObject::DuplicaState;
}

StateMachine::State DuplicatedObject::OrphanDuplicaState(const QEvent& event) {
    switch (event.GetSignal()) {
    case kEntry:
        mIsOrphan = true;
        ConnectOrphanDuplica();
        return Handled();
    case kExit:
        mIsOrphan = false;
        return &DuplicatedObject::InStoreDuplicaState;
    case DOOperation::kCallMethod:
    case DOOperation::kUpdateDataSet:
    case DOOperation::kChangeMasterStation:
    case DOOperation::kChangeDupSet:
        if (mOperation->IsLocal()) break;
        event.DispatchAgain(); // whoever sends that knows of this duplica
        return StateTransition(&DuplicatedObject::ConnectedDuplicaState);
    case DOOperation::kAddToStore:
        if (Current<AddToStoreOperation>().mAsMaster) break;
        ExecAddToStore(Current<AddToStoreOperation>());
        return StateTransition(&DuplicatedObject::ConnectedDuplicaState);
    }
    return &DuplicatedObject::InStoreDuplicaState;
}

StateMachine::State DuplicatedObject::ConnectedDuplicaState(const QEvent&) {
    return &DuplicatedObject::InStoreDuplicaState;
}

StateMachine::State DuplicatedObject::DeletedDuplicaState(const QEvent& event) {
    if (event.GetSignal() != DOOperation::kAddToStore) return &DuplicatedObject::DuplicaState;
    ExecAddToStore(Current<AddToStoreOperation>());
    return StateTransition(&DuplicatedObject::OrphanDuplicaState);
}

// ---- Datasets

bool DuplicatedObject::Update() {
    for (const DOFace* face = mFace; face; face = face->mParent) {
        for (const DataSetFace& dataset : face->mDataSets) UpdateDataSet(dataset.mAddress(*this));
    }
    return IsADuplicationMaster();
}

bool DuplicatedObject::UpdateDataSet(const void* dataset) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsADuplica()) return Refuse(kInvalidOnDuplica);
    uint8_t number = 1;
    const DataSetFace* line = mFace->FindDataSet(number);
    while (line && line->mAddress(*this) != dataset) line = mFace->FindDataSet(++number);
    if (!line) return Refuse(SystemError::kInvalidParameter);

    Stations stations = mDuplicationSet;
    std::erase_if(stations, [&](const auto& entry) {
        return !line->mIsFor(*this, static_cast<const Station&>(*entry.second));
    });
    if (line->mIsConstant || stations.empty()) return true;
    Message update = CreateMessage(UpdateMsg{mHandle, number});
    line->mPut(*this, update);
    SendToSomeDuplicas(stations, update, EndPoint::kReliable);
    return true;
}

bool DuplicatedObject::Refresh() {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (IsADuplicationMaster()) return Refuse(kInvalidOnMaster);
    const Time now = SessionClock::GetTime();
    for (const DOFace* face = mFace; face; face = face->mParent) {
        for (const DataSetFace& dataset : face->mDataSets) dataset.mRefresh(*this, now);
    }
    return true;
}

void DuplicatedObject::UpdateDatasets(Message& update, DOHandle handle, uint8_t dataset) {
    DuplicatedObject* object = Find(handle);
    if (!object || !object->mFace->FindDataSet(dataset) || object->IsADuplicationMaster()) return;
    UpdateDataSetOperation operation({update.GetSourceStation()}, handle, dataset, update);
    object->ExecuteOperation(operation);
}

bool DuplicatedObject::UpdateAllDatasets(DOHandle origin, Message& datasets) {
    UpdateDataSetOperation operation(origin, mHandle, 0, datasets);
    return ExecuteOperation(operation);
}

void DuplicatedObject::ExecUpdateDataSet(const UpdateDataSetOperation& operation) {
    if (operation.mDataSet == 0)
        mFace->GetDataSets(this, operation.mUpdate);
    else
        mFace->FindDataSet(operation.mDataSet)->mGet(this, operation.mUpdate);
}

// ---- Methods

bool DuplicatedObject::MayCall(const MethodFace& method, const Caller& caller) const {
    const Session* session = Session::GetInstance();
    switch (method.mRights.mFrom) {
    case kObjectsMaster:
        return caller.mStation == GetMasterStation();
    case kSessionMaster:
        return session && caller.mStation == session->GetMasterStation();
    default:
        return true;
    }
}

void DuplicatedObject::DispatchAction(uint16_t id, Message& message) {
    const MethodFace* method = mFace->FindMethod(id);
    const Caller caller{{message.GetSourceStation()}, message.GetIOTime()};
    if (!method || !MayCall(*method, caller)) return;
    if (method->mRights.mOn == kOnMaster && !IsADuplicationMaster()) return;
    Message results;
    method->mRun(*this, caller, method->mRights.mFrom, message, results);
}

void DuplicatedObject::DispatchRMCCall(CallMethodOperation& operation) {
    const MethodFace* method = mFace->FindMethod(operation.GetMethodID());
    if (!method) return operation.Refuse(DOCallContext::ErrorRMCDispatchFailed);
    Message& message = operation.GetCallMessage();
    const Caller caller{operation.GetOriginStation(), message.GetIOTime(), &operation};
    if (!MayCall(*method, caller)) return operation.Refuse(DOCallContext::ErrorAccessDenied);
    if (method->mRights.mOn == kOnMaster && !IsADuplicationMaster())
        return operation.Refuse(DOCallContext::ErrorInvalidRole);
    const qResult result =
        method->mRun(*this, caller, method->mRights.mFrom, message, operation.GetResults());
    if (result)
        operation.Succeed();
    else
        operation.Refuse(result);
}

Message DuplicatedObject::CreateAction(DOHandle object, uint16_t method) {
    return CreateMessage(ActionMsg{object, method});
}

bool DuplicatedObject::SendAction(Message message, bool toDuplicas) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    if (toDuplicas) {
        if (!IsADuplicationMaster()) return Refuse(kInvalidOnDuplica);
        SendToAllDuplicas(message, EndPoint::kReliable);
        return true;
    }
    if (IsADuplicationMaster()) return Refuse(kInvalidOnMaster);
    if (Station* master = Station::Find(GetMasterStation())) master->Send(message, EndPoint::kReliable);
    return true;
}

// ---- Where it is

bool DuplicatedObject::IsDuplicatedOn(DOHandle station) const {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    return IsADuplicationMaster() ? mDuplicationSet.contains(station)
                                  : mCachedDuplicationSet.contains(station);
}

qVector<DOHandle> DuplicatedObject::GetDuplicaStations() const {
    qVector<DOHandle> stations;
    for (const auto& [handle, station] : mDuplicationSet) {
        if (station->IsInStore()) stations.push_back(handle);
    }
    return stations;
}

void DuplicatedObject::SendToAllDuplicas(Message& message, uint32_t flags) const {
    SendToSomeDuplicas(Stations(mDuplicationSet), message, flags); // which may change meanwhile
}

void DuplicatedObject::SendToSomeDuplicas(const Stations& stations, Message& message, uint32_t flags) const {
    if (MulticastInterface* multicast = MulticastInterface::GetInstance())
        return multicast->SendToStations(message, stations, *this, flags);
    for (const auto& [handle, station] : stations) static_cast<Station&>(*station).Send(message, flags);
}

void DuplicatedObject::ExecChangeDupSet(const ChangeDupSetOperation& change) {
    const DOHandle handle = change.mStation;
    if (!change.mAdds) {
        RemoveFromDuplicationSet(handle);
        if (change.mContext == ChangeDupSetOperation::kOrdinary && IsADuplicationMaster())
            OnDuplicas<&RootDO::LeaveCachedDuplicationSet>(StationHandle{handle});
        return;
    }
    Station* station = Station::Find(handle);
    if (!station) return;
    Message datasets;
    mFace->PutDataSets(*this, *station, datasets);
    const StationHandle master{mMaster.mStation};
    const uint8_t clock = mMaster.mClock.mValue;
    Message creation;
    if (change.mMigration) {
        CreateAndPromoteDuplicaMsg record{change.mMigration,    mHandle, master, clock,
                                          datasets.GetBuffer(), {}};
        for (const DOHandle duplica : GetDuplicaStations()) record.mDuplicationSet.push_back({duplica});
        creation = CreateMessage(record);
    } else {
        creation = CreateMessage(CreateDuplicaMsg{mHandle, master, clock, datasets.GetBuffer()});
    }
    station->Send(creation, EndPoint::kReliable);
    mDuplicationSet[handle] = station;
}

// ---- Changes of master

// A later one may have overtaken it. After a fault the stations have agreed on the new master, but not on the
// number of changes before.
bool DuplicatedObject::ChangeMasterStation(DOHandle origin, DOHandle replaced,
                                           const MasterStationRef& newMaster, qVector<DOHandle> duplicas,
                                           ChangeMasterStationOperation::Context context) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const bool isLater = newMaster.mClock.IsLaterThan(mMaster.mClock);
    if (newMaster.mStation == mMaster.mStation) {
        if (isLater) mMaster.mClock = newMaster.mClock;
        return true;
    }
    const bool isRecovery = context == ChangeMasterStationOperation::kFaultRecovered;
    if (!mHoldsMainReference || (!isLater && !isRecovery)) return false;
    const MasterStationRef master{newMaster.mStation, isLater ? newMaster.mClock : mMaster.mClock.Next()};
    ChangeMasterStationOperation change(origin, mHandle, replaced, master, std::move(duplicas), context);
    return ExecuteOperation(change);
}

void DuplicatedObject::ExecChangeMasterStation(const ChangeMasterStationOperation& change) {
    const DOHandle newMaster = change.mNewMaster.mStation;
    const Ref<DuplicatedObject> previous = Station::Find(mMaster.mStation);
    SetMaster(change.mNewMaster);
    if (change.mReplaced == Station::GetLocalStation()) {
        mDuplicationSet.clear();
    } else if (change.IsAPromotion()) {
        const bool isMigration = change.mContext != ChangeMasterStationOperation::kFaultRecovered;
        if (isMigration && previous && previous->HoldsMainReference())
            mDuplicationSet[previous->GetHandle()] = previous;
        for (const DOHandle station : change.mDuplicas) AdoptDuplica(station);
        mCachedDuplicationSet.clear();
    }
    RemoveFromDuplicationSet(newMaster);
}

// A station that has a duplica already, if it can be reached; else it gets another one later.
void DuplicatedObject::AdoptDuplica(DOHandle station) {
    if (station == Station::GetLocalStation()) return;
    StationManager& stations = *StationManager::GetInstance();
    const StationManager::Connection connection = stations.ConnectStation(station);
    if (connection == StationManager::kConnected)
        mDuplicationSet[station] = Station::Find(station);
    else if (connection == StationManager::kUnderWay)
        stations.GetLatestConnectionJob(station)->QueueOperation(std::make_unique<ChangeDupSetOperation>(
            Station::GetLocalStation(), mHandle, station, true, ChangeDupSetOperation::kOrdinary));
}

bool DuplicatedObject::PerformFaultRecovery(DOHandle newMaster, MasterClock clock) {
    if (!mHoldsMainReference) return false;
    FaultRecoveryOperation recovery(mHandle, {newMaster, clock});
    return ExecuteOperation(recovery);
}

bool DuplicatedObject::FaultRecoveryImpl(const FaultRecoveryOperation& recovery) {
    const bool isNew = recovery.mNewMaster.mStation != mMaster.mStation;
    if (!ChangeMasterStation({}, mMaster.mStation, recovery.mNewMaster, {},
                             ChangeMasterStationOperation::kFaultRecovered))
        return false;
    if (isNew && IsADuplicationMaster() && !IsWellKnown() && !ApproveFaultRecovery()) DeleteMainRef();
    return true;
}

// ---- Orphans and leaving

bool DuplicatedObject::ConnectOrphanDuplica() {
    constexpr uint32_t kTimeout = 30'000;
    const Station* master = Station::Find(mMaster.mStation);
    const Station* local = Station::GetLocalInstance();
    if ((master && master->GetState() == Station::kLeaving) ||
        (local && local->GetState() == Station::kLeaving))
        return false;
    const auto fetch = new FetchContext(mMaster.mStation);
    fetch->SetDeadline(Time::ConvertTimeoutToDeadline(kTimeout));
    fetch->SetFlag(CallContext::kReleaseItself);
    if (!IsWellKnown()) fetch->DeleteOrphanOnFailure();
    return fetch->FetchDuplica(mHandle);
}

bool DuplicatedObject::MigrationInProgress() const {
    return CallRegister::GetInstance()->MigrationInProgress(mHandle);
}

MasterClock DuplicatedObject::TakeNextMasterClock() {
    mLastTaken = (mLastTaken.IsLaterThan(mMaster.mClock) ? mLastTaken : mMaster.mClock).Next();
    return mLastTaken;
}

bool DuplicatedObject::AttemptEmigration(DOHandle station) {
    const auto migration = new MigrationContext;
    migration->SetFlag(CallContext::kReleaseItself);
    return migration->MigrateObject(mHandle, station);
}

DOHandle DuplicatedObject::SelectNewLocation() {
    constexpr uint32_t kObserver = 4; // a type of process that masters nothing
    DOHandle location;
    Station::ForEach([&](const Station& station) {
        const bool isFit = station.IsAPeer() && station.IsADuplica() && station.IsConnected() &&
                           station.GetState() == Station::kParticipating &&
                           station.GetProcessType() != kObserver;
        if (!location && isFit) location = station.GetHandle();
    });
    if (!location) SystemError::SignalError(kCannotEmigrate);
    return location;
}

void DuplicatedObject::PrepareToLeave() {
    const Session* session = Session::GetInstance();
    const bool isOver = !session || session->GetSystemState() == Session::kTerminating;
    if (!isOver && (IsWellKnown() || ApproveEmigration(0)) && !MigrationInProgress()) {
        if (const DOHandle station = SelectNewLocation()) AttemptEmigration(station);
    }
    if (!MigrationInProgress()) DeleteMainRef();
}

void DuplicatedObject::RemoveAllDuplicasOnLeavingStation(DOHandle station) {
    DOSelections::ForEach<RootDO>([station](RootDO& object) {
        if (!object.IsADuplicationMaster() || object.MigrationInProgress())
            return object.RemoveFromCachedDuplicationSet(station);
        ChangeDupSetOperation removal(station, object.GetHandle(), station, false,
                                      ChangeDupSetOperation::kStationLeaves);
        object.ExecuteOperation(removal);
    });
}

} // namespace Nimbrel

#pragma once

// An object that several stations share. One of them masters it: that one alone changes its datasets, and the
// others have duplicas that follow.
//
//     Lamp* lamp = DuplicatedObject::Create<Lamp>();
//     lamp->Publish();                                    // now others can have it
//     lamp->mLight.mWatts = 60;
//     lamp->Update(lamp->mLight);                         // and they see it
//     lamp->Call<&Lamp::Dim>(*call, &watts, 10);          // from a duplica: the master dims it, and answers
//     if (auto* lamp = DuplicatedObject::Find<Lamp>(handle)) ...
//
// An object lives until it is deleted and nobody uses it any more. Its master belongs to a station, which it
// keeps in use; so a station that has gone stays until all that it mastered has another master.

#include "middleware/duplication/DOFace.h"
#include "middleware/duplication/DOOperation.h"
#include "middleware/runtime/StateMachine.h"

namespace Nimbrel {

class DuplicatedObject : public RefCountedObject, public StateMachine {
public:
    DuplicatedObject();
    ~DuplicatedObject() override;

    // Those that this station has, also one that is deleted and still in use. Null: none of that class.
    static DuplicatedObject* Find(DOHandle object);
    template <class T> static T* Find(DOHandle handle) {
        DuplicatedObject* object = Find(handle);
        return object && object->IsAKindOf(T::kFace.mClassID) ? static_cast<T*>(object) : nullptr;
    }

    DOHandle GetHandle() const { return mHandle; }
    const DOFace& GetFace() const { return *mFace; }
    bool IsAKindOf(uint32_t classID) const { return mFace->IsAKindOf(classID); }
    bool IsWellKnown() const;
    bool IsGlobal() const { return IsWellKnown() || mFace->mTraits & DOFace::kGlobal; }
    bool IsABootstrapDO() const { return mFace->mTraits & DOFace::kBootstrap; }
    bool IsACoreDO() const { return !(mFace->mTraits & DOFace::kUserObject); }

    // ---- Its master

    bool IsADuplicationMaster() const;
    bool IsADuplica() const { return mMaster.mStation && !IsADuplicationMaster(); }
    DOHandle GetMasterStation() const { return mMaster.mStation; }
    uint32_t GetMasterID() const { return mMaster.mStation.GetDOID(); }
    MasterClock GetMasterClock() const { return mMaster.mClock; }
    // For a master elsewhere. Whoever heard of one that never took over keeps its clock, so that the next one
    // needs a later clock.
    MasterClock TakeNextMasterClock();

    // ---- Its life

    // A master. Its number comes from its class; null when there is none to be had in that time.
    template <class T> static T* Create(uint32_t timeout = 0) {
        return static_cast<T*>(Create(T::kFace.mClassID, timeout));
    }
    static DuplicatedObject* Create(uint32_t classID, uint32_t timeout);
    static DuplicatedObject* CreateWellKnown(DOHandle handle); // there is one of it
    static DuplicatedObject* CreateMaster(DOHandle handle, DOHandle master);
    bool Publish(uint32_t timeout = 0);

    // The copy of a master elsewhere.
    static DuplicatedObject* CreateDuplica(DOHandle object, const MasterStationRef& master);
    bool AddToStoreAsDuplica(DOHandle origin, Message* datasets);

    bool RemoveFromStore(DOHandle origin, bool deleteDuplicas);
    bool DeleteMainRef(); // a master, and with it the duplicas
    bool DeleteDuplicaMainRef();
    bool UndeleteMainRef();
    bool HoldsMainReference() const { return mHoldsMainReference; } // it has not been deleted
    bool IsInStore() const { return mHoldsMainReference && mHasBeenStored; }
    bool IsOrphan() const { return mIsOrphan; } // a duplica out of touch with its master

    void AcquireReferenceToMaster(); // whose object may have come since
    void ReleaseReferenceToMaster() { mMasterObject = nullptr; }

    bool ExecuteOperation(DOOperation& operation); // whatever happens to it

    // ---- Datasets

    // On the master, after a change: tells the duplicas.
    bool Update();
    template <class T> bool Update(const T& dataset) { return UpdateDataSet(&dataset); }

    bool Refresh(); // on a duplica: its datasets may follow the time by themselves

    static void UpdateDatasets(Message& update, DOHandle object, uint8_t dataset); // from the master
    bool UpdateAllDatasets(DOHandle origin, Message& datasets);

    // ---- Methods. The result is there once the call has succeeded; it must stay until then.

    template <auto kMethod, class R, class... A> bool Call(RMCContext& call, R result, const A&... arguments);
    template <auto kMethod, class... A> bool OnMaster(const A&... arguments) {
        return SendAction(CreateAction<kMethod>(arguments...), false);
    }
    template <auto kMethod, class... A> bool OnDuplicas(const A&... arguments) {
        return SendAction(CreateAction<kMethod>(arguments...), true);
    }

    void DispatchAction(uint16_t method, Message& message);
    void DispatchRMCCall(CallMethodOperation& operation);

    // ---- Where it is

    bool IsDuplicatedOn(DOHandle station) const;
    bool IsInDuplicationSet(DOHandle station) const { return mDuplicationSet.contains(station); }
    void RemoveFromDuplicationSet(DOHandle station) { mDuplicationSet.erase(station); }
    qVector<DOHandle> GetDuplicaStations() const;
    void AddToCachedDuplicationSet(DOHandle station) { mCachedDuplicationSet.insert(station); }
    void RemoveFromCachedDuplicationSet(DOHandle station) { mCachedDuplicationSet.erase(station); }
    using Stations = qMap<DOHandle, Ref<DuplicatedObject>>;
    void SendToAllDuplicas(Message& message, uint32_t flags) const;
    void SendToSomeDuplicas(const Stations& stations, Message& message, uint32_t flags) const;

    // False when it is out of date.
    bool ChangeMasterStation(DOHandle origin, DOHandle replaced, const MasterStationRef& newMaster,
                             qVector<DOHandle> duplicas, ChangeMasterStationOperation::Context context);
    bool PerformFaultRecovery(DOHandle newMaster, MasterClock clock);

    bool MigrationInProgress() const;
    bool AttemptEmigration(DOHandle station);
    void PrepareToLeave();               // this station does: another one gets the master, or nobody
    static DOHandle SelectNewLocation(); // the first station that can take over what leaves; null: none
    static void RemoveAllDuplicasOnLeavingStation(DOHandle station);

    // ---- For the class

    virtual bool ApproveFaultRecovery() { return mFace->mTraits & DOFace::kRecovers; }
    virtual bool ApproveEmigration(uint32_t /* reason */) { return false; }
    virtual void InitDO() {} // it has just been stored for the first time
    virtual bool ValidOperation(const DOOperation& operation);
    virtual void OperationBegin(DOOperation&) {}
    virtual void OperationEnd(DOOperation&) {}

    // For a cell of a duplication space: how many objects it holds now, by their roles.
    virtual void UpdateCellStats(std::size_t /* publishers */, std::size_t /* subscribers */,
                                 std::size_t /* both */) {}

private:
    friend class DOSelections;

    bool UpdateDataSet(const void* dataset);
    template <auto kMethod, class... A> Message CreateAction(const A&... arguments) const;
    static Message CreateAction(DOHandle object, uint16_t method);
    bool SendAction(Message message, bool toDuplicas);
    bool MayCall(const MethodFace& method, const Caller& caller) const;

    void SetMaster(const MasterStationRef& master);
    void AcquireMainReference();
    void ReleaseMainReference();
    bool ConnectOrphanDuplica();
    void AdoptDuplica(DOHandle station);

    // ---- What the states do
    void ExecuteOperationImpl(DOOperation& operation);
    void ExecAddToStore(const AddToStoreOperation& operation);
    void ExecRemoveFromStore(const RemoveFromStoreOperation& operation);
    void ExecUpdateDataSet(const UpdateDataSetOperation& operation);
    void ExecChangeDupSet(const ChangeDupSetOperation& operation);
    void ExecChangeMasterStation(const ChangeMasterStationOperation& operation);
    bool FaultRecoveryImpl(const FaultRecoveryOperation& operation);
    template <class T> const T& Current() const { return static_cast<const T&>(*mOperation); }

    // ---- The states. An operation that none of them knows leaves the object invalid.
    State ValidState(const QEvent& event);
    State InvalidState(const QEvent& event);
    State InitialState(const QEvent& event);
    State DuplicationMasterState(const QEvent& event);
    State UnpublishedMasterState(const QEvent& event);
    State UnidentifiedMasterState(const QEvent& event);
    State InStoreMasterState(const QEvent& event);
    State DeletedMasterState(const QEvent& event);
    State DuplicaState(const QEvent& event);
    State InStoreDuplicaState(const QEvent& event);
    State OrphanDuplicaState(const QEvent& event);
    State ConnectedDuplicaState(const QEvent& event);
    State DeletedDuplicaState(const QEvent& event);

    DOHandle mHandle;
    const DOFace* mFace = nullptr;
    MasterStationRef mMaster;
    MasterClock mLastTaken;               // by a change of master that was begun here
    Ref<DuplicatedObject> mMasterObject;  // the master's station, in use while it has this object
    Stations mDuplicationSet;             // of a master: those that have a duplica
    qSet<DOHandle> mCachedDuplicationSet; // of a duplica: other stations that have one, too
    bool mHoldsMainReference = true;
    bool mHasBeenStored = false;
    bool mIsOrphan = false;
    DOOperation* mOperation = nullptr; // that the states are told of
};

// ---- Calls

template <auto kMethod, class R, class... A>
bool DuplicatedObject::Call(RMCContext& call, R result, const A&... arguments) {
    using Traits = RemoteTraits<decltype(kMethod)>;
    RMCContext::ResultReader read;
    if constexpr (!std::is_void_v<typename Traits::Result>)
        read = [result](Message& message) {
            typename Traits::Result value{};
            if (!Get(message, value)) return false;
            if (result) *result = std::move(value);
            return true;
        };
    if (!call.PrepareCallMessage(GetHandle(), gMethodID<kMethod>, std::move(read))) return false;
    Put(call.GetCallMessage(), typename Traits::Arguments(arguments...));
    return call.PerformCallAndWait();
}

template <auto kMethod, class... A> Message DuplicatedObject::CreateAction(const A&... arguments) const {
    Message message = CreateAction(GetHandle(), gMethodID<kMethod>);
    Put(message, typename RemoteTraits<decltype(kMethod)>::Arguments(arguments...));
    return message;
}

} // namespace Nimbrel

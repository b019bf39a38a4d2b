#pragma once

// An object that several stations share. One of them masters it: that one alone changes its datasets, and the
// others have duplicas that follow.
//
//     if (DuplicatedObject* object = DuplicatedObject::Find(handle)) ...

#include "middleware/duplication/DOOperation.h"

namespace Nimbrel {

class DuplicatedObject : public RootObject {
public:
    virtual ~DuplicatedObject() = default;

    // Those that this station has, also a deleted one that is still in use. Null: none.
    static DuplicatedObject* Find(DOHandle object);

    DOHandle GetHandle() const;
    bool IsAKindOf(uint32_t classID) const;

    // ---- Its master

    bool IsADuplicationMaster() const;
    bool IsADuplica() const;
    DOHandle GetMasterStation() const;
    MasterClock GetMasterClock() const;
    bool IsWellKnown() const;

    // ---- Its life

    // Made here, with a number from its class. Null when there is none to be had in that time.
    static DuplicatedObject* Create(uint32_t classID, uint32_t timeout);
    bool Publish(uint32_t timeout = 0);

    // The copy of a master elsewhere.
    static DuplicatedObject* CreateDuplica(DOHandle object, const MasterStationRef& master);
    bool AddToStoreAsDuplica(DOHandle origin, Message* datasets);
    bool RemoveFromStore(DOHandle origin, bool first, bool deleteDuplicas);

    bool HoldsMainReference() const; // has not been deleted
    bool IsOrphan() const;           // a duplica out of touch with its master
    bool DeleteMainRef();            // for a master
    bool DeleteDuplicaMainRef();
    bool UndeleteMainRef();
    void AcquireReferenceToMaster();
    void ReleaseReferenceToMaster();
    int GetReferenceCount() const; // who holds it, besides the store

    bool ExecuteOperation(DOOperation& operation);

    // ---- Datasets

    template <class DataSet>
    bool Update(const DataSet& dataset); // on the master, after a change: tells the duplicas
    static void UpdateDatasets(Message& update, DOHandle object, uint8_t dataset);
    bool UpdateAllDatasets(DOHandle origin, Message& datasets); // of a creation message

    // ---- Where it is

    bool IsDuplicatedOn(DOHandle station) const;
    void SendToAllDuplicas(Message& message, uint32_t flags);
    bool ChangeMasterStation(DOHandle origin, DOHandle replaced, const MasterStationRef& newMaster,
                             const qVector<DOHandle>* stations,
                             uint32_t context); // false when it is out of date
    bool AttemptEmigration(DOHandle station);
    bool MigrationInProgress() const;
    static void RemoveAllDuplicasOnLeavingStation(DOHandle station);

    // ---- Called by operations

    virtual bool ApproveFaultRecovery() { return false; }
    virtual bool IsABootstrapDO() const { return false; }
    virtual bool ValidOperation(const DOOperation& operation);
    virtual void OperationBegin(DOOperation&) {}
    virtual void OperationEnd(DOOperation&) {}
};

} // namespace Nimbrel

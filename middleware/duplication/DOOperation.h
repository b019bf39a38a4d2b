#pragma once

// Everything that happens to a duplicated object is an operation, executed by
// DuplicatedObject::ExecuteOperation: so whoever wants to know of it can register with the operation manager.

#include "middleware/duplication/DOHandle.h"
#include "middleware/runtime/Operation.h"
#include "middleware/transport/LogicalClock.h"

#include <memory>

namespace Nimbrel {

class DuplicatedObject;

// Numbers the masters that an object has had. Of two that are 128 apart the smaller is the later.
struct MasterClock {
    uint8_t mValue = 0;

    bool operator==(const MasterClock&) const = default;
    bool IsLaterThan(MasterClock other) const {
        const auto steps = uint8_t(mValue - other.mValue);
        return steps == 128 ? mValue < other.mValue : 0 < steps && steps < 128;
    }
    MasterClock Next() const { return {uint8_t(mValue + 1)}; }
};

struct MasterStationRef {
    DOHandle mStation; // null: the object has no master yet
    MasterClock mClock = {2};
};

class DOOperation : public Operation {
public:
    enum _Type : uint32_t {
        kFaultRecovery = 5,
        kAddToStore = 6,
        kCallMethod = 7,
        kUpdateDataSet = 8,
        kRemoveFromStore = 9,
        kMatch = 10,
        kChangeMasterStation = 13,
        kChangeDupSet = 14,
        kJoinSession = 15,
        kLeaveSession = 16,
        kCallProtocolMethod = 17,
        kCreateMaster = 18,
    };

    // A null origin stands for this station.
    DOOperation(DOHandle origin, DOHandle target);

    DOHandle GetOriginStation() const { return {GetOrigin()}; }
    bool IsLocal() const;
    DOHandle GetTarget() const { return mTarget; }

    // Whether it touches the datasets: all of them, or one by its number.
    virtual bool CallsBackOnDataSet() const { return true; }
    virtual bool CallsBackOnDataSet(uint8_t) const { return CallsBackOnDataSet(); }

    // The station that has to be connected first, and a copy to be executed then.
    virtual DOHandle GetImplicitStationConnection() const { return {}; }
    virtual std::unique_ptr<DOOperation> Clone() const { return nullptr; }

private:
    const DOHandle mTarget;
};

// ---- An object's life

class CreateMasterOperation : public DOOperation {
public:
    CreateMasterOperation(DOHandle target, DOHandle master) : DOOperation({}, target), mMaster{master} {}
    uint32_t GetType() const override { return kCreateMaster; }
    bool CallsBackOnDataSet() const override { return false; }

    const MasterStationRef mMaster;
};

class AddToStoreOperation : public DOOperation {
public:
    AddToStoreOperation(DOHandle origin, DOHandle target, bool asMaster, Message* datasets)
        : DOOperation(origin, target), mAsMaster(asMaster), mDataSets(datasets) {}
    uint32_t GetType() const override { return kAddToStore; }

    const bool mAsMaster;
    Message* const mDataSets; // may be null
};

class RemoveFromStoreOperation : public DOOperation {
public:
    RemoveFromStoreOperation(DOHandle origin, DOHandle target, bool deleteDuplicas)
        : DOOperation(origin, target), mDeleteDuplicas(deleteDuplicas) {}
    uint32_t GetType() const override { return kRemoveFromStore; }

    const bool mDeleteDuplicas;
};

class UpdateDataSetOperation : public DOOperation {
public:
    // Dataset 0: all, in the form that a new duplica gets.
    UpdateDataSetOperation(DOHandle origin, DOHandle target, uint8_t dataset, Message& update)
        : DOOperation(origin, target), mDataSet(dataset), mUpdate(update) {}
    uint32_t GetType() const override { return kUpdateDataSet; }
    using DOOperation::CallsBackOnDataSet;
    bool CallsBackOnDataSet(uint8_t dataset) const override { return mDataSet == 0 || mDataSet == dataset; }

    const uint8_t mDataSet;
    Message& mUpdate;
};

// The station of its master has failed, and another one takes over.
class FaultRecoveryOperation : public DOOperation {
public:
    FaultRecoveryOperation(DOHandle target, const MasterStationRef& newMaster)
        : DOOperation({}, target), mNewMaster(newMaster) {}
    uint32_t GetType() const override { return kFaultRecovery; }
    bool CallsBackOnDataSet() const override { return false; }

    const MasterStationRef mNewMaster;
};

// ---- Where it is

class ChangeDupSetOperation : public DOOperation {
public:
    enum Context { kStationLeaves, kOrdinary };

    ChangeDupSetOperation(DOHandle origin, DOHandle target, DOHandle station, bool add, Context context,
                          uint16_t migration = 0)
        : DOOperation(origin, target), mStation(station), mAdds(add), mContext(context),
          mMigration(migration) {}
    uint32_t GetType() const override { return kChangeDupSet; }
    DOHandle GetImplicitStationConnection() const override { return mAdds ? mStation : DOHandle(); }
    std::unique_ptr<DOOperation> Clone() const override {
        return std::make_unique<ChangeDupSetOperation>(*this);
    }

    const DOHandle mStation;
    const bool mAdds;
    const Context mContext;
    const uint16_t mMigration; // the call that moves the master there at once; 0: none
};

class ChangeMasterStationOperation : public DOOperation {
public:
    // After a fault the new master knows nothing of the duplicas that there are.
    enum Context { kFaultRecovered = 0, kMigration = 4 };

    ChangeMasterStationOperation(DOHandle origin, DOHandle target, DOHandle replaced,
                                 const MasterStationRef& newMaster, qVector<DOHandle> duplicas,
                                 Context context)
        : DOOperation(origin, target), mReplaced(replaced), mNewMaster(newMaster),
          mDuplicas(std::move(duplicas)), mContext(context) {}
    uint32_t GetType() const override { return kChangeMasterStation; }
    DOHandle GetImplicitStationConnection() const override;
    std::unique_ptr<DOOperation> Clone() const override {
        return std::make_unique<ChangeMasterStationOperation>(*this);
    }

    bool IsAPromotion() const; // of this station

    const DOHandle mReplaced;
    const MasterStationRef mNewMaster;
    const qVector<DOHandle> mDuplicas; // the stations that have one
    const Context mContext;
};

} // namespace Nimbrel

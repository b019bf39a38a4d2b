#pragma once

// Everything that happens to a duplicated object is an operation, executed by
// DuplicatedObject::ExecuteOperation: so whoever wants to know of it can register with the operation manager.

#include "middleware/duplication/DOHandle.h"
#include "middleware/runtime/Operation.h"
#include "middleware/transport/LogicalClock.h"

#include <memory>

namespace Nimbrel {

class DuplicatedObject;

// Numbers the masters that an object has had.
using MasterClock = LogicalClockTmpl<uint8_t>;

struct MasterStationRef {
    DOHandle mStation; // null: the object has no master yet
    MasterClock mClock = 2;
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
    DOHandle GetTarget() const { return mTarget; }

    // Whether the datasets hear of it: all of them, or one by its number.
    virtual bool CallsBackOnDataSet() const { return true; }
    virtual bool CallsBackOnDataSet(uint8_t) const { return CallsBackOnDataSet(); }

    // The station that has to be connected first, and a copy to be executed then.
    virtual DOHandle GetImplicitStationConnection() const { return {}; }
    virtual std::unique_ptr<DOOperation> Clone() const { return nullptr; }

private:
    DOHandle mTarget;
};

} // namespace Nimbrel

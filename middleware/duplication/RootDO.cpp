#include "middleware/duplication/RootDO.h"

#include "middleware/duplication/Station.h"

namespace Nimbrel {

const DOFace RootDO::kFace = {
    .mName = "RootDO",
    .mDataSets = {},
    .mMethods = {Remote<&RootDO::AddDuplicaLocation>("AddDuplicaLocation"),
                 Remote<&RootDO::DeleteDuplica>("DeleteDuplica", {kNamedStation, kOnMaster}),
                 Remote<&RootDO::LeaveCachedDuplicationSet>("RemoveFromCachedDuplicationSet",
                                                            {kObjectsMaster})},
};

bool RootDO::AddDuplicaLocation(DOHandle origin, StationHandle station, bool force, DOHandle) {
    const DOHandle local = Station::GetLocalStation();
    if (IsADuplica()) {
        OnMaster<&RootDO::AddDuplicaLocation>(origin, station, force, local);
        return true;
    }
    if (!IsADuplicationMaster() || MigrationInProgress() || station == local) return false;
    if (force) RemoveFromDuplicationSet(station);
    if (IsInDuplicationSet(station)) return true;
    ChangeDupSetOperation addition(origin, GetHandle(), station, true, ChangeDupSetOperation::kOrdinary);
    return ExecuteOperation(addition);
}

void RootDO::DeleteDuplica(StationHandle station) {
    if (!IsADuplicationMaster() || MigrationInProgress()) return;
    ChangeDupSetOperation removal(station, GetHandle(), station, false, ChangeDupSetOperation::kOrdinary);
    ExecuteOperation(removal);
}

void RootDO::DeleteLocalDuplica() {
    const DOHandle local = Station::GetLocalStation();
    OnMaster<&RootDO::DeleteDuplica>(StationHandle{local});
    RemoveFromStore(local, false);
}

} // namespace Nimbrel

#include "middleware/duplication/MigrationContext.h"

#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/DuplicatedObject.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Scheduler.h"
#include "middleware/runtime/SystemError.h"

namespace Nimbrel {

bool MigrationContext::MigrateObject(DOHandle handle, DOHandle target) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const Ref<CallContext> alive = this;
    DuplicatedObject* object = DuplicatedObject::Find(handle);
    const bool isUnderWay = object && object->MigrationInProgress();
    if (!InitiateSpecialCall()) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        return false;
    }
    const auto refuse = [&](uint32_t error, qResult outcome) {
        SystemError::SignalError(error);
        SignalFailure(outcome);
        return false;
    };
    if (!object) return refuse(SystemError::kInvalidOperation, ErrorObjectNotFound);
    if (target == Station::GetLocalStation()) return refuse(0xE0030006, ErrorStationNotReached);
    if (object->IsADuplica()) return refuse(0xE0030000, ErrorStationNotReached);
    if (isUnderWay) return refuse(SystemError::kInvalidOperation, ErrorMigrationInProgress);

    SetTargetObject(handle);
    SetTargetStation(target);
    mNewClock = object->TakeNextMasterClock();
    const qResult sent = CallRegister::GetInstance()->Register(*this) ? SendCallMessage(*object) : qResult();
    if (!sent) {
        SignalFailure(sent);
        return false;
    }
    lock.EndScope();
    return !FlagIsSet(kWaits) || (Wait(Time::kForever) && GetState() == CallSuccess);
}

qResult MigrationContext::SendCallMessage(DuplicatedObject& object) {
    const Station* target = Station::Find(GetTargetStation());
    if (!target || !target->HoldsMainReference()) return ErrorStationNotReached;

    qVector<StationHandle> duplicas;
    for (const DOHandle station : object.GetDuplicaStations()) duplicas.push_back({station});
    Message request = CreateMessage(MigrateObjectMsg{
        GetID(), {GetSourceStation()}, object.GetHandle(), {GetTargetStation()}, mNewClock.mValue, duplicas});

    if (!object.IsDuplicatedOn(GetTargetStation())) {
        ChangeDupSetOperation addition(Station::GetLocalStation(), object.GetHandle(), GetTargetStation(),
                                       true, ChangeDupSetOperation::kOrdinary, GetID());
        if (!object.ExecuteOperation(addition)) return ErrorStationNotReached;
    }
    object.SendToAllDuplicas(request, EndPoint::kReliable);
    return qResult::kSuccess;
}

// The target may answer twice: as the new holder of a duplica, and as the new master.
void MigrationContext::ProcessOutcome(DOHandle station, qResult outcome) {
    DuplicatedObject* object = DuplicatedObject::Find(GetTargetObject());
    if (outcome != Success || !object || object->GetMasterStation() == GetTargetStation()) return;
    object->ChangeMasterStation(station, GetSourceStation(), {GetTargetStation(), mNewClock}, {},
                                ChangeMasterStationOperation::kMigration);
}

} // namespace Nimbrel

#include "middleware/duplication/FetchContext.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/DOMessages.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/SystemError.h"

namespace Nimbrel {

FetchContext::~FetchContext() = default;

bool FetchContext::FetchDuplica(DOHandle object) {
    ScopedCS lock(Scheduler::GlobalSystemLock());
    const Ref<CallContext> alive = this;
    const DOCore* core = DOCore::GetInstance();
    const bool isLeaving = !core || core->HasStartedTermination();
    if (isLeaving || !InitiateSpecialCall()) {
        SystemError::SignalError(SystemError::kInvalidOperation);
        if (isLeaving) SignalFailure(ErrorLocalStationLeaving);
        return false;
    }
    SetTargetObject(object);
    const bool isRegistered = CallRegister::GetInstance()->Register(*this);
    const DuplicatedObject* present = DuplicatedObject::Find(object);
    if (present && present->IsInStore() && !present->IsOrphan()) {
        SignalSuccess(Success);
        return true;
    }
    Message request = CreateMessage(FetchMsg{GetID(), object, {GetSourceStation()}});
    Station* master = Station::Find(GetTargetStation());
    if (isRegistered && master && master->Send(request, EndPoint::kReliable)) return true;
    SignalFailure(ErrorStationNotReached);
    return false;
}

void FetchContext::ProcessCallCompletion() {
    DOCallContext::ProcessCallCompletion();
    if (!mDeletesOrphan || GetState() == CallSuccess) return;
    DuplicatedObject* orphan = DuplicatedObject::Find(GetTargetObject());
    if (orphan && orphan->IsOrphan() && orphan->HoldsMainReference())
        orphan->RemoveFromStore(Station::GetLocalStation(), false);
}

} // namespace Nimbrel

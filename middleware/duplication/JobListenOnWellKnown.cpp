#include "middleware/duplication/JobListenOnWellKnown.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/ObjDupProtocol.h"

namespace Nimbrel {

void JobListenOnWellKnown::Activate() {
    if (Scheduler* scheduler = Scheduler::GetInstance()) scheduler->Queue(MakeRef<JobListenOnWellKnown>());
}

void JobListenOnWellKnown::Execute() {
    constexpr int32_t kPeriod = 500;
    DOCore* core = DOCore::GetInstance();
    if (!core || core->HasStartedTermination()) return;
    ObjDupProtocol& protocol = core->GetProtocol();
    if (protocol.ShouldGrabWellKnown()) protocol.ListenOnWellKnown();
    if (!protocol.IsListeningOnWellKnown() && mAttemptsLeft-- > 0) SetToWaiting(kPeriod);
}

} // namespace Nimbrel

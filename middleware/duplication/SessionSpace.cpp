#include "middleware/duplication/SessionSpace.h"

#include "middleware/duplication/Station.h"

namespace Nimbrel {

SessionSpace& SessionSpace::GetInstance() {
    static SessionSpace space;
    return space;
}

SessionSpace::SessionSpace() : DuplicationSpace(1) {
    mTriggers.mIsPeriodic = false;
    NoCellRequired();
    mPSRelation |= kPublisherDuplicas;
}

void SessionSpace::InitializeSpecialRelations() {
    ClearAllDOClassRoles();
    AddDOClass(Station::kFace, kSubscriber);
    AddDOClass(RootDO::kFace, kPublisher);
}

bool SessionSpace::PSMatch(DuplicatedObject& publisher, DuplicatedObject& subscriber, bool) {
    return s_bUseSessionSpace && publisher.IsGlobal() &&
           static_cast<Station&>(subscriber).DiscoversGlobalObject(publisher);
}

} // namespace Nimbrel

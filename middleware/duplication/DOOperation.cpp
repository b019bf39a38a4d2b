#include "middleware/duplication/DOOperation.h"

#include "middleware/duplication/Station.h"

namespace Nimbrel {

DOOperation::DOOperation(DOHandle origin, DOHandle target)
    : Operation(origin ? origin.mValue : Station::GetLocalStation().mValue), mTarget(target) {}

bool DOOperation::IsLocal() const { return GetOriginStation() == Station::GetLocalStation(); }

bool ChangeMasterStationOperation::IsAPromotion() const {
    return mNewMaster.mStation == Station::GetLocalStation();
}

DOHandle ChangeMasterStationOperation::GetImplicitStationConnection() const {
    return IsAPromotion() ? DOHandle() : mNewMaster.mStation;
}

} // namespace Nimbrel

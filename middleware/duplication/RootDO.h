#pragma once

// The root of all classes of duplicated objects: how stations ask a master for duplicas, or to be left out.

#include "middleware/duplication/DuplicatedObject.h"

namespace Nimbrel {

class RootDO : public DuplicatedObject {
public:
    static const DOFace kFace;

    // From any station. Forced: one that has a duplica gets it once more. The requester is whoever passes it
    // on.
    bool AddDuplicaLocation(DOHandle origin, StationHandle station, bool force, DOHandle requester);
    void DeleteDuplica(StationHandle station);
    void DeleteLocalDuplica();

private:
    void LeaveCachedDuplicationSet(StationHandle station) { RemoveFromCachedDuplicationSet(station); }
    friend DuplicatedObject;
};

} // namespace Nimbrel

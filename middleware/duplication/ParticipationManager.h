#pragma once

// The stations that have asked a session's master for its participants, and so may join soon: everybody who
// joins first tests whether it can reach them.

#include "middleware/transport/StationProbe.h"

namespace Nimbrel {

class EndPoint;

class ParticipationManager {
public:
    void AddPretendant(EndPoint& endPoint, qVector<StationURL> urls); // one an end point
    void RemovePretendant(const EndPoint& endPoint);
    qVector<qVector<StationURL>> GetPretendants() const;

private:
    qVector<std::pair<const EndPoint*, qVector<StationURL>>> mPretendants;
};

} // namespace Nimbrel

#include "middleware/transport/ConnectivityManager.h"

#include "middleware/transport/NATTraversalEngine.h"
#include "middleware/transport/Network.h"

namespace Nimbrel {

ConnectivityManager& ConnectivityManager::GetInstance() {
    return Network::GetInstance()->GetConnectivityManager();
}

bool ConnectivityManager::RegisterConnectivityTester(ConnectivityTester& tester) {
    if (mTester) return false;
    mTester = &tester;
    return true;
}

void ConnectivityManager::InitiateProbes(const StationProbeList& stations) {
    NATTraversalEngine& engine = Network::GetInstance()->GetNATTraversalEngine();
    for (const StationProbe& station : stations) engine.PrepareNATTraversal(station.GetURLs());
}

bool ConnectivityManager::ProbeStations(CallContext& call, StationProbeList& stations, uint32_t timeout) {
    stations.Reset();
    return mTester && mTester->ProbeStations(call, stations, timeout);
}

} // namespace Nimbrel

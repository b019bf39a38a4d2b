#pragma once

// Finds out whether a set of stations can be reached, before anybody relies on it. The lobby's client does
// the work; without it there is nothing to find out with.

#include "middleware/runtime/CallContext.h"
#include "middleware/transport/StationProbe.h"

namespace Nimbrel {

class ConnectivityTester {
public:
    virtual ~ConnectivityTester() = default;

    // Fills in the stations' ping times. False when the call could not start.
    virtual bool ProbeStations(CallContext& call, StationProbeList& stations, uint32_t timeout) = 0;
};

class ConnectivityManager {
public:
    static ConnectivityManager& GetInstance(); // the network's

    bool RegisterConnectivityTester(ConnectivityTester& tester); // refuses a second one
    bool UnregisterConnectivityTester() { return std::exchange(mTester, nullptr) != nullptr; }
    bool HasConnectivityTester() const { return mTester != nullptr; }

    // Starts probing every URL of every station; the list's Update then collects the results.
    void InitiateProbes(const StationProbeList& stations);

    bool ProbeStations(CallContext& call, StationProbeList& stations, uint32_t timeout);

private:
    ConnectivityTester* mTester = nullptr;
};

} // namespace Nimbrel

#pragma once

// How well stations can be reached, as the probes of the NAT traversal engine have found.

#include "middleware/transport/StationContactInfo.h"

namespace Nimbrel {

inline constexpr uint32_t kNoPingTime = 0xFFFFFFFF; // nobody has answered yet

class StationProbe : public StationContactInfo {
public:
    explicit StationProbe(const StationContactInfo& station) : StationContactInfo(station) {}

    void Update(); // asks the engine for the fastest of the station's URLs
    void Reset();

    uint32_t GetBestPingTime() const { return mBestPingTime; } // milliseconds
    const StationURL& GetBestURL() const { return mBestURL; }  // with the port that the station was seen at

private:
    uint32_t mBestPingTime = kNoPingTime;
    StationURL mBestURL = "";
};

class StationProbeList : public qList<StationProbe> {
public:
    struct PingStats {
        PingStats() = default;
        explicit PingStats(qVector<uint32_t> times);
        uint32_t minimum = 0, maximum = 0, average = 0, median = 0;
    };

    void Update();
    void Reset();
    PingStats GetPingStats() const;
    bool EveryoneReached() const { return GetPingStats().maximum != kNoPingTime; }
};

} // namespace Nimbrel

#include "middleware/transport/StationProbe.h"

#include "middleware/transport/NATTraversalEngine.h"
#include "middleware/transport/Network.h"

#include <algorithm>
#include <numeric>

namespace Nimbrel {

void StationProbe::Update() {
    NATTraversalEngine& engine = Network::GetInstance()->GetNATTraversalEngine();
    for (const StationURL& url : GetURLs()) {
        const uint32_t ping = engine.GetURLPingTime(url);
        if (ping >= mBestPingTime) continue;
        mBestPingTime = ping;
        if (!engine.GetUpdatedURL(url, mBestURL)) mBestURL = url;
    }
}

void StationProbe::Reset() {
    mBestPingTime = kNoPingTime;
    mBestURL = "";
}

void StationProbeList::Update() {
    for (StationProbe& probe : *this) probe.Update();
}

void StationProbeList::Reset() {
    for (StationProbe& probe : *this) probe.Reset();
}

StationProbeList::PingStats StationProbeList::GetPingStats() const {
    if (empty()) return {};
    qVector<uint32_t> times;
    for (const StationProbe& probe : *this) times.push_back(probe.GetBestPingTime());
    std::ranges::sort(times);

    // One station that was not reached spoils the average, and the median too if it is in the middle.
    PingStats stats{times.front(), times.back(), kNoPingTime, times[times.size() / 2]};
    if (stats.maximum != kNoPingTime)
        stats.average = uint32_t(std::accumulate(times.begin(), times.end(), uint64_t(0)) / times.size());
    if (times.size() % 2 == 0 && stats.median != kNoPingTime)
        stats.median = std::midpoint(times[times.size() / 2 - 1], stats.median);
    return stats;
}

} // namespace Nimbrel

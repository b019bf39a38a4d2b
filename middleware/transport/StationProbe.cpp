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
    qVector<uint32_t> times;
    for (const StationProbe& probe : *this) times.push_back(probe.GetBestPingTime());
    return PingStats(std::move(times));
}

// One station that was not reached spoils the average, and the median too if it is in the middle.
StationProbeList::PingStats::PingStats(qVector<uint32_t> times) {
    if (times.empty()) return;
    std::ranges::sort(times);
    minimum = times.front();
    maximum = times.back();
    average = median = kNoPingTime;
    if (maximum != kNoPingTime)
        average = uint32_t(std::accumulate(times.begin(), times.end(), uint64_t(0)) / times.size());
    const uint32_t upper = times[times.size() / 2], lower = times[(times.size() - 1) / 2];
    if (upper != kNoPingTime) median = std::midpoint(lower, upper);
}

} // namespace Nimbrel

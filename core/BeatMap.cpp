#include "core/BeatMap.h"

#include "core/TempoMap.h"

#include <algorithm>
#include <cmath>

namespace {
BeatMap gDefaultBeatMap;
constexpr int kBeatsPerMeasure = 4;
} // namespace

BeatMap* TheBeatMap = &gDefaultBeatMap;

void SetTheBeatMap(BeatMap* map) { TheBeatMap = map; }
void ResetTheBeatMap() { TheBeatMap = &gDefaultBeatMap; }

bool BeatMap::AddBeat(int tick, int downbeat) {
    if (!mBeats.empty() && tick <= mBeats.back().mTick) return false;
    mBeats.push_back({tick, downbeat});
    return true;
}

// A lone beat is followed by beats of the usual length.
int BeatMap::IntervalLength(int beat) const {
    return beat <= LastInterval() ? mBeats[beat + 1].mTick - mBeats[beat].mTick : kTicksPerBeat;
}

float BeatMap::Beat(int tick) const {
    if (mBeats.empty()) return static_cast<float>(tick) / kTicksPerBeat;
    const auto atOrAfter = std::lower_bound(mBeats.begin(), mBeats.end(), tick,
                                            [](const BeatInfo& beat, int t) { return beat.mTick < t; });
    const int before = static_cast<int>(atOrAfter - mBeats.begin()) - 1;
    const int beat = std::max(0, std::min(before, LastInterval()));
    const float ticksIn = static_cast<float>(tick) - static_cast<float>(mBeats[beat].mTick);
    return beat + ticksIn / static_cast<float>(IntervalLength(beat));
}

float BeatMap::BeatToTick(float beat) const {
    if (mBeats.empty()) return beat * kTicksPerBeat;
    const int whole = std::max(0, std::min(WholeTick(beat), LastInterval()));
    return std::fma(beat - whole, static_cast<float>(IntervalLength(whole)),
                    static_cast<float>(mBeats[whole].mTick));
}

bool BeatMap::IsDownbeat(int beatIndex) const {
    if (mBeats.empty()) return beatIndex % kBeatsPerMeasure == 0;
    return beatIndex >= 0 && beatIndex < static_cast<int>(mBeats.size()) && mBeats[beatIndex].mDownbeat > 0;
}

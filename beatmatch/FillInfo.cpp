#include "beatmatch/FillInfo.h"

#include "beatmatch/BeatMatchUtl.h"

#include <algorithm>

namespace {

int Snap(int tick) {
    constexpr int kGrid = 30;
    return (tick + kGrid / 2) / kGrid * kGrid;
}

} // namespace

bool FillInfo::AddFill(int startTick, int lengthTicks) {
    const FillExtent fill = {Snap(startTick), Snap(startTick + lengthTicks)};
    if (!mFills.empty() && mFills.back().mEnd > fill.mStart) return false;
    mFills.push_back(fill);
    return true;
}

int FillInfo::LanesAt(int tick) const {
    const auto& lanes = mLanes.Infos();
    if (lanes.empty()) return 0;
    const auto after = std::upper_bound(lanes.begin(), lanes.end(), tick,
                                        [](int t, const TickedInfo<int>& info) { return t < info.mTick; });
    return after == lanes.begin() ? after->mInfo : (after - 1)->mInfo;
}

bool FillInfo::FillAt(int tick, FillExtent& out, bool includeEnd) const {
    const auto fill =
        std::lower_bound(mFills.begin(), mFills.end(), tick, [includeEnd](const FillExtent& f, int t) {
            return includeEnd ? f.mEnd < t : f.mEnd <= t;
        });
    if (fill == mFills.end() || fill->mStart > tick) return false;
    out = *fill;
    return true;
}

bool FillInfo::FillAt(int tick, bool includeEnd) const {
    FillExtent fill;
    return FillAt(tick, fill, includeEnd);
}

bool FillInfo::NextFillExtents(int tick, FillExtent& out) const {
    const auto fill =
        std::find_if(mFills.begin(), mFills.end(), [tick](const FillExtent& f) { return f.mStart >= tick; });
    if (fill == mFills.end()) return false;
    out = *fill;
    return true;
}

bool FillInfo::FillExtentAtOrBefore(int tick, FillExtent& out) const {
    const auto fill = std::find_if(mFills.rbegin(), mFills.rend(),
                                   [tick](const FillExtent& f) { return f.mStart <= tick; });
    if (fill == mFills.rend()) return false;
    out = *fill;
    return true;
}

bool DrumMap::LaneOn(int tick, int lane) {
    if (HasSlot(mCurrentLanes, lane)) return false;
    UpdateLanes(tick, mCurrentLanes | 1 << lane);
    return true;
}

bool DrumMap::LaneOff(int tick, int lane) {
    if (!HasSlot(mCurrentLanes, lane)) return false;
    UpdateLanes(tick, mCurrentLanes & ~(1 << lane));
    return true;
}

void DrumMap::UpdateLanes(int tick, int lanes) {
    mCurrentLanes = lanes;
    auto& infos = mLanes.Infos();
    if (!infos.empty() && infos.back().mTick == tick)
        infos.back().mInfo = lanes;
    else
        AddLanes(tick, lanes);
}

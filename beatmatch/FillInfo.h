#pragma once
// The fills of a track, stretches where the player improvises on marked lanes instead of playing gems, and
// the drum map, which says from tick to tick which drum lanes show and sound their other kind of gem.

#include "beatmatch/TickedInfo.h"

#include <vector>

struct FillExtent {
    int mStart = 0;
    int mEnd = 0;
};

class FillInfo {
public:
    FillInfo() = default;
    FillInfo(const TickedInfoCollection<int>& lanes, const std::vector<FillExtent>& fills)
        : mLanes(lanes), mFills(fills) {}
    virtual ~FillInfo() = default;

    // A fill is moved onto a grid of 30 ticks. False when it would overlap the one before.
    bool AddFill(int startTick, int lengthTicks);
    bool AddLanes(int tick, int lanes) { return mLanes.AddInfo(tick, lanes); }

    // The mask of lanes from the last entry at or before the tick; before the first entry, the first one's.
    int LanesAt(int tick) const;

    // Whether the tick lies in a fill; a fill's last tick counts when the end is included.
    bool FillAt(int tick, bool includeEnd) const;
    bool FillAt(int tick, FillExtent& out, bool includeEnd) const;
    bool NextFillExtents(int tick, FillExtent& out) const;      // the first that starts at or after the tick
    bool FillExtentAtOrBefore(int tick, FillExtent& out) const; // the last that starts at or before it

    const std::vector<FillExtent>& Fills() const { return mFills; }
    const TickedInfoCollection<int>& Lanes() const { return mLanes; }

protected:
    TickedInfoCollection<int> mLanes;
    std::vector<FillExtent> mFills; // in the order of time, without overlaps
};

class DrumFillInfo : public FillInfo {
public:
    using FillInfo::FillInfo;
};

class DrumMap : public DrumFillInfo {
public:
    DrumMap() { AddLanes(0, 0); }

    // False when the lane is on, or off, already.
    bool LaneOn(int tick, int lane);
    bool LaneOff(int tick, int lane);

private:
    void UpdateLanes(int tick, int lanes);

    int mCurrentLanes = 0;
};

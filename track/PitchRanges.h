#pragma once
// Which notes a vocal track shows from when on. The chart divides the song into sections with a range of
// pitches each; all are shown at the same scale, so that the view only has to slide from one to the next.

#include <deque>

class VocalTrackScene;

class PitchRanges {
public:
    // From the song's sections. The scene shows the first one at once.
    void Build(VocalTrackScene& scene, int tonic);
    void Poll(VocalTrackScene& scene, float songMs);
    bool Known() const { return mKnown; } // a song without sung notes has no range

private:
    struct Range {
        float mLow, mHigh;
    };
    struct RangeShift {
        float mStartMs, mDurationMs;
        Range mFrom, mTo;
    };

    std::deque<RangeShift> mShifts; // from now on
    int mTonic = 0;
    bool mKnown = false;
};

#include "track/PitchRanges.h"

#include "beatmatch/TimeConversion.h"
#include "core/Interp.h"
#include "game/SongDB.h"
#include "track/TrackScenes.h"

#include <algorithm>

void PitchRanges::Build(VocalTrackScene& scene, int tonic) {
    mTonic = tonic;
    mShifts.clear();
    float widest = scene.mMinPitchRange;
    for (const SongData::RangeSection& section : TheSongDB->GetData().GetRangeSections()) {
        if (section.mHighPitch < section.mLowPitch) continue; // nothing is sung there
        const Range to = {section.mLowPitch - scene.mPitchDisplayMargin,
                          section.mHighPitch + scene.mPitchDisplayMargin};
        const Range from = mShifts.empty() ? to : mShifts.back().mTo;
        mShifts.push_back({TickToMs(section.mStartTick), section.mShift, from, to});
        widest = std::max(widest, to.mHigh - to.mLow);
    }
    const auto widen = [widest](Range& range) {
        const float spare = (widest - (range.mHigh - range.mLow)) / 2;
        range = {range.mLow - spare, range.mHigh + spare};
    };
    for (RangeShift& shift : mShifts) {
        widen(shift.mFrom);
        widen(shift.mTo);
    }
    mKnown = !mShifts.empty();
    if (mKnown) scene.SetRange(mShifts.front().mFrom.mLow, mShifts.front().mFrom.mHigh, mTonic);
}

void PitchRanges::Poll(VocalTrackScene& scene, float songMs) {
    for (; !mShifts.empty() && mShifts.front().mStartMs + mShifts.front().mDurationMs < songMs;
         mShifts.pop_front())
        scene.SetRange(mShifts.front().mTo.mLow, mShifts.front().mTo.mHigh, mTonic);
    if (mShifts.empty() || songMs <= mShifts.front().mStartMs) return;
    const RangeShift& shift = mShifts.front();
    const float done = std::clamp((songMs - shift.mStartMs) / shift.mDurationMs, 0.0f, 1.0f);
    scene.SetRange(Interp(shift.mFrom.mLow, shift.mTo.mLow, done),
                   Interp(shift.mFrom.mHigh, shift.mTo.mHigh, done), mTonic);
}

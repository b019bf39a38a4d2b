#include "game/HeldNote.h"

#include "beatmatch/GameGem.h"
#include "game/Scoring.h"

#include <algorithm>

HeldNote::HeldNote(TrackType track, int index, const GameGem& gem)
    : mGem(&gem), mIndex(index), mHeadPoints(TheScoring->GetHeadPoints(track)),
      mTailPoints(gem.NumSlots() * TheScoring->GetTailPoints(track, gem.mDurationTicks)) {}

float HeldNote::SetHoldTime(float now) {
    const float elapsed = std::max(now - mGem->mMs, 0.0f);
    const float duration = mGem->mDurationMs;
    const float fraction = elapsed < duration ? elapsed / duration : 1;
    const float before = mPoints;
    mPoints = fraction * static_cast<float>(mTailPoints);
    return mPoints - before;
}

float HeldNote::GetPointFraction() const {
    const int all = mHeadPoints + mTailPoints;
    return all > 0 ? (static_cast<float>(mHeadPoints) + mPoints) / static_cast<float>(all) : 0;
}

#include "beatmatch/DrumTrackWatcherImpl.h"

#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/SongData.h"
#include "beatmatch/TrackWatcherParent.h"

#include <algorithm>
#include <cstdlib>

bool gKickAutoplay = false;

namespace {

constexpr float kClusterMs = 20;
constexpr int kKick = 0;
constexpr int kFillsEnd = 4; // a virtual slot, and the pad that ends a fill

} // namespace

bool DrumTrackWatcherImpl::Swing(int slot, bool, bool doubleHit) {
    if (mState.mSustainedGem != -1) KillSustain(mState.mSustainedGem);
    const float now = mParent->GetNow();
    const int closest = ClosestGem(now);
    const float time = Gem(closest).mMs;
    int first = closest, last = closest;
    while (last < LastGem() && Gem(last + 1).mMs <= time + kClusterMs) ++last;
    while (first > 0 && Gem(first - 1).mMs >= time - kClusterMs) --first;

    const int gem = RelevantGem(first, last, slot);
    if (InSlopWindow(Gem(gem).mMs, now) && CanBeHit(gem) && Gem(gem).GetSlot() == slot) {
        OnHit(now, slot, gem, false, false);
        return true;
    }
    if (doubleHit) return false;
    OnMiss(now, slot, gem);
    return true;
}

// The pad's own gem, or else the nearest one that is still to be hit.
int DrumTrackWatcherImpl::RelevantGem(int first, int last, int slot) const {
    int nearest = -1;
    bool nearestIsHit = true;
    for (int gem = first; gem <= last; ++gem) {
        if (Gem(gem).GetSlot() == slot) return gem;
        const auto distance = [&](int g) { return std::abs(Gem(g).GetSlot() - slot); };
        const bool isHit = IsHit(gem);
        const bool better = nearest == -1 || (nearestIsHit && !isHit) ||
                            (nearestIsHit == isHit && distance(gem) < distance(nearest));
        if (!better) continue;
        nearest = gem;
        nearestIsHit = isHit;
    }
    return nearest;
}

// Limited, the search ends with the next chord and then answers the next gem on any pad. Without limit, a gem
// further off than two windows is none: nobody waits for it.
int DrumTrackWatcherImpl::NextGemAfter(int gem, bool limited) const {
    int chordTick = Gem(gem).mTick, chords = 0;
    for (int next = gem + 1; next <= LastGem(); ++next) {
        if (Gem(next).mTick > chordTick + kChordTicks) {
            chordTick = Gem(next).mTick;
            if (limited && ++chords == 2) return gem + 1;
        }
        if (!limited && Gem(next).mMs > Gem(gem).mMs + 2 * mSlop) return -1;
        if (Gem(next).GetSlot() == Gem(gem).GetSlot()) return next;
    }
    return -1;
}

void DrumTrackWatcherImpl::PollHook(float now) {
    if (!gKickAutoplay || !mState.mIsCurrentTrack || mState.mCheating) return;
    for (; mNextKickGem <= LastGem() && Gem(mNextKickGem).mMs <= now + mState.mSyncOffset; ++mNextKickGem) {
        const int tick = Gem(mNextKickGem).mTick;
        if (Playable(mNextKickGem) && Gem(mNextKickGem).GetSlot() == kKick &&
            !mParent->InCodaFreestyle(tick, true) && !mParent->InFill(tick, true))
            HitGem(now, mNextKickGem, false, false);
    }
}

void DrumTrackWatcherImpl::JumpHook(float) { mNextKickGem = mState.mNextCheatGem; }

// ---- Fills

DrumFillTrackWatcherImpl::DrumFillTrackWatcherImpl(const TrackWatcherSetup& setup)
    : DrumTrackWatcherImpl(setup), mFills(setup.mSongData->GetDrumFillInfo(setup.mTrack)) {}

void DrumFillTrackWatcherImpl::JumpHook(float now) {
    DrumTrackWatcherImpl::JumpHook(now);
    mFillHits = 0;
}

// Whoever left the fill before without its crash begins this one like everybody else.
void DrumFillTrackWatcherImpl::CountFrom(int tick) {
    FillExtent fill;
    if (!mFills->FillExtentAtOrBefore(tick, fill) || fill.mStart == mFillStart) return;
    mFillStart = fill.mStart;
    mFillHits = 0;
}

void DrumFillTrackWatcherImpl::FillSwing(int tick, int slot, int gem, bool completion) {
    static const Symbol kDrumSolo("drum_solo");
    CountFrom(tick);
    if (gem != -1 && mSongData->GetFakeHitGemsInFill()) FakeHitGem(mParent->GetNow(), gem, false);
    const bool onLane = HasSlot(mFills->LanesAt(tick), slot);
    if (onLane) {
        ++mFillHits;
        const int drum = completion && slot == kFillsEnd ? kFillsEnd : mParent->GetVirtualSlot(slot);
        mParent->PlayDrum(drum, true, VelocityBucketToDb(mParent->GetVelocityBucket(slot)), kDrumSolo);
    }
    for (BeatMatchSink* sink : mSinks)
        sink->FillSwing(mState.mTrack, mFillHits, slot, tick, onLane && gem != -1, completion);
}

void DrumFillTrackWatcherImpl::RegisterFill(int tick) {
    for (BeatMatchSink* sink : mSinks) sink->FillComplete(mFillHits, tick);
    ResetFill();
}

void DrumFillTrackWatcherImpl::ResetFill() {
    if (mFillHits == 0) return;
    for (BeatMatchSink* sink : mSinks) sink->FillReset();
    mFillHits = 0;
}

#include "beatmatch/GuitarTrackWatcherImpl.h"

#include "beatmatch/BeatMatchUtl.h"

#include <algorithm>
#include <utility>

namespace {
constexpr float kFretWindow =
    60; // milliseconds that frets may come after a strum, or after a hammer-on's window
}

// ---- What the frets say

// The highest fret held plays a single gem, whatever is held below it; a chord needs exactly its frets.
bool GuitarTrackWatcherImpl::FretsMatch(int gem, int slot) const {
    return Gem(gem).NumSlots() == 1 ? Gem(gem).GetSlot() == slot : Gem(gem).mSlots == mFretsHeld;
}

// A tap below another held fret changes nothing, nor does one of the gem's own frets.
bool GuitarTrackWatcherImpl::HarmlessFretDown(int slot, int gem) const {
    const int fret = SlotBit(slot);
    return fret < (mFretsHeld & ~fret) || (gem != -1 && Gem(gem).HasSlot(slot));
}

bool GuitarTrackWatcherImpl::CanHopo(int gem) const {
    return Gem(gem).mNoStrum && gem > 0 && mState.mLastHitGem == gem - 1 && mState.mLastWasHit &&
           IsHit(gem - 1);
}

float GuitarTrackWatcherImpl::Slop(int gem) const {
    return TrackWatcherImpl::Slop(gem) + (CanHopo(gem) ? kFretWindow : 0);
}

// The one before can no longer be strummed.
void GuitarTrackWatcherImpl::SetLastNoStrumGem(float now, int gem) {
    if (mLastNoStrumGem != -1) SendHopo(now, mLastNoStrumGem);
    mLastNoStrumGem = gem;
}

// ---- Strums and taps

bool GuitarTrackWatcherImpl::Swing(int slot, bool strum, bool doubleHit) {
    const float now = mParent->GetNow();
    const int tick = TickAt(now + mState.mSyncOffset);
    const bool freestyle = mParent->InCodaFreestyle(tick, true);
    if (freestyle) doubleHit = false;
    if (!strum && !freestyle && mParent->InCoda(tick)) return false;
    if (!strum && now == mFinishTime) return false;

    int gem = ClosestGem(now);
    if (!CanBeHit(gem)) {
        const bool hammered = strum && gem == mLastNoStrumGem;
        gem = std::min(gem + 1, LastGem());
        if (hammered) { // the strum belongs to the gem that was played without it
            mLastNoStrumGem = -1;
            SendSwingAtHopo(now, gem);
            return false;
        }
    }
    if (!strum && !freestyle && !mParent->InSolo(Gem(gem).mTick)) return false;

    const bool harmless = !strum && !freestyle && HarmlessFretDown(slot, gem);
    const bool inWindow = InSlopWindow(Gem(gem).mMs, now);
    if (inWindow && CanBeHit(gem)) return SwingAtGem(now, slot, gem, strum, doubleHit, harmless);
    if (harmless || doubleHit) return false;
    if (!inWindow && !strum && !freestyle && !mParent->InSolo(tick)) return false;
    OnMiss(now, slot, gem);
    return true;
}

bool GuitarTrackWatcherImpl::SwingAtGem(float now, int slot, int gem, bool strum, bool doubleHit,
                                        bool harmless) {
    if (FretsMatch(gem, slot)) {
        OnHit(now, slot, gem, false, !strum);
        if (!strum) SetLastNoStrumGem(now, gem);
        return true;
    }
    if (strum && !doubleHit) MissPending(now); // a new strum gives up the one before
    if (!strum && Gem(gem).NumSlots() == 1) {
        OnMiss(now, slot, gem);
        return true;
    }
    if (harmless) return false;
    const bool afterHammerOn = mLastNoStrumGem != -1 && mLastNoStrumGem == gem - 1;
    mPending = {gem, slot, now + kFretWindow, afterHammerOn || doubleHit};
    return true;
}

void GuitarTrackWatcherImpl::MissPending(float now) {
    if (mPending.mGem == -1) return;
    const PendingStrum strum = std::exchange(mPending, {});
    OnMiss(now, strum.mSlot, strum.mGem);
}

// A fret changed while a strum waits. Missing frets may still come; a wrong one settles it.
void GuitarTrackWatcherImpl::TryToFinishSwing(float now, int slot) {
    const int gem = mPending.mGem;
    if (!mState.mEnabled || gem == -1 || now >= mPending.mDeadline) return;
    const int frets = Gem(gem).mSlots;
    const bool single = Gem(gem).NumSlots() == 1 && slot != -1;
    if (single ? slot == Gem(gem).GetSlot() : mFretsHeld == frets) {
        OnHit(now, slot, gem, false, false);
        mPending = {}; // also when the hit went to a fill
        if (Gem(gem).mNoStrum) SendSwingAtHopo(now, gem);
        mFinishTime = now;
    } else if (mFretsHeld & ~frets) {
        MissPending(now);
    }
}

// ---- Frets

void GuitarTrackWatcherImpl::FretButtonDown(int slot) {
    const float now = mParent->GetNow();
    mFretsHeld |= SlotBit(slot);
    const int ended = SustainedGemToKill(slot);
    if (ended != -1) KillSustain(ended);
    TryToFinishSwing(now, slot);
}

void GuitarTrackWatcherImpl::FretButtonUp(int slot) {
    const float now = mParent->GetNow();
    mFretsHeld &= ~SlotBit(slot);
    const int sustained = mState.mSustainedGem;
    if (sustained != -1 && (Gem(sustained).mSlots & ~mFretsHeld)) KillSustain(sustained);
    TryToFinishSwing(now, -1);
}

// Hammer-ons and pull-offs. A wrong one is no miss, but then the gem has to be strummed.
void GuitarTrackWatcherImpl::TryToHopo(float now, int slot, bool down) {
    if (now == mLastHitTime) return;
    const int gem = ClosestUnplayedGem(now);
    if (!CanHopo(gem)) return;
    const float late = now + mState.mSyncOffset - Gem(gem).mMs;
    if (late < -mSlop || late > mSlop + kFretWindow) return;
    if (!CanBeHit(gem) || gem == mBlockedHopoGem) return;

    const bool isHighest = mFretsHeld < 1 << (slot + 1);
    if (FretsMatch(gem, slot) && (isHighest || Gem(gem).NumSlots() > 1))
        return OnHit(now, slot, gem, true, false);
    const int tick = TickAt(now);
    if (mParent->InFill(tick, true)) return FillSwing(tick, slot, -1, false);
    if (down && isHighest && !Gem(gem).HasSlot(slot)) mBlockedHopoGem = gem;
}

// ---- Time

void GuitarTrackWatcherImpl::HitGemHook(float now, int gem, bool hammerOn) {
    if (hammerOn) SetLastNoStrumGem(now, gem);
    mLastHitTime = now;
    mPending = {};
}

void GuitarTrackWatcherImpl::PollHook(float now) {
    if (mPending.mGem != -1 && now > mPending.mDeadline) {
        if (mPending.mForgiven)
            mPending = {};
        else
            MissPending(now);
    }
    if (mLastNoStrumGem != -1 && !InSlopWindow(Gem(mLastNoStrumGem).mMs, now)) SetLastNoStrumGem(now, -1);
}

void GuitarTrackWatcherImpl::JumpHook(float) {
    mPending = {};
    mLastNoStrumGem = -1;
    mBlockedHopoGem = -1;
    mFinishTime = -1;
}

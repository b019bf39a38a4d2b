#include "beatmatch/JoypadTrackWatcherImpl.h"

#include "beatmatch/BeatMatchUtl.h"
#include "beatmatch/TrackWatcherParent.h"

namespace {
constexpr float kChordMs = 50;
}

bool JoypadTrackWatcherImpl::Swing(int slot, bool, bool) {
    if (mState.mSustainedGem != -1) KillSustain(mState.mSustainedGem);
    const float now = mParent->GetNow();
    const int gem = ClosestUnplayedGem(now);
    if (mChord.mGem == gem || IsMissingInChord(slot)) {
        TryToCompleteChord(now, slot);
        return false;
    }
    if (mChord.mGem != -1) MissChord(now, mChord.mSlot, gem);

    const bool single = Gem(gem).NumSlots() == 1;
    const bool onLane = Gem(gem).HasSlot(slot) || (single && slot == -1);
    if (!InSlopWindow(Gem(gem).mMs, now) || !CanBeHit(gem) || !onLane)
        OnMiss(now, slot, gem);
    else if (single)
        OnHit(now, slot, gem, false, false);
    else
        mChord = {gem, SlotBit(slot), slot, now + kChordMs};
    return true;
}

// In a fast passage, the next gem may be nearer before the chord is whole.
bool JoypadTrackWatcherImpl::IsMissingInChord(int slot) const {
    return mChord.mGem != -1 && HasSlot(Gem(mChord.mGem).mSlots & ~mChord.mPressed, slot);
}

void JoypadTrackWatcherImpl::TryToCompleteChord(float now, int slot) {
    const GameGem& gem = Gem(mChord.mGem);
    if (!gem.HasSlot(slot)) return MissChord(now, slot, mChord.mGem);
    mChord.mPressed |= SlotBit(slot);
    if (mChord.mPressed != gem.mSlots) return;
    const int hit = mChord.mGem;
    mChord = {}; // also when the hit goes to the ending's freestyle
    OnHit(now, slot, hit, false, false);
}

void JoypadTrackWatcherImpl::MissChord(float now, int slot, int gem) {
    mChord = {};
    OnMiss(now, slot, gem);
}

void JoypadTrackWatcherImpl::PollHook(float now) {
    if (mChord.mGem != -1 && now > mChord.mDeadline) MissChord(now, mChord.mSlot, mChord.mGem);
}

void JoypadTrackWatcherImpl::FretButtonUp(int slot) {
    const int sustained = mState.mSustainedGem;
    if (sustained != -1 && Gem(sustained).HasSlot(slot)) KillSustain(sustained);
}

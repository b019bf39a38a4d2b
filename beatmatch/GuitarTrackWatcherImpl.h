#pragma once
// Judges a guitar. A strum takes the gem whose frets are held; when the frets are not right yet, it waits for
// them a moment. A changed fret alone plays gems that need no strum, as long as the gem before was hit. In
// solos, frets of the solo row can be tapped.

#include "beatmatch/TrackWatcherImpl.h"
#include "beatmatch/TrackWatcherParent.h"

class GuitarTrackWatcherImpl : public TrackWatcherImpl {
public:
    using TrackWatcherImpl::TrackWatcherImpl;

    bool Swing(int slot, bool strum, bool doubleHit) override;
    void NonStrumSwing(int slot, bool down) override { TryToHopo(mParent->GetNow(), slot, down); }
    void FretButtonDown(int slot) override;
    void FretButtonUp(int slot) override;

protected:
    virtual void AutoCaptureHook() { mPending = {}; }

private:
    // A strum inside a gem's window whose frets were not right yet.
    struct PendingStrum {
        int mGem = -1;
        int mSlot = -1;
        float mDeadline = 0;
        bool mForgiven = false; // is no miss when time runs out
    };

    void PollHook(float now) override;
    void JumpHook(float now) override;
    void HitGemHook(float now, int gem, bool hammerOn) override;
    bool GemCanBePassed(int gem) const override { return gem != mPending.mGem; }
    float Slop(int gem) const override;

    bool SwingAtGem(float now, int slot, int gem, bool strum, bool doubleHit, bool harmless);
    void MissPending(float now);
    void TryToFinishSwing(float now, int slot);
    void TryToHopo(float now, int slot, bool down);
    bool CanHopo(int gem) const;
    bool FretsMatch(int gem, int slot) const;
    bool HarmlessFretDown(int slot, int gem) const;
    void SetLastNoStrumGem(float now, int gem);

    int mFretsHeld = 0;       // mask of lanes
    int mLastNoStrumGem = -1; // hit without a strum; one that still comes for it is absorbed
    int mBlockedHopoGem = -1; // a wrong fret was pressed for it: it must be strummed
    float mFinishTime = -1;   // when frets last completed a strum
    float mLastHitTime = -1000;
    PendingStrum mPending;
};

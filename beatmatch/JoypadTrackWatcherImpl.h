#pragma once
// Judges a plain pad on a guitar part: each button plays its lane, and the lanes of a chord may come one
// after the other within a moment.

#include "beatmatch/TrackWatcherImpl.h"

class JoypadTrackWatcherImpl : public TrackWatcherImpl {
public:
    using TrackWatcherImpl::TrackWatcherImpl;

    bool Swing(int slot, bool strum, bool doubleHit) override;
    void NonStrumSwing(int, bool) override {}
    void FretButtonDown(int) override {}
    void FretButtonUp(int slot) override;

private:
    struct Chord {
        int mGem = -1;
        int mPressed = 0; // mask of lanes
        int mSlot = -1;   // the first of them
        float mDeadline = 0;
    };

    void PollHook(float now) override;
    void JumpHook(float) override { mChord = {}; }
    bool GemCanBePassed(int gem) const override { return gem != mChord.mGem; }
    void HitGemHook(float, int, bool) override { mChord = {}; }
    bool IsMissingInChord(int slot) const;
    void TryToCompleteChord(float now, int slot);
    void MissChord(float now, int slot, int gem);

    Chord mChord;
};

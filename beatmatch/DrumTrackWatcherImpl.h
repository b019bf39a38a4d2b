#pragma once
// Judges drums. Gems that fall together are one cluster, and a hit looks for its own pad in it. In fills and
// in the ending every hit on a marked lane counts and sounds.

#include "beatmatch/TrackWatcherImpl.h"

class FillInfo;

// The kick pedal plays itself: a switch of the game for players without one.
extern bool gKickAutoplay;

class DrumTrackWatcherImpl : public TrackWatcherImpl {
public:
    using TrackWatcherImpl::TrackWatcherImpl;

    bool Swing(int slot, bool strum, bool doubleHit) override;
    void NonStrumSwing(int, bool) override {}
    void FretButtonDown(int) override {}
    void FretButtonUp(int) override {}

protected:
    void PollHook(float now) override;
    void JumpHook(float now) override;
    int NextGemAfter(int gem, bool limited) const override; // on the same pad

private:
    int RelevantGem(int first, int last, int slot) const;

    int mNextKickGem = 0;
};

class DrumFillTrackWatcherImpl : public DrumTrackWatcherImpl {
public:
    explicit DrumFillTrackWatcherImpl(const TrackWatcherSetup& setup);

private:
    void RegisterFill(int tick) override;
    void ResetFill() override;
    void FillSwing(int tick, int slot, int gem, bool completion) override;
    void CodaSwing(int tick, int slot) override { FillSwing(tick, slot, -1, false); }

    void JumpHook(float now) override;
    void CountFrom(int tick);

    const FillInfo* mFills;
    int mFillStart = 0; // of the fill in progress
    int mFillHits = 0;  // on its lanes
};

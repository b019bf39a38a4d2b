#pragma once
// Who gets what a player does on a controller: the beat matcher in a song, panels of the tutorials elsewhere.
// Slots are lanes, 0 to 4; -1 is a strum without a fret.

class BeatMatchController;

class BeatMatchControllerSink {
public:
    virtual ~BeatMatchControllerSink() = default;
    // A strum, a pad hit or a tapped fret; answers whether it was used. `second` tells the two directions of
    // a strum apart; `solo` is a fret of the solo row.
    virtual bool Swing(int /*slot*/, bool /*strum*/, bool /*second*/, bool /*solo*/) { return false; }
    virtual void ReleaseSwing() {}
    // A fret pressed (down) or released, which may be a hammer-on or a pull-off; the slot is the highest one
    // held.
    virtual void NonStrumSwing(int /*slot*/, bool /*down*/) {}
    virtual void MercurySwitch(float /*tilt*/) {}
    virtual void ForceMercurySwitch(bool /*on*/) {}
    virtual void ChangeTrack(int /*direction*/) {}
    virtual void SetTrack(int /*track*/) {}
    virtual void FretButtonDown(int /*slot*/) {}
    virtual void FretButtonUp(int /*slot*/) {}
    virtual void SetController(BeatMatchController*) {}
    virtual void Sweep(unsigned char) {}
};

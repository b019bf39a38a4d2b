#pragma once
// What the judging of a track asks of the player's beat matcher.

class Symbol;

class TrackWatcherParent {
public:
    virtual ~TrackWatcherParent() = default;
    virtual float GetNow() const = 0; // song time in milliseconds
    virtual int GetTick() const = 0;

    virtual float GetWhammyBar() = 0; // 0 at rest, -1 fully pressed
    // Bends by hand and bends driven from outside exclude each other.
    virtual void SetPitchBend(int track, float semitones, bool external) = 0;
    virtual void ResetPitchBend(int track) = 0;

    // Places in the current track; with includeEnd, a fill's last tick still belongs to it.
    virtual bool InFill(int tick, bool includeEnd) const = 0;
    virtual bool FillsEnabled(int tick) const = 0;
    virtual bool InSolo(int tick) const = 0;
    virtual bool InCoda(int tick) const = 0;
    virtual bool InCodaFreestyle(int tick, bool includeEnd) const = 0;
    virtual void SetButtonMashingMode(bool on) = 0;

    // Drum pads: how hard a lane was hit (1 hardest to 6, 0 unknown), which drum it sounds, and sounding it.
    // A fill's sounds can be switched off.
    virtual int GetVelocityBucket(int slot) = 0;
    virtual int GetVirtualSlot(int slot) = 0;
    virtual void PlayDrum(int virtualSlot, bool fillSound, float db, Symbol kind) = 0;
};

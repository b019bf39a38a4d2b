#pragma once
// Who hears how a player does: the player, then the song's audio mixer. Tracks and gems are indices (-1 for
// no gem), times are song milliseconds.

struct PhraseInfo;
class UserGuid;

class BeatMatchSink {
public:
    virtual ~BeatMatchSink() = default;

    // Gems
    virtual void SeeGem(int track, float now, int gem) = 0; // its time has come, played or not
    virtual void Swing(int track, int slot, float now, bool second, bool solo) = 0; // before it is judged
    // hammerOn: hit without a strum by a changed fret; noStrum: by a tap
    virtual void Hit(int track, float now, int gem, bool hammerOn, bool noStrum) = 0;
    virtual void Miss(int track, int slot, float now, int gem) = 0; // a wrong swing, shown at the gem
    virtual void Pass(int track, float now, int gem, bool currentTrack) = 0; // it went by unplayed
    virtual void Ignore(int track, float now, int gem,
                        const UserGuid& user) = 0; // it went by and counts for nothing
    virtual void ImplicitGem(int track, float now, int gem, const UserGuid& user) = 0;
    virtual void PlayGem(int track, float now, int gem) = 0;

    // Tracks
    virtual void Capture(int track, const PhraseInfo& phrase, bool) = 0;
    virtual void Capturing(int track, bool on) = 0;
    virtual void ChangeTrack(const UserGuid& user, int oldTrack, int newTrack) = 0;

    // The controller
    virtual void FretButtonDown(int slot, float now) = 0;
    virtual void FretButtonUp(int slot, float now) = 0;
    virtual void MercurySwitch(bool on, float now) = 0; // tilted
    virtual void FilteredWhammyBar(float value) = 0;    // 0 at rest, -1 fully pressed

    // Hammer-ons and sustains
    virtual void SwingAtHopo(int track, float now, int gem) = 0; // a strum on a gem already hammered: no miss
    virtual void Hopo(int track, float now, int gem) = 0;        // a hammered gem can no longer be strummed
    virtual void ReleaseGem(int track, float now, int gem, float remaining) = 0; // let go early

    virtual void SetCurrentPhrase(int track, const PhraseInfo& phrase) = 0;
    virtual void NoCurrentPhrase(int track) = 0;

    // Drum fills and the ending. onGem: the swing was on a lane of the fill and hit a gem of the chart, or in
    // the ending on one of its lanes.
    virtual void FillSwing(int track, int fillHits, int slot, int tick, bool onGem, bool completion) = 0;
    virtual void FillReset() = 0;
    virtual void FillComplete(int fillHits, int tick) = 0;

    // Where a player who asks for the next or the previous track goes.
    virtual int GetNewTrack(int current, int direction) { return current + direction; }
};

#pragma once
// The effects that a guitar or bass sounds through. The player's effect switch picks a preset; deploying band
// energy and solos add gain; the whammy bar sweeps the effects, and one that is left alone gives way to an
// automatic wah.

#include "core/Dir.h"
#include "game/TrackType.h"

class FxSend;

// Where every sound of a song goes last: through the bass boost, which is an option. Null without one.
FxSend* SongOutput();

class GuitarFx : public virtual Yrn::Object {
    OBJECT_MIXIN(GuitarFx, "GuitarFx");

public:
    explicit GuitarFx(TrackType track) : mTrack(track) {}

    // `songParams` are the song's own settings: (guitar (send ((property value) ...)) ...) and the same for
    // the bass, or null.
    void Load(const DataArray* songParams);
    void PostLoad(FxSend* output); // once the effects' file is there
    FxSend* GetFxSend() const;     // where the instrument's sound goes; null for none

    // Once a frame. `beatFraction` is the place in the current pair of beats.
    void Poll(int effectSwitch, bool deploying, bool gains, float tempo, float beatFraction, float whammy);

private:
    void Fire(const char* trigger) const;
    void ApplySongParams() const;

    const TrackType mTrack;
    ObjDirPtr<ObjectDir> mDir;
    const DataArray* mSongParams = nullptr;

    // As last sent to the effects
    int mPreset = -1;
    bool mGains = false;
    bool mReverb = false;
    bool mAutoWah = false;
    float mWhammy = -1;

    int mStillPolls = 120; // since the whammy bar moved
};

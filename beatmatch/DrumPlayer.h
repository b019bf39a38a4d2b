#pragma once
// Sounds a drum where the song has no recorded drums to let through: in fills and in the ending's freestyle.

#include "core/Symbol.h"

class DataArray;

class DrumPlayer {
public:
    explicit DrumPlayer(DataArray* songAudio); // the song's audio block in the catalogue, may be null

    void Play(int virtualSlot, float db, Symbol kind);

    // Another list of samples than the song's
    void OverrideDrumSamples(DataArray* samples) { mOverride = samples; }
    void ResetDrumSamples() { mOverride = nullptr; }

private:
    const char* SampleName(int virtualSlot) const; // null when the song has no drum samples

    float mAttenuation;
    DataArray* mSongAudio;
    DataArray* mOverride = nullptr;
};

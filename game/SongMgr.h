#pragma once
// The song catalogue: what is known of a song before it is loaded.

#include "core/Symbol.h"

class DataArray;

class SongMgr {
public:
    SongMgr();
    ~SongMgr();

    DataArray* SongAudioData(Symbol song) const;      // its chart, channels and effects; null for none
    float TuningOffset(Symbol song) const;            // cents
    float GetSongGuidePitchVolume(Symbol song) const; // decibels
};

extern SongMgr* TheSongMgr;

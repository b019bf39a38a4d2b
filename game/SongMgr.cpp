#include "game/SongMgr.h"

#include "core/Config.h"
#include "core/DataArray.h"

SongMgr* TheSongMgr = nullptr;

SongMgr::SongMgr() { TheSongMgr = this; }
SongMgr::~SongMgr() { TheSongMgr = nullptr; }

DataArray* SongMgr::SongAudioData(Symbol song) const { return SystemConfig("songs", song, "song"); }

float SongMgr::TuningOffset(Symbol song) const {
    float cents = 0;
    if (const DataArray* entry = SystemConfig("songs", song))
        entry->FindData("tuning_offset_cents", cents, false);
    return cents;
}

float SongMgr::GetSongGuidePitchVolume(Symbol song) const {
    float db = 0;
    if (const DataArray* entry = SystemConfig("songs", song))
        entry->FindData("guide_pitch_volume", db, false);
    return db;
}

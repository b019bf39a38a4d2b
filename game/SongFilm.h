#pragma once
// The film behind a song, for those that have one. The panel that shows it provides itself; the game tells it
// when the song begins again or goes on from another place.

#include "game/GameHost.h"

class SongFilm {
public:
    virtual ~SongFilm() = default;
    virtual void Reset() {}
    virtual void Seek(float /*ms*/) {}
};

extern Provided<SongFilm> TheSongFilm;

// Tells the disc's scripts that films are to take on another look: {video_postproc_signal look}.
void SignalFilmLook(Symbol look);

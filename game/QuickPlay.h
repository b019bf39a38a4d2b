#pragma once
// A song from the command line, without menus: who plays what in which song, then the song, then the results
// as text, and the program ends.
//
//     falwen -song lanterns -part guitar,vocals -difficulty hard [-autoplay]

#include "game/PlayScreen.h"
#include "game/RovuUserMgr.h"
#include "game/TrackDisplay.h"

class QuickPlay : private SetlistHost {
public:
    QuickPlay();
    ~QuickPlay() override;

    void Poll(); // once a frame

private:
    Symbol Song() const override { return mSong; }

    bool SetUpBand(const char* parts, Symbol difficulty, bool autoplay);
    bool HandOutInstruments();
    void PrintResults() const;

    Symbol mSong;
    TrackDisplay mTracks[RovuUserMgr::kNumSlots]; // that show nothing
    PlayScreen mScreen;
};

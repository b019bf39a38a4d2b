#pragma once
// A song from the command line, without menus: who plays what in which song, then the song, then the results
// as text, and the program ends.
//
//     falwen -song lanterns -part guitar,vocals -difficulty hard [-autoplay]

#include "game/ContentMgr.h"
#include "game/PlayScreen.h"
#include "game/RovuUserMgr.h"
#include "game/TrackDisplay.h"

class QuickPlay : private SetlistHost, private ContentMgr::Callback {
public:
    QuickPlay();
    ~QuickPlay() override;

    void Poll(); // once a frame

private:
    Symbol Song() const override { return mSong; }
    void ContentFailed(const char* pack) override;

    // Each is true once it is done.
    bool ChooseSong();
    bool SetUpBand(const char* parts, Symbol difficulty, bool autoplay);
    bool HandOutInstruments();
    bool MountSong() const;

    void PrintHelp() const;
    void PrintResults() const;

    // What the command line asks for.
    Symbol mSong;
    const char* mParts;
    Symbol mDifficulty;
    bool mAutoplay;

    bool mChosen = false;
    TrackDisplay mTracks[RovuUserMgr::kNumSlots]; // that show nothing
    PlayScreen mScreen;
};

#pragma once
// Stands in for the menus when the command line names a song: it seats the band that is asked for, and its
// script hears "band_ready" with the song. Afterwards it prints how that went, and ends the program.
//
//     falwen -song lanterns -part guitar,vocals -difficulty hard [-autoplay]

#include "ui/UIPanel.h"

class QuickPlayPanel : public UIPanel {
    OBJECT_CLASS(QuickPlayPanel, "QuickPlayPanel", UIPanel);

public:
    QuickPlayPanel();

    void Poll() override;

private:
    bool SeatBand() const; // false when the song cannot be played so

    // Each ends the program.
    void QuitWithHelp() const;
    void QuitUnplayable() const;
    void QuitEarly() const; // by the pause's menu
    void QuitWithResults() const;

    void PrintResults(const char* ending) const;

    // What the command line asks for.
    bool mWanted;
    Symbol mSong;
    const char* mParts = "guitar";
    Symbol mDifficulty = "medium";
    bool mAutoplay = false;
};

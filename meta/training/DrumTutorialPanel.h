#pragma once
// Teaches the drums: whoever listens hears every pad that the player hits, as "drum_hit" with its slot, and
// the script can ask where in the bar the song is. Slots name the pads themselves, for left-handed players
// too.

#include "meta/training/TutorialPanel.h"

class DrumTutorialPanel : public TutorialPanel {
    OBJECT_CLASS(DrumTutorialPanel, "DrumTutorialPanel", TutorialPanel);

public:
    void Exit() override;
    bool Swing(int slot, bool strum, bool second, bool solo) override;

private:
    static int Get16th(); // of the bar, from 0

    ObjPtrList<Yrn::Object> mListeners{this};
};

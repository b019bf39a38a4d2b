#pragma once
// The music behind the menus. It is a panel of every screen, so that one piece can fade into the next across
// their changes.

#include "synth/MetaMusic.h"
#include "ui/UIPanel.h"

class MenuMusicPanel : public UIPanel {
    OBJECT_CLASS(MenuMusicPanel, "MenuMusicPanel", UIPanel);

public:
    void Play(const char* stream); // in a loop; one that is playing goes on, and an empty name is silence

    void Poll() override;

private:
    String mStream;
    std::unique_ptr<MetaMusic> mPlaying, mFading;
};

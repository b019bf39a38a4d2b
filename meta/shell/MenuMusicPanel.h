#pragma once
// Music that a screen's script chooses, as after a song. One piece fades into the next.

#include "synth/MetaMusic.h"
#include "ui/UIPanel.h"

class MenuMusicPanel : public UIPanel {
    OBJECT_CLASS(MenuMusicPanel, "MenuMusicPanel", UIPanel);

public:
    void Play(const char* stream); // in a loop; one that is playing goes on, and an empty name is silence

    void Poll() override;
    void Exit() override;
    bool Exiting() override;
    void Unload() override;

private:
    void PollMusic();

    String mStream;
    std::unique_ptr<MetaMusic> mPlaying, mFading;
};

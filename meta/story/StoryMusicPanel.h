#pragma once
// The music of the story's menus, and its bank of sounds. While it is up, what moves with a song moves on the
// interface's clock.

#include "core/ObjDirPtr.h"
#include "meta/shell/Utl.h"
#include "synth/MetaMusic.h"
#include "ui/UIPanel.h"

#include <memory>

class StoryMusicPanel : public UIPanel {
    OBJECT_CLASS(StoryMusicPanel, "StoryMusicPanel", UIPanel);

public:
    StoryMusicPanel();

    void Load() override;
    bool IsLoaded() override;
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;
    bool Exiting() override; // waits for the music to fade
    void Poll() override;

private:
    void UpdateMute();

    LoopPicker mLoops;
    std::unique_ptr<MetaMusic> mMusic;
    ObjDirPtr<ObjectDir> mBank;
    bool mMuted = false; // other music plays
    bool mEnabled = true;
};

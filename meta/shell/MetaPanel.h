#pragma once
// The panel that every menu screen has: while it is loaded it keeps the menus' music, and polls what only
// menus need. The song's clock follows the interface's meanwhile, and the picture gets the post-processing
// that the screen's scenes ask for ("postprocess"). It is never on the play screen, whose clock and picture
// are its own.
//
// MetaPanel::Init is the start-up of everything in the front end that isn't a kind of scene object.

#include "meta/shell/Utl.h"
#include "synth/MetaMusic.h"
#include "ui/UIPanel.h"

#include <array>
#include <memory>

class MetaPanel : public UIPanel {
    OBJECT_CLASS(MetaPanel, "MetaPanel", UIPanel);

public:
    static void Init(); // screens, panels, managers; every subsystem adds its lines
    static void Terminate();
    MetaPanel();
    ~MetaPanel() override;

    void Load() override;
    bool IsLoaded() override;
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;
    bool Exiting() override;
    void Poll() override;
    void Draw() override {}

private:
    void UpdateMute();
    static void UpdatePostProc();
    void OnXMPStateChanged(bool playing);

    std::unique_ptr<MetaMusic> mMusic;
    std::array<ObjDirPtr<ObjectDir>, 2> mBanks; // of the menus' sounds
    bool mMuted = false;                        // other music plays
    bool mMusicEnabled = true;
    LoopPicker mLoops;
};

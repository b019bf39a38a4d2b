#pragma once
// Lets the song's clock run on in real time while no song does: from its first appearance until it unloads.
// What loads meanwhile gets less of each frame.

#include "core/Timer.h"
#include "ui/UIPanel.h"

class GameTimePanel : public UIPanel {
    OBJECT_CLASS(GameTimePanel, "GameTimePanel", UIPanel);

public:
    void Load() override;
    void Unload() override;
    void Enter() override;
    void Poll() override;

private:
    Timer mTimer; // since the last poll
};

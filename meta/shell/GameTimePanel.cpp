#include "meta/shell/GameTimePanel.h"

#include "core/Loader.h"
#include "core/Task.h"
#include "game/GamePanel.h"

const Messages<GameTimePanel> GameTimePanel::kMessages = {};
const Properties<GameTimePanel> GameTimePanel::kProperties = {};

static constexpr float kShortLoadMs = 1, kFullLoadMs = 10; // a frame

void GameTimePanel::Load() {
    UIPanel::Load();
    TheLoadMgr.SetLoadPeriod(kShortLoadMs);
}

void GameTimePanel::Unload() {
    UIPanel::Unload();
    TheLoadMgr.SetLoadPeriod(kFullLoadMs);
    if (TheGamePanel) TheGamePanel->GetPlay().SetDrivesClock(true);
}

void GameTimePanel::Enter() {
    UIPanel::Enter();
    if (TheGamePanel) TheGamePanel->GetPlay().SetDrivesClock(false);
    mTimer.Restart();
}

void GameTimePanel::Poll() {
    if (TheGamePanel && !TheGamePanel->GetPlay().DrivesClock()) {
        const float ms = mTimer.SplitMs() + TheTaskMgr.Seconds(TaskMgr::kSet) * 1000;
        TheTaskMgr.SetSeconds(TheGamePanel->GetPlay().DeJitter(ms) * 0.001f, false);
    }
    mTimer.Restart();
}

#include "meta/shell/NetworkBusyPanel.h"

NetworkBusyPanel* NetworkBusyPanel::sInstance = nullptr;

const Messages<NetworkBusyPanel> NetworkBusyPanel::kMessages = {{"set_busy", &NetworkBusyPanel::SetBusy}};
const Properties<NetworkBusyPanel> NetworkBusyPanel::kProperties = {};

NetworkBusyPanel::~NetworkBusyPanel() {
    if (sInstance == this) sInstance = nullptr;
}

void NetworkBusyPanel::SetTypeDef(DataArray* def) {
    UIPanel::SetTypeDef(def);
    if (def) def->FindData("min_duration", mMinDuration);
}

void NetworkBusyPanel::SetBusy(bool busy) {
    mBusy = busy;
    if (!busy) return;
    if (GetState() != kUp) Enter();
    mTimer.Restart();
}

void NetworkBusyPanel::Enter() {
    UIPanel::Enter();
    mHeightGroup = LoadedDir() ? LoadedDir()->Find<RndGroup>("height.grp") : nullptr;
}

void NetworkBusyPanel::SetHeightFrame(int frame) {
    if (mHeightGroup) mHeightGroup->SetFrame(static_cast<float>(frame), 1);
}

void NetworkBusyPanel::Poll() {
    UIPanel::Poll();
    if (mBusy || !mTimer.Running() || mTimer.SplitMs() <= mMinDuration) return;
    mTimer.Reset();
    Exit();
}

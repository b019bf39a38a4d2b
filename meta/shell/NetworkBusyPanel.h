#pragma once
// Shows that something on the network must be waited for, and holds all buttons back meanwhile. Scripts
// switch it on and off; once shown it stays for a moment, so that it never flickers. One of the overlays.

#include "core/Timer.h"
#include "render/Group.h"
#include "ui/UIPanel.h"

class NetworkBusyPanel : public UIPanel {
    OBJECT_CLASS(NetworkBusyPanel, "NetworkBusyPanel", UIPanel);

public:
    static NetworkBusyPanel* sInstance; // the one there is, or null
    NetworkBusyPanel() { sInstance = this; }
    ~NetworkBusyPanel() override;

    void SetBusy(bool busy);
    void SetHeightFrame(int frame); // that of the help bar, above which it stands

    void SetTypeDef(DataArray* def) override;
    void Enter() override;
    void Poll() override;

private:
    bool mBusy = false;
    Timer mTimer;         // since it was switched on last
    int mMinDuration = 0; // milliseconds
    ObjPtr<RndGroup> mHeightGroup{this};
};

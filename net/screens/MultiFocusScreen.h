#pragma once
// A screen on which all players choose something at the same time, each in a place of their own with an own
// focus: the part and the difficulty before a song. Unlike the lobby's places these are scenes alone: what
// each does stands in their type, which answers "current_option" with the step that the player is at, and in
// the steps' handlers (net/screens/PlayerPanels.h).

#include "meta/shell/RovuScreen.h"
#include "net/screens/PlayerPanels.h"

#include <vector>

class RovuUser;
class User;

class MultiFocusScreen : public RovuScreen {
    OBJECT_CLASS(MultiFocusScreen, "MultiFocusScreen", RovuScreen);

public:
    void SetTypeDef(DataArray* def) override;
    void Enter(UIScreen* from) override;
    void Poll() override;
    void Exit(UIScreen* to) override;
    void UnloadPanels() override;

    void UpdateAll();
    bool AllReady();
    bool GuitarPartsLocked();
    bool LocalsCanSelect();

private:
    DataNode Update(PanelDir* scene);
    DataNode OptionHandle(PanelDir* scene, DataArray* message);
    void TellAll(Symbol message);
    PanelDir* FindScene(const User* user) const;
    static Symbol CurrentOption(PanelDir* scene);

    DataNode OnButtonDown(Args args);
    DataNode OnComponentMsg(Args args);
    DataNode OnComponentFocus(Args args);
    DataNode OnNetComponentMsg(Args args);

    PlayerPanels mPanels;
    std::vector<PanelDir*> mScenes; // by slot, while the panel is loaded
};

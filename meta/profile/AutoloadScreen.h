#pragma once
// A menu screen that first has the players' data loaded: whenever it is there and nothing else goes on, it
// pushes the save screen if there is something to load. Who has pressed a button meanwhile need not press it
// again.

#include "game/RovuUser.h"
#include "meta/shell/RovuScreen.h"
#include "system/JoypadMsgs.h"

#include <optional>

class AutoloadScreen : public RovuScreen {
    OBJECT_CLASS(AutoloadScreen, "AutoloadScreen", RovuScreen);

public:
    void Enter(UIScreen* from) override;
    void Exit(UIScreen* to) override;

    // The first press counts until it has been replayed.
    void RegisterButtonPress(LocalRovuUser* user, JoypadButton button, JoypadAction action);

private:
    struct Press {
        ObjectId mUser;
        JoypadButton mButton;
        JoypadAction mAction;
    };

    bool CanAct() const;
    void AttemptToAutoload();
    void AttemptToProcessButtonMessage();
    DataNode OnTransitionComplete();
    DataNode OnSaveLoadAllComplete();

    std::optional<Press> mPress;
};

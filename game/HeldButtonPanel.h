#pragma once
// A panel that tells a short press from a long one. Its type lists the actions and the seconds that make a
// press long:
//
//     (held_buttons (ACTION_CONFIRM 0.5) (ACTION_OPTION 1.0))
//
// Such a press is held back. When the time is up and the button still down, the type hears "on_button_held";
// when it is let go before, "button_down". Other buttons work as on any panel, but not while one is held
// back.

#include "system/JoypadMsgs.h"
#include "ui/UIPanel.h"

#include <array>
#include <vector>

class HeldButtonPanel : public UIPanel {
    OBJECT_CLASS(HeldButtonPanel, "HeldButtonPanel", UIPanel);

public:
    void Enter() override;
    void Exit() override;
    void Poll() override;

private:
    enum PressState { kIdle, kPending, kFired };
    struct PressRec {
        PressState mState = kIdle;
        JoypadButton mButton = kPadNoButton;
        float mTime = 0; // when it was pressed, on the interface's clock
    };
    struct ActionRec {
        JoypadAction mAction;
        float mHoldTime; // seconds
        std::array<PressRec, kNumPads> mPresses;
    };

    void UpdateHeldButtons();
    ActionRec* FindAction(JoypadAction action);
    void PollPad(int pad, LocalUser* user);
    void Tell(const char* message, LocalUser* user, const PressRec& press, JoypadAction action, int pad);
    DataNode OnButtonDown(Args args);

    std::vector<ActionRec> mActions; // none while it is not up
};

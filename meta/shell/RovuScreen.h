#pragma once
// A screen of the game's menus. Entering, it gives the help bar its texts; leaving, it moves the street
// behind the menus on to the view of the next screen; and while a dialog event is shown over it, the dialog
// gets its buttons. Its type may say more than a UIScreen's:
//
//     (helpbar ((confirm key_choose) (cancel key_back)))    see HelpBarPanel
//     (background_view options)                             a view of "background_panel"
//     (show_helpbar_during_transition 1)

#include "ui/UIScreen.h"

class RovuScreen : public UIScreen {
    OBJECT_CLASS(RovuScreen, "RovuScreen", UIScreen);

public:
    void Enter(UIScreen* from) override;
    void Exit(UIScreen* to) override;
    bool InComponentSelect() const override;
    DataNode Handle(DataArray* message, bool warn) override;

private:
    bool IsEventDialogOnTop() const;
    static void ChangeBackgroundView(UIScreen* from, UIScreen* to);
};

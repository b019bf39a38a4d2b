#include "ui/Utl.h"

#include "core/ObjPtr.h"
#include "ui/UI.h"

int ScrollDirection(const ButtonDownMsg& press, Symbol controllerType, bool vertical) {
    const JoypadAction action = press.GetAction();
    if (!vertical && TheUI && TheUI->OverloadHorizontalNav(action, press.GetButton(), controllerType)) {
        if (action == kActionUp) return -1;
        if (action == kActionDown) return 1;
    }
    if (action == (vertical ? kActionUp : kActionLeft)) return -1;
    return action == (vertical ? kActionDown : kActionRight);
}

int PageDirection(JoypadAction action) { return (action == kActionPageDown) - (action == kActionPageUp); }

bool IsNavAction(JoypadAction action) { return action >= kActionUp && action <= kActionLeft; }

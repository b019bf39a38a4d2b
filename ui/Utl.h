#pragma once
// What a press in a menu means for something that scrolls.

#include "core/Symbol.h"
#include "system/JoypadMsgs.h"

// -1 back, 1 forward, 0 none. A guitar's strum bar also moves horizontal controls.
int ScrollDirection(const ButtonDownMsg& press, Symbol controllerType, bool vertical);
int PageDirection(JoypadAction action);
// Up, right, down and left.
bool IsNavAction(JoypadAction action);

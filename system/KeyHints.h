#pragma once
// The hints at the bottom of the console's own screens: what is written on the keys in somebody's hands, on
// caps like those of the game's menus, and what they do.

#include "platform/OSPicture.h"
#include "platform/Pads.h"

#include <initializer_list>

struct KeyHint {
    JoypadButton mButton;
    OSPicture::Ink mCap;
    const char* mPurpose;
};

int FirstConnectedPad(); // or 0

// In the middle, side by side. `y` is the top of the caps.
void PaintKeyHints(OSPicture& picture, float y, int pad, std::initializer_list<KeyHint> hints);

#pragma once

// What the sources of input call: each takes a pad for every device, instrument or player it serves and tells
// what happens to it.

#include "platform/Pads.h"

#include <string>

constexpr int kNoPad = -1;

// The free pad that the same device had before, or else the lowest free one; kNoPad when all are taken. What
// can be any instrument comes back as the one that the pad was before. `device` tells it from others as far
// as anything does.
int PadsConnect(PadKind kind, PadSource source, const std::string& device = {});
void PadsDisconnect(int pad);

// Another instrument in the same hands: everything held is let go first.
void PadsSetKind(int pad, PadKind kind);

// Two keys or buttons may stand for the same one: it is up again when both are.
void PadsSetButton(int pad, JoypadButton button, bool down, float pressure = 1);
void PadsSetAxis(int pad, JoypadAxis axis, float value);
void PadsPressHome();

void StartControllers();
void StartKeyboardPads();
void PollScriptedPads(); // once a frame

#include "platform/PadSources.h"

#include "platform/Events.h"
#include "platform/Settings.h"

#include <deque>
#include <utility>

namespace {

struct Pad {
    PadKind mKind = PadKind::None;
    PadKind mLastKind = PadKind::None; // before it was disconnected
    PadSource mSource = PadSource::Keyboard;
    std::string mDevice;
    int mHolds[kPadNumButtons] = {};
    float mAxes[kPadNumAxes] = {};
};

Pad sPads[kNumPads];
std::deque<PadEvent> sEvents;
bool sStarted = false;
bool sHomePressed = false;

void ReleaseAll(int index) {
    Pad& pad = sPads[index];
    for (int button = 0; button < kPadNumButtons; button++) {
        if (pad.mHolds[button]) sEvents.push_back({index, JoypadButton(button), false, 0});
        pad.mHolds[button] = 0;
    }
    for (float& axis : pad.mAxes) axis = 0;
}

// Controllers that are lost together may come back in any order, and each belongs to somebody.
int FindFreePad(const std::string& device) {
    int lowest = kNoPad;
    for (int pad = 0; pad < kNumPads; pad++) {
        if (sPads[pad].mKind != PadKind::None) continue;
        if (!device.empty() && sPads[pad].mDevice == device) return pad;
        if (lowest == kNoPad) lowest = pad;
    }
    return lowest;
}

} // namespace

void PadsPoll() {
    if (*SettingText(Setting::Input)) {
        EventsPump();
        return PollScriptedPads();
    }
    if (!sStarted) {
        sStarted = true;
        StartControllers();
        EventsPump(); // brings the controllers that are there already
        StartKeyboardPads();
    }
    EventsPump();
}

bool PadsNextEvent(PadEvent& event) {
    if (sEvents.empty()) return false;
    event = sEvents.front();
    sEvents.pop_front();
    return true;
}

unsigned PadsHeld(int pad) {
    unsigned held = 0;
    for (int button = 0; button < kPadNumButtons; button++) {
        if (sPads[pad].mHolds[button]) held |= 1u << button;
    }
    return held;
}

PadKind PadsKind(int pad) { return sPads[pad].mKind; }
PadSource PadsSource(int pad) { return sPads[pad].mSource; }
float PadsAxis(int pad, JoypadAxis axis) { return sPads[pad].mAxes[axis]; }

bool PadsTakeHome() { return std::exchange(sHomePressed, false); }

int PadsConnect(PadKind kind, PadSource source, const std::string& device) {
    const int pad = FindFreePad(device);
    if (pad == kNoPad) return kNoPad;
    const bool comesBack = source != PadSource::Instrument && sPads[pad].mLastKind != PadKind::None;
    sPads[pad] = {.mKind = comesBack ? sPads[pad].mLastKind : kind, .mSource = source, .mDevice = device};
    return pad;
}

void PadsDisconnect(int pad) {
    if (pad == kNoPad) return;
    sPads[pad].mLastKind = sPads[pad].mKind;
    PadsSetKind(pad, PadKind::None);
}

void PadsSetKind(int pad, PadKind kind) {
    ReleaseAll(pad);
    sPads[pad].mKind = kind;
}

void PadsSetButton(int pad, JoypadButton button, bool down, float pressure) {
    if (pad == kNoPad || button == kPadNoButton) return;
    int& holds = sPads[pad].mHolds[button];
    if (down && holds++ == 0) sEvents.push_back({pad, button, true, pressure});
    if (!down && holds > 0 && --holds == 0) sEvents.push_back({pad, button, false, 0});
}

void PadsSetAxis(int pad, JoypadAxis axis, float value) {
    if (pad != kNoPad) sPads[pad].mAxes[axis] = value;
}

void PadsPressHome() { sHomePressed = true; }

#include "platform/PadSources.h"

#include "platform/Events.h"
#include "platform/OS.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <span>

// Controllers that the host has a layout for ("game controllers"), and USB instruments without one, whose
// buttons follow the order that such instruments share.

namespace {

struct Device {
    SDL_GameController* mController = nullptr;
    SDL_Joystick* mJoystick = nullptr;
    bool mInstrument = false;
    PadKind mKind = PadKind::Guitar;
    int mPad = kNoPad; // while all pads are taken
    Uint8 mHat = SDL_HAT_CENTERED;
    bool mLeftTrigger = false, mRightTrigger = false; // down
};

std::map<SDL_JoystickID, Device> sDevices;

constexpr JoypadButton kControllerButtons[] = {kPadSouth,    kPadEast,  kPadWest, kPadNorth, kPadSelect,
                                               kPadNoButton, kPadStart, kPadL3,   kPadR3,    kPadL1,
                                               kPadR1,       kPadUp,    kPadDown, kPadLeft,  kPadRight};

// The frets or drums; then a guitar tells that it is held upright and that its solo frets are pressed, and
// drums whether a pad or a cymbal was struck.
constexpr JoypadButton kGuitarButtons[] = {kPadWest,     kPadSouth, kPadEast, kPadNorth,  kPadL1,
                                           kPadNoButton, kPadL3,    kPadR2,   kPadSelect, kPadStart};
constexpr JoypadButton kDrumButtons[] = {kPadWest, kPadSouth, kPadEast,   kPadNorth, kPadL1, kPadR1,
                                         kPadL2,   kPadR2,    kPadSelect, kPadStart, kPadL3, kPadR3};
constexpr int kTiltButton = 5;

struct HatButton {
    Uint8 mBit;
    JoypadButton mButton;
};
constexpr HatButton kHatButtons[] = {
    {SDL_HAT_UP, kPadUp}, {SDL_HAT_RIGHT, kPadRight}, {SDL_HAT_DOWN, kPadDown}, {SDL_HAT_LEFT, kPadLeft}};

PadKind KindOf(SDL_Joystick* joystick) {
    const SDL_JoystickType type = SDL_JoystickGetType(joystick);
    const char* name = SDL_JoystickName(joystick);
    auto named = [name](const char* word) { return name && SDL_strcasestr(name, word); };
    if (type == SDL_JOYSTICK_TYPE_GUITAR || named("guitar")) return PadKind::Guitar;
    if (type == SDL_JOYSTICK_TYPE_DRUM_KIT || named("drum")) return PadKind::Drums;
    return PadKind::None;
}

// Its model, and where it tells, which one of them it is.
std::string NameOf(SDL_Joystick* joystick) {
    char model[33];
    SDL_JoystickGetGUIDString(SDL_JoystickGetGUID(joystick), model, sizeof(model));
    const char* const serial = SDL_JoystickGetSerial(joystick);
    return std::string(model) + (serial ? serial : "");
}

void FindPads() {
    for (auto& [id, device] : sDevices) {
        if (device.mPad != kNoPad) continue;
        const PadSource source = device.mInstrument ? PadSource::Instrument : PadSource::Controller;
        device.mPad = PadsConnect(device.mKind, source, NameOf(device.mJoystick));
    }
}

void Connect(int index) {
    if (sDevices.contains(SDL_JoystickGetDeviceInstanceID(index))) return;
    Device device;
    if (SDL_IsGameController(index)) {
        device.mController = SDL_GameControllerOpen(index);
        device.mJoystick = SDL_GameControllerGetJoystick(device.mController);
    } else {
        device.mJoystick = SDL_JoystickOpen(index);
    }
    if (!device.mJoystick) return OSReport("Cannot open a controller: %s\n", SDL_GetError());

    const PadKind kind = KindOf(device.mJoystick);
    device.mInstrument = kind != PadKind::None;
    if (!device.mInstrument && !device.mController) return SDL_JoystickClose(device.mJoystick);
    if (device.mInstrument) device.mKind = kind;
    sDevices[SDL_JoystickInstanceID(device.mJoystick)] = device;
    FindPads();
}

void Disconnect(SDL_JoystickID id) {
    const auto found = sDevices.find(id);
    if (found == sDevices.end()) return;
    PadsDisconnect(found->second.mPad);
    if (found->second.mController) {
        SDL_GameControllerClose(found->second.mController);
    } else {
        SDL_JoystickClose(found->second.mJoystick);
    }
    sDevices.erase(found);
    FindPads();
}

Device* Find(SDL_JoystickID id, bool controller) {
    const auto found = sDevices.find(id);
    if (found == sDevices.end() || (found->second.mController != nullptr) != controller) return nullptr;
    return &found->second;
}

float Unit(int value) { return std::clamp(value / 32767.0f, -1.0f, 1.0f); }

void OnControllerButton(const SDL_ControllerButtonEvent& event) {
    const Device* device = Find(event.which, true);
    if (!device || event.button >= std::size(kControllerButtons)) return;
    const bool down = event.state == SDL_PRESSED;
    if (event.button == SDL_CONTROLLER_BUTTON_GUIDE && down) return PadsPressHome();
    PadsSetButton(device->mPad, kControllerButtons[event.button], down);
}

// Triggers are frets and drums: they answer early on their way, and a trembling finger does not strike twice.
void SetTrigger(int pad, JoypadAxis axis, JoypadButton button, bool& down, float value) {
    constexpr float kPress = 0.3f;
    constexpr float kRelease = 0.2f;
    PadsSetAxis(pad, axis, value);
    if (down == (value > (down ? kRelease : kPress))) return;
    down = !down;
    PadsSetButton(pad, button, down);
}

// A guitar's whammy bar moves the whole range of its axis, from one end at rest.
float Whammy(int value) { return (1 + Unit(value)) / 2; }

void OnControllerAxis(const SDL_ControllerAxisEvent& event) {
    Device* device = Find(event.which, true);
    if (!device || device->mPad == kNoPad) return;
    const int pad = device->mPad;
    const bool realGuitar = device->mInstrument && PadsKind(pad) == PadKind::Guitar;
    switch (event.axis) {
    case SDL_CONTROLLER_AXIS_LEFTX:
        return PadsSetAxis(pad, kAxisLX, Unit(event.value));
    case SDL_CONTROLLER_AXIS_LEFTY:
        return PadsSetAxis(pad, kAxisLY, Unit(event.value));
    case SDL_CONTROLLER_AXIS_RIGHTX:
        return PadsSetAxis(pad, kAxisRX, realGuitar ? Whammy(event.value) : Unit(event.value));
    case SDL_CONTROLLER_AXIS_RIGHTY:
        return PadsSetAxis(pad, kAxisRY, realGuitar ? -std::max(0.0f, Unit(event.value)) : Unit(event.value));
    case SDL_CONTROLLER_AXIS_TRIGGERLEFT:
        return SetTrigger(pad, kAxisTL, kPadL2, device->mLeftTrigger, Unit(event.value));
    case SDL_CONTROLLER_AXIS_TRIGGERRIGHT:
        return SetTrigger(pad, kAxisTR, kPadR2, device->mRightTrigger, Unit(event.value));
    default:
        return;
    }
}

void OnInstrumentButton(const SDL_JoyButtonEvent& event) {
    const Device* device = Find(event.which, false);
    if (!device) return;
    const bool down = event.state == SDL_PRESSED;
    const bool guitar = device->mKind == PadKind::Guitar;
    if (guitar && event.button == kTiltButton) return PadsSetAxis(device->mPad, kAxisRY, down ? -1 : 0);
    const std::span<const JoypadButton> buttons =
        guitar ? std::span<const JoypadButton>(kGuitarButtons) : std::span<const JoypadButton>(kDrumButtons);
    if (event.button < buttons.size()) PadsSetButton(device->mPad, buttons[event.button], down);
}

void OnInstrumentHat(const SDL_JoyHatEvent& event) {
    Device* device = Find(event.which, false);
    if (!device) return;
    for (const HatButton& row : kHatButtons) {
        const bool down = event.value & row.mBit;
        if (down != bool(device->mHat & row.mBit)) PadsSetButton(device->mPad, row.mButton, down);
    }
    device->mHat = event.value;
}

void OnInstrumentAxis(const SDL_JoyAxisEvent& event) {
    constexpr int kWhammyAxis = 2;
    const Device* device = Find(event.which, false);
    if (device && event.axis == kWhammyAxis) PadsSetAxis(device->mPad, kAxisRX, Whammy(event.value));
}

void OnControllerEvent(const SDL_Event& event) {
    switch (event.type) {
    case SDL_JOYDEVICEADDED:
        return Connect(event.jdevice.which);
    case SDL_JOYDEVICEREMOVED:
        return Disconnect(event.jdevice.which);
    case SDL_CONTROLLERBUTTONDOWN:
    case SDL_CONTROLLERBUTTONUP:
        return OnControllerButton(event.cbutton);
    case SDL_CONTROLLERAXISMOTION:
        return OnControllerAxis(event.caxis);
    case SDL_JOYBUTTONDOWN:
    case SDL_JOYBUTTONUP:
        return OnInstrumentButton(event.jbutton);
    case SDL_JOYHATMOTION:
        return OnInstrumentHat(event.jhat);
    case SDL_JOYAXISMOTION:
        return OnInstrumentAxis(event.jaxis);
    default:
        return;
    }
}

} // namespace

bool PadsOverflow() {
    return std::any_of(sDevices.begin(), sDevices.end(),
                       [](const auto& entry) { return entry.second.mPad == kNoPad; });
}

void StartControllers() {
    EventsAddListener(OnControllerEvent);
    // A controller has no way of giving the window its focus back.
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    if (SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) != 0) OSReport("No controllers: %s\n", SDL_GetError());
}

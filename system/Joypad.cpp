#include "system/Joypad.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "system/JoypadClient.h"
#include "system/JoypadMsgs.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

namespace {

struct Pad {
    JoypadData mData;
    PadKind mKind = PadKind::None;
    bool mLocked = false;
};

Pad sPads[kNumPads];

MsgSource& JoypadSubscribers() {
    static MsgSource* source = new MsgSource;
    return *source;
}

bool IsPad(int pad) { return pad >= 0 && pad < kNumPads; }

// ---- Controller types

struct TypeRow {
    PadSource mSource;
    PadKind mKind;
    JoypadType mType;
    const char* mName;
};

constexpr TypeRow kTypes[] = {
    {PadSource::Instrument, PadKind::Guitar, kJoypadGuitar, "wii_kvguitar"},
    {PadSource::Instrument, PadKind::Drums, kJoypadDrums, "wii_kvdrums"},
    {PadSource::Controller, PadKind::Guitar, kJoypadController, "pad_guitar"},
    {PadSource::Controller, PadKind::Drums, kJoypadController, "pad_drums"},
    {PadSource::Controller, PadKind::Plain, kJoypadController, "pad_mic"},
    {PadSource::Keyboard, PadKind::Guitar, kJoypadKeyboard, "key_guitar"},
    {PadSource::Keyboard, PadKind::Drums, kJoypadKeyboard, "key_drums"},
    {PadSource::Keyboard, PadKind::Plain, kJoypadKeyboard, "key_mic"},
};

const DataArray* TypeConfig(Symbol type) {
    const DataArray* joypad = SystemConfig("joypad");
    return joypad ? joypad->FindArray("controllers", type) : nullptr;
}

bool HasFlag(Symbol type, const char* flag) {
    int value = 0;
    if (const DataArray* config = TypeConfig(type)) config->FindData(flag, value);
    return value != 0;
}

void SetControllerType(int index) {
    JoypadData& data = sPads[index].mData;
    for (const TypeRow& row : kTypes) {
        if (row.mSource != PadsSource(index) || row.mKind != PadsKind(index)) continue;
        data.mType = row.mType;
        data.mControllerType = row.mName;
    }
    data.mCymbalMask = 0;
}

// The lanes that have cymbals, while one is struck: a kit tells of them by the first stroke.
int LanesOfStruckCymbals(const JoypadData& data) {
    int lanes = 0, flag = kPadNoButton;
    const DataArray* const config = data.mNewPressed ? TypeConfig(data.mControllerType) : nullptr;
    if (!config || !config->FindData("cymbal_mask", lanes)) return 0;
    config->FindData("cymbal_shift_button", flag);
    return data.IsHeld(JoypadButton(flag)) ? lanes : 0;
}

// Up and down say which of the cymbals it was, and are no presses then.
bool TellsWhichCymbal(const PadEvent& event) {
    const bool upOrDown = event.mButton == kPadUp || event.mButton == kPadDown;
    return upOrDown && event.mDown && LanesOfStruckCymbals(sPads[event.mPad].mData) != 0;
}

// Tells of a controller that came, went, or was changed for another. On a locked pad it stays the same one
// until it goes. The lock goes with it: whoever comes next may not be the player that it was for.
void PollConnection(int index) {
    Pad& pad = sPads[index];
    const PadKind kind = PadsKind(index);
    const bool isConnected = kind != PadKind::None;
    if (kind == pad.mKind && isConnected == pad.mData.mConnected) return;
    pad.mKind = kind;
    const bool wasConnected = std::exchange(pad.mData.mConnected, isConnected);
    if (!isConnected) pad.mLocked = false;
    if (pad.mLocked && wasConnected) return;
    if (pad.mData.mConnected) SetControllerType(index);
    JoypadSubscribers().Export(JoypadConnectionMsg(pad.mData.mUser, pad.mData.mConnected, index), false);
}

// ---- Buttons

constexpr JoypadAction kActions[kPadNumButtons] = {
    kActionNone,    kActionNone,      kActionPageUp,     kActionPageDown, kActionOption, kActionCancel,
    kActionConfirm, kActionOptionAlt, kActionViewModify, kActionNone,     kActionNone,   kActionStart,
    kActionUp,      kActionRight,     kActionDown,       kActionLeft,     kActionUp,     kActionRight,
    kActionDown,    kActionLeft,      kActionNone,       kActionNone,     kActionNone,   kActionNone,
};

constexpr unsigned Bit(int button) { return 1u << button; }
constexpr unsigned kStickButtons = Bit(kPadNumButtons) - Bit(kPadLStickUp);

struct StickButton {
    JoypadButton mButton;
    JoypadAxis mAxis;
    float mSign;
};

constexpr StickButton kLeftStick[] = {{kPadLStickUp, kAxisLY, -1},
                                      {kPadLStickRight, kAxisLX, 1},
                                      {kPadLStickDown, kAxisLY, 1},
                                      {kPadLStickLeft, kAxisLX, -1}};
constexpr StickButton kRightStick[] = {{kPadRStickUp, kAxisRY, -1},
                                       {kPadRStickRight, kAxisRX, 1},
                                       {kPadRStickDown, kAxisRY, 1},
                                       {kPadRStickLeft, kAxisRX, -1}};

// A stick counts as pushed from half way on, and until it is clearly back.
template <int N> unsigned PushedDirections(const JoypadData& data, const StickButton (&directions)[N]) {
    constexpr float kPush = 0.5f;
    constexpr float kRelease = 0.35f;
    unsigned pushed = 0;
    for (const StickButton& row : directions) {
        if (data.mAxes[row.mAxis] * row.mSign > (data.IsHeld(row.mButton) ? kRelease : kPush))
            pushed |= Bit(row.mButton);
    }
    return pushed;
}

unsigned HeldButtons(int index) {
    const JoypadData& data = sPads[index].mData;
    unsigned held = PadsHeld(index) | PushedDirections(data, kLeftStick);
    // An instrument's right stick is its whammy bar and its tilt.
    if (sPads[index].mKind == PadKind::Plain) held |= PushedDirections(data, kRightStick);
    return held;
}

void AddEvents(std::vector<PadEvent>& events, int pad, unsigned buttons, bool down) {
    for (int button = 0; button < kPadNumButtons; button++) {
        if (buttons & Bit(button)) events.push_back({pad, JoypadButton(button), down, down ? 1.0f : 0.0f});
    }
}

std::vector<PadEvent> TakeEvents() {
    std::vector<PadEvent> events;
    for (PadEvent event; PadsNextEvent(event);) events.push_back(event);
    for (int index = 0; index < kNumPads; index++) {
        const unsigned before = sPads[index].mData.mButtons;
        const unsigned after = HeldButtons(index);
        AddEvents(events, index, after & ~before & kStickButtons, true);
        unsigned told = 0;
        for (const PadEvent& event : events) {
            if (event.mPad == index && !event.mDown) told |= Bit(event.mButton);
        }
        // The system's own menu may have seen a release that this layer did not.
        AddEvents(events, index, before & ~after & ~told, false);
    }
    return events;
}

void Send(const PadEvent& event) {
    LocalUser* user = sPads[event.mPad].mData.mUser;
    const JoypadAction action = kActions[event.mButton];
    if (event.mDown) {
        JoypadSubscribers().Export(ButtonDownMsg(user, event.mButton, action, event.mPad), false);
    } else {
        JoypadSubscribers().Export(ButtonUpMsg(user, event.mButton, action, event.mPad), false);
    }
}

// By a fraction of full force.
int Bucket(float strength) {
    constexpr struct {
        float mBelow;
        int mBucket;
    } kBuckets[] = {{0.11f, 0}, {0.31f, 6}, {0.46f, 5}, {0.61f, 4}, {0.77f, 3}, {0.89f, 2}};
    for (const auto& row : kBuckets) {
        if (strength < row.mBelow) return row.mBucket;
    }
    return 1;
}

} // namespace

float JoypadData::GetAxis(Symbol name) const {
    constexpr const char* kNames[kPadNumAxes] = {"LX", "LY", "RX", "RY", "TL", "TR", "SX", "SY", "SZ"};
    const auto found =
        std::find_if(std::begin(kNames), std::end(kNames), [name](const char* axis) { return name == axis; });
    return found == std::end(kNames) ? 0 : mAxes[found - kNames];
}

int JoypadData::GetVelocityBucket(Symbol axis) const {
    const float value = GetAxis(axis);
    return Bucket(value < 0 ? value + 1 : value);
}

int JoypadData::GetPressureBucket(JoypadButton button) const { return Bucket(mPressures[button]); }

void JoypadInit() { PadsPoll(); }

void JoypadPoll() {
    PadsPoll();
    for (int index = 0; index < kNumPads; index++) {
        PollConnection(index);
        for (int axis = 0; axis < kPadNumAxes; axis++) {
            sPads[index].mData.mAxes[axis] = PadsAxis(index, JoypadAxis(axis));
        }
    }
    const std::vector<PadEvent> events = TakeEvents();

    // Receivers see the whole frame's state with its first message: a cymbal is a pad and a second button.
    for (int index = 0; index < kNumPads; index++) {
        JoypadData& data = sPads[index].mData;
        data.mNewPressed = 0;
        for (const PadEvent& event : events) {
            if (event.mPad != index || !event.mDown) continue;
            data.mNewPressed |= Bit(event.mButton);
            data.mPressures[event.mButton] = event.mPressure;
        }
        data.mButtons = HeldButtons(index) | data.mNewPressed;
        if (const int cymbals = LanesOfStruckCymbals(data)) data.mCymbalMask = cymbals;
    }
    for (const PadEvent& event : events)
        if (!TellsWhichCymbal(event)) Send(event);
    for (int index = 0; index < kNumPads; index++) sPads[index].mData.mButtons = HeldButtons(index);
    JoypadClient::PollAll();
}

void JoypadSubscribe(Yrn::Object* receiver) { JoypadSubscribers().AddSink(receiver); }
void JoypadUnsubscribe(Yrn::Object* receiver) { JoypadSubscribers().RemoveSink(receiver); }

JoypadData* JoypadGetPadData(int pad) { return IsPad(pad) ? &sPads[pad].mData : nullptr; }
bool JoypadIsConnectedPadNum(int pad) { return IsPad(pad) && sPads[pad].mData.mConnected; }

Symbol JoypadControllerTypePadNum(int pad) {
    return JoypadIsConnectedPadNum(pad) ? sPads[pad].mData.mControllerType : Symbol("none");
}

JoypadButton JoypadActionToButton(int, JoypadAction action) {
    return JoypadButton(std::find(std::begin(kActions), std::end(kActions), action) - std::begin(kActions));
}

bool JoypadTypeHasLeftyFlip(Symbol type) { return HasFlag(type, "lefty_flip"); }
bool JoypadIsTovrinGuitar(int pad) { return HasFlag(JoypadControllerTypePadNum(pad), "is_tovrin_guitar"); }

void LockWiiJoypad(int pad) {
    if (JoypadIsConnectedPadNum(pad)) sPads[pad].mLocked = true;
}

void UnlockWiiJoypad(int pad) {
    if (!IsPad(pad) || !sPads[pad].mLocked) return;
    sPads[pad].mLocked = false;
    sPads[pad].mKind = PadKind::None; // the next poll tells what is there now
}

void UnlockAllWiiJoypads() {
    for (int pad = 0; pad < kNumPads; pad++) UnlockWiiJoypad(pad);
}

void JoypadAddUser(LocalUser* user) {
    for (Pad& pad : sPads) {
        if (pad.mData.mUser) continue;
        pad.mData.mUser = user;
        return;
    }
}

void JoypadRemoveUser(LocalUser* user) {
    for (Pad& pad : sPads) {
        if (pad.mData.mUser == user) pad.mData.mUser = nullptr;
    }
}

int JoypadGetUsersPadNum(const LocalUser* user) {
    for (int pad = 0; pad < kNumPads; pad++) {
        if (user && sPads[pad].mData.mUser == user) return pad;
    }
    return -1;
}

bool UserHasController(const LocalUser* user) { return JoypadIsConnectedPadNum(JoypadGetUsersPadNum(user)); }

void JoypadSwapPads(int pad1, int pad2) {
    if (IsPad(pad1) && IsPad(pad2)) std::swap(sPads[pad1].mData.mUser, sPads[pad2].mData.mUser);
}

void JoypadSwapUsers(LocalUser* user1, LocalUser* user2) {
    JoypadSwapPads(JoypadGetUsersPadNum(user1), JoypadGetUsersPadNum(user2));
}

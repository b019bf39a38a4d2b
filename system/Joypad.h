#pragma once
// The joypad layer: reads the pads once a frame, sends every press and release to its subscribers as messages
// (system/JoypadMsgs.h), and knows which user holds which pad. Play and menus both listen here.

#include "core/Symbol.h"
#include "platform/Pads.h"

class LocalUser;

namespace Yrn {
class Object;
}

// What a button means in menus.
enum JoypadAction {
    kActionNone = 0,
    kActionConfirm = 1,
    kActionCancel = 2,
    kActionOption = 3,
    kActionStart = 4,
    kActionViewModify = 5,
    kActionUp = 6,
    kActionRight = 7,
    kActionDown = 8,
    kActionLeft = 9,
    kActionPageUp = 10,
    kActionPageDown = 11,
    kActionOption1 = 12, // these two belong to screens that rename a button
    kActionOption2 = 13,
    kActionExtra = 14,
    kActionOptionAlt = 16
};

// The hardware behind a pad. Saved settings keep a delay for each of the 29 types; these are the ones that
// this platform reports.
enum JoypadType : int {
    kJoypadNone = 0,
    kJoypadController = 1,
    kJoypadGuitar = 3,
    kJoypadDrums = 4,
    kJoypadKeyboard = 19,
    kNumJoypadTypes = 29
};

struct JoypadData {
    unsigned mButtons = 0;    // held now, one bit a button; what was only tapped in this frame counts
    unsigned mNewPressed = 0; // pressed in this frame
    float mAxes[kPadNumAxes] = {};
    float mPressures[kPadNumButtons] = {}; // how hard each button was pressed last, 0 to 1
    bool mConnected = false;
    JoypadType mType = kJoypadNone;
    Symbol mControllerType; // the key of its configuration
    unsigned mCymbalMask = 0;
    LocalUser* mUser = nullptr;

    bool IsHeld(JoypadButton button) const { return mButtons >> button & 1; }
    float GetAxis(Symbol name) const; // "LX" to "SZ"

    // How hard a drum pad was hit: 1 the hardest to 6 the softest, 0 for no force at all.
    int GetVelocityBucket(Symbol axis) const;
    int GetPressureBucket(JoypadButton button) const;
    // Whether the kit has a cymbal beside the pad of that lane (2 to 4).
    bool HasCymbal(int lane) const { return mCymbalMask >> lane & 1; }
};

void JoypadInit();
void JoypadPoll();

// Receivers get every message through their Handle, until they unsubscribe or die.
void JoypadSubscribe(Yrn::Object* receiver);
void JoypadUnsubscribe(Yrn::Object* receiver);

// ---- Pads, by their number from 0 to 7

JoypadData* JoypadGetPadData(int pad); // null for a number that is no pad
bool JoypadIsConnectedPadNum(int pad);
Symbol JoypadControllerTypePadNum(int pad); // "none" when nothing is connected
JoypadButton JoypadActionToButton(int pad, JoypadAction action);
// The host's controllers look after their own sleep.
inline void JoypadKeepAlive(int, bool) {}
// Turns a self-calibrating guitar's sensors on and off, through a driver that only the console's own
// controllers have; none of the host's is one.
inline void JoypadSetTovrinMode(int /*pad*/, int /*mode*/) {}

// The configuration of a controller type.
bool JoypadTypeHasLeftyFlip(Symbol type);
bool JoypadIsTovrinGuitar(int pad);

// While locked, a pad keeps reporting the controller it has until that one goes, whatever its user picks up.
void LockWiiJoypad(int pad);
void UnlockWiiJoypad(int pad);
void UnlockAllWiiJoypads();

// ---- Users and their pads

void JoypadAddUser(LocalUser* user);
void JoypadRemoveUser(LocalUser* user);
int JoypadGetUsersPadNum(const LocalUser* user); // -1 for a user without a pad
bool UserHasController(const LocalUser* user);
void JoypadSwapPads(int pad1, int pad2); // the users change places
void JoypadSwapUsers(LocalUser* user1, LocalUser* user2);

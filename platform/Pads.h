#pragma once

// Game controllers as the game reads them: up to eight pads, each a guitar, a drum kit or a plain controller.
// The host's controllers and the computer's keyboard speak through this one layout, so nothing above knows
// which device a press came from. A file of scripted input (FALWEN_INPUT) takes the place of them all.
//
// A plain game controller or a corner of the keyboard starts as a guitar, and becomes whichever instrument
// its player chooses in the game.

// Instruments keep to the layout of a plain controller: a guitar's strum bar is the d-pad's up and down.
enum JoypadButton {
    kPadL2,
    kPadR2,
    kPadL1, // orange fret, drum pedal
    kPadR1,
    kPadNorth, // yellow
    kPadEast,  // red
    kPadSouth, // green
    kPadWest,  // blue
    kPadSelect,
    kPadL3,
    kPadR3,
    kPadStart,
    kPadUp,
    kPadRight,
    kPadDown,
    kPadLeft,
    kPadLStickUp,
    kPadLStickRight,
    kPadLStickDown,
    kPadLStickLeft,
    kPadRStickUp,
    kPadRStickRight,
    kPadRStickDown,
    kPadRStickLeft,
    kPadNumButtons,
    kPadNoButton = kPadNumButtons
};

// Sticks run from -1 (left, up) to 1. A guitar has its whammy bar on RX (0 at rest, 1 pressed) and its tilt
// on RY (0 level, -1 upright). TL and TR are the triggers, SX to SZ motion sensors.
enum JoypadAxis {
    kAxisLX,
    kAxisLY,
    kAxisRX,
    kAxisRY,
    kAxisTL,
    kAxisTR,
    kAxisSX,
    kAxisSY,
    kAxisSZ,
    kPadNumAxes
};

enum class PadKind { None, Plain, Guitar, Drums };

// Where a pad's presses come from: the device's habits differ, its layout does not. Scripted input counts as
// a keyboard's.
enum class PadSource { Controller, Instrument, Keyboard };

constexpr int kNumPads = 8;

struct PadEvent {
    int mPad;
    JoypadButton mButton;
    bool mDown;
    float mPressure; // 0 to 1; 1 where the device does not tell
};

// Takes what the host has to say since the last call.
void PadsPoll();

// The next press or release, in the order they happened; false when there is no more.
bool PadsNextEvent(PadEvent& event);

// The buttons held after all events so far, one bit a button.
unsigned PadsHeld(int pad);

PadKind PadsKind(int pad);
PadSource PadsSource(int pad);
float PadsAxis(int pad, JoypadAxis axis);
// Whoever plays at the keyboard shares it until there are so many controllers, as with F2 to F4.
void PadsShareKeyboard(int pads);
// Which corner of the keyboard plays it, 0 to 3; -1 for a pad that is no keyboard's.
int PadsKeyboardPlayer(int pad);
// What is written on that corner's key for a button, in this keyboard's language; empty when it has none. The
// first player has keys of their own for the menus. Good until the next call.
const char* PadsKeyName(int keyboardPlayer, PadKind kind, JoypadButton button, bool inMenus);

// Whether a controller's guide button or the Home key was pressed since the last call. The game never sees
// them.
bool PadsTakeHome();

// More controllers are connected than there are pads.
bool PadsOverflow();

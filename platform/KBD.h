#pragma once

// The computer's keyboard as the game's text and cheat input; playing instruments on it is the business of
// Pads.h.

#include <string>

// A printable key is its character without modifiers, "a" or "1".
enum KBDKey {
    kKeyBackspace = 8,
    kKeyTab = 9,
    kKeyEnter = 13,
    kKeyEscape = 27,
    kKeyDelete = 127,
    kKeyF1 = 0x101, // to F12 at 0x10C
    kKeyInsert = 0x110,
    kKeyHome,
    kKeyEnd,
    kKeyPageUp,
    kKeyPageDown,
    kKeyLeft,
    kKeyRight,
    kKeyUp,
    kKeyDown,
    kKeyText // no key, but what keys have typed
};

struct KBDPress {
    int mKey;
    bool mShift;
    bool mCtrl;
    bool mAlt;
    std::string mText = {}; // UTF-8
};

void KBDInit(); // keys count from here on

// While somebody types, the keys play no instrument, and the text comes too: with capitals, accents and
// whatever the host's layout does.
void KBDSetTyping(bool typing);
bool KBDIsTyping();

// The next key that was pressed, in order; false when there is no more. Held keys repeat.
bool KBDNextPress(KBDPress& press);

#pragma once
// Tells scripts what is written on the keys in somebody's hands. Its type lists, for a "keyboard", a
// "controller" and an "instrument", the keys of each purpose: as texts, as tokens, or as the pad's buttons,
// whose keys the keyboard knows.

#include "core/Object.h"

class LocalUser;

class KeyNames : public Yrn::Object {
    OBJECT_CLASS(KeyNames, "KeyNames");

public:
    // The texts, none when the device has no such keys. Without a user they are those of the first pad.
    DataArrayPtr Keys(LocalUser* user, Symbol purpose) const;
    // Those that bring further players to the keyboard
    DataArrayPtr FreeCorners() const;
    // The key for somebody who left the keyboard, and an empty text for others
    DataNode WayBack(const LocalUser* user) const;
};

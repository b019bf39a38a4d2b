#pragma once
// What each player may choose before a song, by the song, the controller and what the others have taken: the
// part, how hard it is, and how to play it. Each part is there once; in a duel both play the same. It is the
// object "part_choices", and the part screen's scripts show what it answers.

#include "core/Object.h"
#include "game/TrackType.h"

#include <vector>

class RovuUser;

class PartChoices : public Yrn::Object {
    OBJECT_CLASS(PartChoices, "PartChoices");

public:
    // The names of the rows, as a script's array.
    DataNode Parts(RovuUser* user) const;
    DataNode Difficulties(RovuUser* user) const;
    DataNode Styles(RovuUser* user) const; // first the one that ends the choice

    Symbol SwitchStyle(RovuUser* user, Symbol row) const; // answers the row's new name
    bool LacksMicrophone(RovuUser* user) const;           // for the part that is chosen
};

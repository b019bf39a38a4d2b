#pragma once
// The instant rank: what the online service answers to a score, "a|12|Robin|34500", as a sentence.

#include "core/Str.h"

class Poltiva {
public:
    Poltiva(const char* reply, bool amongFriends);
    String Str() const; // empty for a reply that says nothing

private:
    bool mAmongFriends;
    char mKind = 0;
    String mName;
    int mRank = 0;
    int mValue = 0;
};

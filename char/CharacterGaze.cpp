// What a figure's eyes may look at. Without "CharEyes.eyes" there is nothing to tell.
#include "char/Character.h"

#include "char/CharEyes.h"

#include <cstring>

static CharEyes* FindEyes(Character& figure) { return figure.TryFind<CharEyes>("CharEyes.eyes"); }

void Character::FindInterestObjects(ObjectDir* dir) {
    CharEyes* const eyes = FindEyes(*this);
    if (!eyes || !dir) return;
    eyes->ClearAllInterestObjects();
    const auto add = [&](ObjectDir* from) {
        for (ObjDirItr<CharInterest> interest(from, true); interest; ++interest)
            if (ValidateInterest(interest, from)) eyes->AddInterestObject(interest);
    };
    add(dir);
    for (ObjDirItr<Character> other(dir, true); other; ++other)
        if (std::strcmp(other->Name(), Name()) != 0) add(other);
}

void Character::SetInterestObjects(const ObjPtrList<CharInterest>& interests, ObjectDir* dir) {
    if (CharEyes* const eyes = FindEyes(*this)) eyes->ClearAllInterestObjects();
    AddInterestObjects(interests, dir);
}

void Character::AddInterestObjects(const ObjPtrList<CharInterest>& interests, ObjectDir* dir) {
    CharEyes* const eyes = FindEyes(*this);
    if (!eyes) return;
    for (CharInterest* const interest : interests)
        if (interest && ValidateInterest(interest, dir ? dir : interest->Dir()))
            eyes->AddInterestObject(interest);
}

bool Character::SetFocusInterest(CharInterest* interest, int priority) {
    CharEyes* const eyes = FindEyes(*this);
    return eyes && eyes->SetFocusInterest(interest, priority);
}

void Character::SetInterestFilterFlags(int flags) {
    if (CharEyes* const eyes = FindEyes(*this)) eyes->SetInterestFilterFlags(flags);
}

void Character::ClearInterestFilterFlags() {
    if (CharEyes* const eyes = FindEyes(*this)) eyes->ClearInterestFilterFlags();
}

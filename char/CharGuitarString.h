#pragma once
// Slides a bone of a guitar's string to where the finger presses it; open, it stays at the nut.

#include "char/CharPollable.h"
#include "render/Trans.h"

class CharGuitarString : public CharPollable {
    OBJECT_CLASS(CharGuitarString, "CharGuitarString");
    OBJECT_RECORD(CharGuitarString, 0, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    bool mOpen = false;
    ObjPtr<RndTransformable> mNut{this}, mBridge{this}; // the string's ends
    ObjPtr<RndTransformable> mBend{this};
    ObjPtr<RndTransformable> mTarget{this}; // the finger
};

#pragma once
// What is advanced once a frame by the directory it lives in.

#include "core/Object.h"

#include <list>

class RndPollable : public virtual Yrn::Object {
    OBJECT_MIXIN(RndPollable, "Poll");

public:
    virtual void Poll() {}
    // When its screen or scene begins and ends to run; both run the type's handlers "enter" and "exit".
    virtual void Enter();
    virtual void Exit();
    // The pollables that this one polls itself.
    virtual void ListPollChildren(std::list<RndPollable*>& /*children*/) const {}
};

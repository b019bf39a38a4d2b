#pragma once
// What a figure does each frame is the work of its modifiers: one plays clips, one poses the bones, others
// turn the head or let the hair swing. Each says what it reads and what it changes, and the figure polls them
// in an order in which everybody finds what they read already done (char/CharPollableSorter.h).

#include "render/Poll.h"

#include <list>

class Character;

class CharPollable : public RndPollable {
public:
    // Appends the objects whose state Poll reads, and those whose state it changes. Entries may repeat or be
    // null.
    virtual void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) = 0;

protected:
    Character* Figure() const; // whose modifier it is; null outside of figures
};

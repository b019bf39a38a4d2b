#pragma once

// Gives the stations of a session the objects that are for all of them, as a duplication space. By default
// GlobalDiscovery does that; a program that prefers this way says so before its stations meet.

#include "middleware/duplication/DuplicationSpace.h"

namespace Nimbrel {

class SessionSpace : public DuplicationSpace {
public:
    static inline bool s_bUseSessionSpace = false;

    static SessionSpace& GetInstance();

    void InitializeSpecialRelations();
    bool PSMatch(DuplicatedObject& publisher, DuplicatedObject& subscriber, bool judging) override;

private:
    SessionSpace();
};

} // namespace Nimbrel

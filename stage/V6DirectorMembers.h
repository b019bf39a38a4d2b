#pragma once
// The many properties by which songs' keys direct the band: families of them for each member, and for each
// piece of the drum kit. V6Director answers them as if they were a base's.

#include "core/Face.h"

class V6Director;

struct V6DirectorMembers {
    struct ScriptFace {
        static bool Answer(V6Director& self, Args args, Symbol name, DataNode& result);
        static bool Sync(V6Director& self, DataNode& value, DataArray* path, int index, PropOp op);
    };
};

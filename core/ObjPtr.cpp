#include "core/ObjPtr.h"

#include "core/BinStream.h"
#include "core/Dir.h"

// The reference is read whatever becomes of it: an owner without a directory gets an empty one.
Yrn::Object* ReadObjectName(BinStream& stream, Yrn::Object* owner, ObjectDir* dir, bool& found) {
    String name;
    stream >> name;
    if (owner && !dir) {
        auto* const proxy = gLoadingProxyFromDisk ? dynamic_cast<ObjectDir*>(owner) : nullptr;
        dir = proxy ? proxy : owner->Dir(); // a proxy's own file names what is in it
    }
    found = true;
    if (!owner || !dir || name.empty()) return nullptr;
    Yrn::Object* const object = dir->FindObject(name.c_str());
    found = object != nullptr;
    return object;
}

void WriteObjectName(BinStream& stream, const Yrn::Object* object) {
    stream << (object ? object->Name() : "");
}

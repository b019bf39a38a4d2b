#pragma once
// Names an object without pointing at it: once the object is gone, its id finds nobody. Script values hold
// objects this way, and so does code that runs a script and must know afterwards who survived. Unlike an
// ObjPtr, an id is a plain value that the object knows nothing of, and it does not follow a replacement.

#include <cstdint>

namespace Yrn {
class Object;
}

class ObjectId {
public:
    constexpr ObjectId() = default; // nobody's: all bits 0
    explicit ObjectId(Yrn::Object* object);

    Yrn::Object* Get() const; // null once it is gone
    explicit operator bool() const { return Get() != nullptr; }
    bool operator==(const ObjectId&) const = default;

private:
    friend class Yrn::Object;
    void Retire();

    uint32_t mSlot = 0;   // in the table of the objects that have an id
    uint32_t mSerial = 0; // tells the slot's tenants apart
};

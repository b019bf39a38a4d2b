#include "core/ObjectId.h"

#include "core/Object.h"

#include <vector>

namespace {

struct Slot {
    Yrn::Object* object = nullptr;
    uint32_t serial = 0;
    uint32_t nextFree = 0;
};

// Slot 0 stays empty: it is what nobody's id finds, and it ends the list of free slots. Never destroyed,
// since objects die until the very end.
std::vector<Slot>& Slots() {
    static auto& slots = *new std::vector<Slot>(1);
    return slots;
}
uint32_t sFirstFree = 0;

uint32_t TakeSlot() {
    if (sFirstFree != 0) return std::exchange(sFirstFree, Slots()[sFirstFree].nextFree);
    Slots().emplace_back();
    return static_cast<uint32_t>(Slots().size() - 1);
}

} // namespace

// An object gets its id when it is first asked for one; most never are.
ObjectId::ObjectId(Yrn::Object* object) {
    if (!object) return;
    ObjectId& id = object->mId;
    if (id.mSlot == 0) {
        id.mSlot = TakeSlot();
        Slot& slot = Slots()[id.mSlot];
        slot.object = object;
        id.mSerial = ++slot.serial;
    }
    *this = id;
}

Yrn::Object* ObjectId::Get() const {
    const Slot& slot = Slots()[mSlot];
    return slot.serial == mSerial ? slot.object : nullptr;
}

void ObjectId::Retire() {
    if (mSlot == 0) return;
    Slot& slot = Slots()[mSlot];
    slot.object = nullptr;
    slot.nextFree = std::exchange(sFirstFree, mSlot);
}

#include "core/Face.h"

namespace {

unsigned HashName(const char* name) {
    const auto address = reinterpret_cast<std::uintptr_t>(name);
    return static_cast<unsigned>((address * 0x9E3779B97F4A7C15u) >> 40);
}

} // namespace

void FaceIndex::Build(const char* const* names, std::size_t stride, std::size_t count) const {
    unsigned slots = 4;
    while (slots < count * 2) slots *= 2;
    mMask = slots - 1;
    mSlots = std::make_unique<Slot[]>(slots);
    for (std::size_t i = 0; i < count; ++i) {
        const char* text =
            *reinterpret_cast<const char* const*>(reinterpret_cast<const char*>(names) + i * stride);
        const char* name = Symbol(text).Str();
        unsigned at = HashName(name) & mMask;
        while (mSlots[at].name) at = (at + 1) & mMask;
        mSlots[at] = {name, static_cast<int>(i)};
    }
}

int FaceIndex::Lookup(Symbol name) const {
    for (unsigned at = HashName(name.Str()) & mMask; mSlots[at].name; at = (at + 1) & mMask) {
        if (mSlots[at].name == name.Str()) return mSlots[at].entry;
    }
    return -1;
}

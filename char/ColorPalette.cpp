#include "char/ColorPalette.h"

#include "core/Contains.h"

const Messages<ColorPalette> ColorPalette::kMessages = {};

const Properties<ColorPalette> ColorPalette::kProperties = {
    {"colors", &ColorPalette::SyncColors},
};

bool ColorPalette::SyncColors(ColorPalette& self, DataNode& value, DataArray* path, int index, PropOp op) {
    const bool found = PropSync(self.mColors, value, path, index, op);
    if (found && op != kPropGet && op != kPropSize) self.Sync();
    return found;
}

// An object may refer to it many times, and let go of it when it hears of the change.
void ColorPalette::Sync() {
    std::vector<ObjectId> owners;
    for (ObjRef* const ref : Refs()) {
        const ObjectId owner(ref->RefOwner());
        if (!Contains(owners, owner)) owners.push_back(owner);
    }
    for (const ObjectId owner : owners)
        if (auto* const user = dynamic_cast<User*>(owner.Get())) user->PaletteChanged(*this);
}

// Colours once came in pairs, of which the first is kept.
void ColorPalette::SyncFields(Record& record, int revision) {
    if (revision > 0) return record(mColors);
    std::vector<std::pair<Yrn::Color, Yrn::Color>> pairs;
    record(pairs);
    mColors.clear();
    for (const auto& [first, second] : pairs) mColors.push_back(first);
}

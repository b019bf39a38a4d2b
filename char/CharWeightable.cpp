#include "char/CharWeightable.h"

const Messages<CharWeightable> CharWeightable::kMessages = {};

const Properties<CharWeightable> CharWeightable::kProperties = {
    {"weight", &CharWeightable::OwnWeight, &CharWeightable::SetWeight},
    {"weight_owner", &CharWeightable::WeightOwner, &CharWeightable::SetWeightOwner},
};

void CharWeightable::SyncRecord(Record& record) {
    const int revision = record.Revision(2);
    record(mWeight);
    if (revision < 2) return;
    record(mWeightOwner);
    SetWeightOwner(mWeightOwner);
}

// A copy keeps the weight that its source was following.
void CharWeightable::Copy(const Yrn::Object* from, CopyType type) {
    const auto* other = dynamic_cast<const CharWeightable*>(from);
    if (!other) return;
    if (type == kCopyShared) return SetWeightOwner(other->WeightOwner());
    mWeight = other->Weight();
    SetWeightOwner(this);
}

void CharWeightable::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (mWeightOwner.Object() == from) SetWeightOwner(dynamic_cast<CharWeightable*>(to));
}

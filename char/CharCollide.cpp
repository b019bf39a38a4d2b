#include "char/CharCollide.h"

#include "core/Record.h"
#include "render/Utl.h"

const Messages<CharCollide> CharCollide::kMessages = {
    {"compute_radius", &CharCollide::ComputeRadius},
};

const Properties<CharCollide> CharCollide::kProperties = {
    {"shape", &CharCollide::mShape},          {"radius", &CharCollide::mRadius, &CharCollide::ResetRadius},
    {"max_length", &CharCollide::mMaxLength}, {"min_length", &CharCollide::mMinLength},
    {"flags", &CharCollide::mFlags},
};

void CharCollide::ComputeRadius() { mWorldRadius = mRadius * Length(WorldXfm().m.y); }

// As it was made in red, as it is in white.
void CharCollide::Highlight() {
    constexpr int kSegments = 8;
    const Transform& place = WorldXfm();
    const std::pair<float, Yrn::Color> skins[] = {{mRadius, {1, 0, 0}}, {mWorldRadius, {1, 1, 1}}};
    for (const auto& [radius, color] : skins) {
        if (IsCigar())
            UtilDrawCigar(place, radius, mMinLength, mMaxLength, color, kSegments);
        else if (mShape == kSphere || mShape == kInsideSphere)
            UtilDrawSphere(place.v, radius, color, kSegments);
    }
}

void CharCollide::SyncRecord(Record& record) {
    const int revision = record.Revision(5);
    Yrn::Object::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    record(mShape, mRadius);
    if (revision > 4) record(mMinLength);
    if (revision > 2) record(mMaxLength);
    if (record.Loading()) {
        mFlags = 0;
        ResetRadius();
    }
    if (revision > 1) record(mFlags);
    if (revision > 3) record(mWorldRadius);
}

void CharCollide::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndTransformable::Copy(from, type);
    const auto* other = dynamic_cast<const CharCollide*>(from);
    if (!other) return;
    mShape = other->mShape;
    mRadius = other->mRadius;
    mMaxLength = other->mMaxLength;
    mMinLength = other->mMinLength;
    mFlags = other->mFlags;
    mWorldRadius = other->mWorldRadius;
}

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

void CharCollide::SyncFields(Record& record, int revision) {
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

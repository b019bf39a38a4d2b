#include "render/Lit.h"

#include "core/Record.h"

#include <algorithm>

namespace {

constexpr int kLitRevision = 1;

} // namespace

const Messages<RndLight> RndLight::kMessages = {
    {"set_showing", &RndLight::SetShowing},
};

const Properties<RndLight> RndLight::kProperties = {
    {"type", &RndLight::GetType, &RndLight::SetLightType},
    {"color", &RndLight::GetColor, &RndLight::SetColor},
    {"color_owner", &RndLight::ColorOwner, &RndLight::SetColorOwner},
    {"range", &RndLight::Range, &RndLight::SetRange},
    {"topradius", &RndLight::mTopRadius},
    {"botradius", &RndLight::mBotRadius},
    {"texture", &RndLight::mTexture},
    {"texture_xfm", &RndLight::mTextureXfm},
    {"only_projection", &RndLight::mOnlyProjection},
    {"showing", &RndLight::mShowing},
    {"animate_color_from_preset", &RndLight::mAnimateColorFromPreset},
    {"animate_position_from_preset", &RndLight::mAnimatePositionFromPreset},
};

RndLight::RndLight() { mColorOwner = this; }

const char* RndLight::TypeToStr(Type type) {
    constexpr const char* kNames[] = {"Point", "Directional", "Fake Spot", "Projected"};
    return type >= kPoint && type <= kProjected ? kNames[type] : "Invalid";
}

float RndLight::Intensity() const {
    const Yrn::Color& color = GetColor();
    return std::max({color.r, color.g, color.b, 1.0f});
}

void RndLight::SetShadowCasters(const ObjPtrList<RndDrawable>* casters) {
    if (casters)
        mShadowCasters = *casters;
    else
        mShadowCasters.clear();
}

void RndLight::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndTransformable::Replace(from, to);
    if (from == mColorOwner.Object()) SetColorOwner(dynamic_cast<RndLight*>(to));
}

void RndLight::SyncRecord(Record& record) {
    record.Revision(kLitRevision);
    Yrn::Object::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    SyncFields(record);
}

void RndLight::SyncFields(Record& record) {
    ObjPtr<RndLight> owner(this, mColorOwner == this ? nullptr : mColorOwner.Ptr());
    record(mType, mColor, owner, mRange, mTopRadius, mBotRadius);
    record(mTexture, mTextureXfm, mOnlyProjection, mShowing);
    record(mAnimateColorFromPreset, mAnimatePositionFromPreset);
    if (record.Loading()) SetColorOwner(owner);
}

void RndLight::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndTransformable::Copy(from, type);
    const auto* other = dynamic_cast<const RndLight*>(from);
    if (!other) return;
    const bool showing = mShowing;
    Record::CopyFields(*other, *this, [](RndLight& each, Record& record) { each.SyncFields(record); });
    if (type == kCopyPartial) mShowing = showing;
    // A shared copy shares the colour as well.
    if (type == kCopyShared) SetColorOwner(other->mColorOwner);
}

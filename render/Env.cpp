#include "render/Env.h"

#include "core/Record.h"

namespace {

constexpr int kEnvRevision = 1;

// A field that the ambient-and-fog owner keeps.
template <auto Field> bool Owned(RndEnviron& self, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(self.AmbientFogOwner()->*Field, value, path, index, op);
}

} // namespace

RndEnviron* RndEnviron::sCurrent = nullptr;
Vector3 RndEnviron::sCurrentPos;
bool RndEnviron::sCurrentPosSet = false;

const Messages<RndEnviron> RndEnviron::kMessages = {
    {"add_light", &RndEnviron::AddLight},
    {"remove_light", &RndEnviron::RemoveLight},
};

const Properties<RndEnviron> RndEnviron::kProperties = {
    {"lights", &RndEnviron::mLights},
    {"ambient_color", Owned<&RndEnviron::mAmbientColor>},
    {"ambient_alpha", &RndEnviron::AmbientAlpha, &RndEnviron::SetAmbientAlpha},
    {"ambient_fog_owner", &RndEnviron::AmbientFogOwner, &RndEnviron::SetAmbientFogOwner},
    {"fog_enable", Owned<&RndEnviron::mFogEnable>},
    {"fog_start", Owned<&RndEnviron::mFogStart>},
    {"fog_end", Owned<&RndEnviron::mFogEnd>},
    {"fog_color", Owned<&RndEnviron::mFogColor>},
    {"fade_out", &RndEnviron::mFadeOut},
    {"fade_start", &RndEnviron::mFadeStart},
    {"fade_end", &RndEnviron::mFadeEnd},
    {"fade_max", &RndEnviron::mFadeMax},
    {"left_out", &RndEnviron::mLeftOut},
    {"left_opaque", &RndEnviron::mLeftOpaque},
    {"right_opaque", &RndEnviron::mRightOpaque},
    {"right_out", &RndEnviron::mRightOut},
    {"animate_from_preset", &RndEnviron::mAnimateFromPreset},
    {"use_color_adjust", &RndEnviron::mUseColorAdjust},
    COLOR_XFM_PROPERTIES(RndEnviron, mColorAdjust),
};

RndEnviron::RndEnviron() { mAmbientFogOwner = this; }

RndEnviron::~RndEnviron() {
    if (sCurrent == this) sCurrent = nullptr;
}

void RndEnviron::Select(const Vector3* position) {
    sCurrent = this;
    sCurrentPosSet = position;
    if (position) sCurrentPos = *position;
}

void RndEnviron::AddLight(RndLight* light) {
    if (light && mLights.find(light) == mLights.end()) mLights.push_back(light);
}

RndLight* RndEnviron::FirstPointLight() const {
    for (RndLight* light : mLights)
        if (light && light->GetType() == RndLight::kPoint) return light;
    return nullptr;
}

void RndEnviron::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from == mAmbientFogOwner.Object()) SetAmbientFogOwner(dynamic_cast<RndEnviron*>(to));
}

void RndEnviron::SyncRecord(Record& record) {
    record.Revision(kEnvRevision);
    Yrn::Object::SyncRecord(record);
    SyncFields(record);
}

void RndEnviron::SyncFields(Record& record) {
    ObjPtr<RndEnviron> owner(this, mAmbientFogOwner == this ? nullptr : mAmbientFogOwner.Ptr());
    record(mLights, mAmbientColor, owner, mFogEnable, mFogStart, mFogEnd, mFogColor);
    record(mFadeOut, mFadeStart, mFadeEnd, mFadeMax, mLeftOut, mLeftOpaque, mRightOpaque, mRightOut);
    record(mUseColorAdjust);
    mColorAdjust.SyncRecord(record);
    record(mAnimateFromPreset);
    if (record.Loading()) SetAmbientFogOwner(owner);
}

void RndEnviron::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RndEnviron*>(from);
    if (!other) return;
    Record::CopyFields(*other, *this, [](RndEnviron& each, Record& record) { each.SyncFields(record); });
    // A shared copy shares ambient colour and fog as well.
    if (type == kCopyShared) SetAmbientFogOwner(other->mAmbientFogOwner);
}

RndEnvironTracker::RndEnvironTracker(RndEnviron* environ, const Vector3* position) {
    if (environ && environ != mFormer) environ->Select(position);
}

RndEnvironTracker::~RndEnvironTracker() {
    if (mFormer == RndEnviron::sCurrent) return;
    if (mFormer)
        mFormer->Select(mFormerPosSet ? &mFormerPos : nullptr);
    else
        RndEnviron::sCurrent = nullptr;
}

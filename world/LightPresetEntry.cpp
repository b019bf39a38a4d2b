#include "world/LightPresetEntry.h"

#include "core/Dir.h"
#include "core/Record.h"
#include "render/Cam.h"

#include <limits>

// ---- Script face: most of it is only to be read

namespace {

const Properties<SpotlightEntry> kSpotlightProperties = {
    {"intensity", [](SpotlightEntry& entry) { return entry.mIntensity; }},
    {"color", [](SpotlightEntry& entry) { return entry.mColor; }},
    {"target", &SpotlightEntry::mTarget},
    {"subpart", [](SpotlightEntry& entry) { return entry.mSubpart; }},
    {"flare_enabled", [](SpotlightEntry& entry) { return entry.mFlareEnabled; }},
    {"bottom_radius", &SpotlightEntry::mBottomRadius},
};

const Properties<EnvironmentEntry> kEnvironmentProperties = {
    {"ambient_color", &EnvironmentEntry::mAmbientColor},
    {"fog_enable", [](EnvironmentEntry& entry) { return entry.mFogEnable; }},
    {"fog_start", [](EnvironmentEntry& entry) { return entry.mFogStart; }},
    {"fog_end", [](EnvironmentEntry& entry) { return entry.mFogEnd; }},
    {"fog_color", &EnvironmentEntry::mFogColor},
};

const Properties<EnvLightEntry> kLightProperties = {
    {"position", &EnvLightEntry::mPosition},
    {"color", [](EnvLightEntry& entry) { return entry.mColor.Pack(); }},
    {"range", [](EnvLightEntry& entry) { return entry.mRange; }},
    {"type", [](EnvLightEntry& entry) { return RndLight::TypeToStr(entry.mType); }},
};

const Properties<SpotlightDrawerEntry> kDrawerProperties = {
    {"total", [](SpotlightDrawerEntry& entry) { return entry.mTotal; }},
    {"base_intensity", [](SpotlightDrawerEntry& entry) { return entry.mBaseIntensity; }},
    {"smoke_intensity", [](SpotlightDrawerEntry& entry) { return entry.mSmokeIntensity; }},
};

} // namespace

bool PropSync(SpotlightEntry& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kSpotlightProperties.Sync(entry, value, path, index, op);
}
bool PropSync(EnvironmentEntry& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kEnvironmentProperties.Sync(entry, value, path, index, op);
}
bool PropSync(EnvLightEntry& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kLightProperties.Sync(entry, value, path, index, op);
}
bool PropSync(SpotlightDrawerEntry& entry, DataNode& value, DataArray* path, int index, PropOp op) {
    return kDrawerProperties.Sync(entry, value, path, index, op);
}

// ---- Spotlights

// What shines brighter than white has that in its intensity.
void SpotlightEntry::SetColor(const Yrn::Color& color) {
    mColor = Yrn::Color(Clamp(0, 1, color.r), Clamp(0, 1, color.g), Clamp(0, 1, color.b)).Pack();
}

void SpotlightEntry::Capture(Spotlight& spot, int parts) {
    if (parts & kColoring) {
        SetIntensity(spot.GetIntensity());
        SetColor(spot.GetColor());
    }
    if (parts & kTargeting) {
        mTarget = spot.Target();
        mSubpart = spot.TargetSubpart();
        mRotation = mTarget ? ByteQuat() : ByteQuat(Yrn::Quat(spot.LocalXfm().m));
    }
    if (parts && spot.FlareEnabled()) mFlareEnabled = true;
    mBottomRadius = spot.BottomRadius();
}

Yrn::Quat SpotlightEntry::CalculateDirection(Spotlight& spot) const {
    auto* const dir = dynamic_cast<ObjectDir*>(mTarget.Ptr());
    RndTransformable* const aim = mSubpart.Null() ? mTarget.Ptr()
                                  : dir           ? dir->TryFind<RndTransformable>(mSubpart.Str())
                                                  : nullptr;
    if (!mTargetValid || !aim) return mRotation.ToQuat();
    Yrn::Matrix3 rotation = spot.LocalXfm().m;
    spot.CalculateDirection(aim, rotation);
    return Yrn::Quat(rotation);
}

void SpotlightEntry::Animate(const SpotlightEntry& to, float part, Spotlight& spot) {
    Yrn::Quat direction;
    Interp(CalculateDirection(spot), to.CalculateDirection(spot), part, direction);
    mRotation.Set(direction);
    SetIntensity(Interp(Intensity(), to.Intensity(), part));
    Yrn::Color color;
    Interp(Yrn::Color(mColor), Yrn::Color(to.mColor), part, color);
    SetColor(color);
    mBottomRadius = Interp(mBottomRadius, to.mBottomRadius, part);
    if (part != 1) return;
    mFlareEnabled = to.mFlareEnabled;
    mTargetValid = to.mTargetValid;
    mTarget = to.mTarget;
    mSubpart = to.mSubpart;
}

bool SpotlightEntry::operator==(const SpotlightEntry& other) const {
    return mIntensity == other.mIntensity && mFlareEnabled == other.mFlareEnabled &&
           mTargetValid == other.mTargetValid && mTarget.Ptr() == other.mTarget.Ptr() &&
           mSubpart == other.mSubpart && mColor == other.mColor && mRotation == other.mRotation &&
           mBottomRadius == other.mBottomRadius;
}

void SpotlightEntry::SyncRecord(Record& record, int revision) {
    float intensity = Intensity();
    Yrn::Quat rotation = mRotation.ToQuat();
    Yrn::Color color(mColor);
    record(intensity, rotation, color);
    if (record.Loading()) {
        SetIntensity(intensity);
        mRotation.Set(rotation);
        SetColor(color);
        if (!mTarget.Load(record.Stream())) mTargetValid = false;
    } else {
        record(mTarget);
    }
    record(mSubpart);
    if (revision > 1) record(mFlareEnabled);
    if (revision > 1 && revision < 9) record.Skip<int>();
    if (revision > 17) record(mBottomRadius);
    if (revision < 8) mSubpart = Spotlight::FigureSubpart(mTarget, mSubpart);
    if (mTarget || !mTargetValid) mRotation = ByteQuat();
}

// ---- Environments

void EnvironmentEntry::Capture(RndEnviron& environ) {
    mAmbientColor = environ.AmbientColor();
    mFogEnable = environ.FogEnable();
    mFogStart = environ.FogStart();
    mFogEnd = environ.FogEnd();
    mFogColor = environ.FogColor();
}

void EnvironmentEntry::AnimateFog(const EnvironmentEntry& to, float part) {
    const float farthest =
        RndCam::sCurrent ? RndCam::sCurrent->FarPlane() : std::numeric_limits<float>::max();
    if (to.mFogEnable) Interp(mFogColor, to.mFogColor, part, mFogColor);
    mFogStart = Interp(mFogStart, to.mFogEnable ? to.mFogStart : farthest, part);
    mFogEnd = Interp(mFogEnd, to.mFogEnable ? to.mFogEnd : farthest, part);
    if (part == 1) mFogEnable = to.mFogEnable;
}

void EnvironmentEntry::Animate(const EnvironmentEntry& to, float part, RndEnviron&) {
    Interp(mAmbientColor, to.mAmbientColor, part, mAmbientColor);
    AnimateFog(to, part);
}

bool EnvironmentEntry::operator==(const EnvironmentEntry& other) const {
    return mFogEnable == other.mFogEnable && mFogStart == other.mFogStart && mFogEnd == other.mFogEnd &&
           mAmbientColor == other.mAmbientColor && mFogColor == other.mFogColor;
}

void EnvironmentEntry::SyncRecord(Record& record, int) {
    record(mAmbientColor, mFogEnable, mFogStart, mFogEnd, mFogColor);
}

// ---- Lights

void EnvLightEntry::Capture(RndLight& light) {
    mColor = light.GetColor();
    mRotation.Set(light.WorldXfm().m);
    mPosition = light.WorldXfm().v;
    mRange = light.Range();
    mType = light.GetType();
}

void EnvLightEntry::Animate(const EnvLightEntry& to, float part, RndLight&) {
    Interp(mColor, to.mColor, part, mColor);
    mRange = Interp(mRange, to.mRange, part);
    Interp(mRotation, to.mRotation, part, mRotation);
    Interp(mPosition, to.mPosition, part, mPosition);
}

bool EnvLightEntry::operator==(const EnvLightEntry& other) const {
    return mRange == other.mRange && mType == other.mType && mRotation == other.mRotation &&
           mPosition == other.mPosition && mColor == other.mColor;
}

void EnvLightEntry::SyncRecord(Record& record, int) {
    record(mRotation, mPosition, mColor);
    mColor.a = 1;
    record(mRange, mType);
}

// ---- Drawers

void SpotlightDrawerEntry::Capture(SpotlightDrawer& drawer) {
    const SpotlightDrawer::SpotDrawParams& params = drawer.Params();
    mTotal = params.mTotal;
    mBaseIntensity = params.mBaseIntensity;
    mSmokeIntensity = params.mSmokeIntensity;
}

void SpotlightDrawerEntry::Animate(const SpotlightDrawerEntry& to, float part, SpotlightDrawer&) {
    mTotal = Interp(mTotal, to.mTotal, part);
    mBaseIntensity = Interp(mBaseIntensity, to.mBaseIntensity, part);
    mSmokeIntensity = Interp(mSmokeIntensity, to.mSmokeIntensity, part);
}

void SpotlightDrawerEntry::SyncRecord(Record& record, int) {
    record(mBaseIntensity, mSmokeIntensity, mTotal);
}

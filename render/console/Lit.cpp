#include "render/console/Lit.h"

#include "core/Config.h"
#include "core/DataArray.h"
#include "core/DataFunc.h"
#include "platform/GX.h"
#include "render/console/Cam.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kInfinity = 1e18f; // as far as a directional light stands
constexpr float kDegrees = 180 / 3.14159f;

float gsGlobalSpecularIntensityScale = 0.25f;

DataNode OnSetSpecularScale(DataArray* call) {
    gsGlobalSpecularIntensityScale = call->Float(1);
    return 0;
}

} // namespace

void WiiLight::Init() {
    if (const DataArray* const config = SystemConfig("rnd"))
        config->FindData("specular_intensity_scale", gsGlobalSpecularIntensityScale);
    DataRegisterFunc("set_global_specular_intensity_scale", OnSetSpecularScale);
}

void WiiLight::Select(GXLightID diffuse, GXLightID specular) {
    if (OnlyProjection()) return;
    Yrn::Color color = GetColor();
    color.a = 0;
    GXInitLightColor(mDiffuse, MakeGXColor(color));
    if (GetType() == kProjected) {
        GXInitLightDistAttn(mDiffuse, Range() * 0.5f, 0.3f, GX_DA_STEEP);
        GXInitLightSpot(mDiffuse, GetLightFieldOfView() * 0.5f, GX_SP_FLAT);
    } else {
        // Its colour times its intensity at a quarter of the range.
        GXInitLightAttn(mDiffuse, Intensity(), 0, 0, 0, 4 / std::max(Range(), 1e-6f), 0);
    }
    SelectPosition();
    GXLoadLightObjImm(mDiffuse, diffuse);
    mSpecularId = specular;
    GXInitLightColor(mSpecular, MakeGXColor(color));
    mSpecularChanged = true;
}

void WiiLight::SelectPosition() {
    const Transform& view = WiiCam::CurrentView();
    Vector3 direction, position;
    Multiply(WorldXfm().m.y, view.m, direction);
    switch (GetType()) {
    case kPoint:
        Multiply(WorldXfm().v, view, position);
        GXInitLightPos(mDiffuse, position.x, position.y, position.z);
        return;
    case kDirectional:
        GXInitLightPos(mDiffuse, -kInfinity * direction.x, -kInfinity * direction.y,
                       -kInfinity * direction.z);
        break;
    case kProjected:
        Multiply(CalcAdjustedPos(), view, position);
        GXInitLightPos(mDiffuse, position.x, position.y, position.z);
        GXInitLightDir(mDiffuse, direction.x, direction.y, direction.z);
        break;
    default:
        break;
    }
    GXInitSpecularDir(mSpecular, direction.x, direction.y, direction.z);
}

// ---- The cone

// The sides of a cylinder never meet, and no light can be placed at infinity: it gets a very slim cone.
float WiiLight::ApexDistance() const {
    const float distance = TopRadius() / ((BotRadius() - TopRadius()) / Range());
    return std::isfinite(distance) ? distance : 1000 * Range();
}

Vector3 WiiLight::CalcAdjustedPos() {
    Vector3 apex;
    Multiply({0, -ApexDistance(), 0}, WorldXfm(), apex);
    return apex;
}

float WiiLight::GetLightFieldOfView() const {
    return 2 * std::atan2(BotRadius(), Range() + ApexDistance()) * kDegrees;
}

// ---- Highlights

void WiiLight::SetSpecularFactor(float power) {
    if (!mSpecularId) return;
    const float half = std::clamp(power, 1.f, 256.f) / 2;
    GXInitLightAttn(mSpecular, 0, 0, gsGlobalSpecularIntensityScale * Intensity(), half, 0, 1 - half);
    mSpecularChanged = true;
}

void WiiLight::SetSpecularTarget(const Sphere& sphere) {
    if (GetType() != kPoint || !mSpecularId) return;
    Vector3 direction = sphere.center - WorldXfm().v;
    Multiply(direction, WiiCam::CurrentView().m, direction);
    direction = Normalized(direction);
    GXInitSpecularDir(mSpecular, direction.x, direction.y, direction.z);
    mSpecularChanged = true;
}

void WiiLight::CommitChanges() {
    if (mSpecularId && mSpecularChanged) GXLoadLightObjImm(mSpecular, mSpecularId);
    mSpecularChanged = false;
}

#include "render/console/Env.h"

#include "render/console/Lit.h"
#include "render/console/Mat.h"
#include "render/console/Stats.h"

namespace {

constexpr int kLights = 8;

} // namespace

template <class F> void WiiEnviron::ForLights(F function) {
    for (RndLight* light : Lights())
        if (light) function(*static_cast<WiiLight*>(light));
}

void WiiEnviron::Select(const Vector3* position) {
    SelectLights();
    RndEnviron::Select(position);
}

void WiiEnviron::SelectLights() {
    WiiMat::Forget();
    ForLights([](WiiLight& light) { light.Unselect(); }); // another may get the slot that one had
    mDirLights = !FirstPointLight();
    mDiffuseLightMask = mSpecularLightMask = 0;
    const RndLight::Type wanted = mDirLights ? RndLight::kDirectional : RndLight::kPoint;
    const int slots = mSpecularUsed ? kLights / 2 : kLights;
    int slot = 0, projected = 0;
    for (RndLight* light : Lights()) {
        if (slot == slots) break;
        if (!light || !light->Showing()) continue;
        if (light->GetType() != wanted) {
            if (light->GetType() != RndLight::kProjected) continue;
            mProjLightSelected = true;
            if (light->OnlyProjection() || projected == kMaxProjected) continue;
            ++projected;
        }
        const GXLightID diffuse = GXLightID(GX_LIGHT0 << slot);
        const GXLightID specular = mSpecularUsed ? GXLightID(GX_LIGHT4 << slot) : GX_LIGHT_NULL;
        static_cast<WiiLight*>(light)->Select(diffuse, specular);
        mDiffuseLightMask |= diffuse;
        mSpecularLightMask |= specular;
        ++slot;
    }
    TheNgStats->mLights += slot;
}

void WiiEnviron::SetSpecularFactor(float power) {
    mSpecularUsed = true;
    ForLights([power](WiiLight& light) { light.SetSpecularFactor(power); });
    CommitChanges(); // also for further passes and instances, which have no target
}

void WiiEnviron::SetSpecularTarget(const Sphere& sphere) {
    if (mDirLights) return;
    ForLights([&](WiiLight& light) { light.SetSpecularTarget(sphere); });
}

void WiiEnviron::CommitChanges() {
    ForLights([](WiiLight& light) { light.CommitChanges(); });
}

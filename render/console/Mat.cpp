// What a selection sends besides the texture-environment stages, which are in MatStages.cpp.

#include "render/console/Mat.h"

#include "platform/GX.h"
#include "render/Rnd.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Env.h"
#include "render/console/Stats.h"

const WiiMat* WiiMat::sCurrent = nullptr;
WiiMat::Kind WiiMat::sCurrentKind = kMesh;
bool WiiMat::sUsesModel = false;
std::optional<Transform> WiiMat::sSelectedModel, WiiMat::sCurrentModelXfm;
bool WiiMat::sDrawWithGreenMask = false;

WiiMat::~WiiMat() {
    if (sCurrent == this) Forget();
}

WiiMat& WiiMat::OrDefault(RndMat* mat) { return static_cast<WiiMat&>(mat ? *mat : *TheRnd->DefaultMat()); }

bool WiiMat::IsSpecular() const {
    const auto seen = [](float channel) { return (Truncate(channel * 255) & 255) != 0; };
    return !mPrelit && mSpecularRGB.a > 1 &&
           (seen(mSpecularRGB.r) || seen(mSpecularRGB.g) || seen(mSpecularRGB.b));
}

bool WiiMat::IsInvisible() const {
    const bool takesAlpha = mBlend == kBlendSrcAlpha || mBlend == kBlendSrcAlphaAdd;
    const bool leavesDepth = mZMode == kZModeDisable || mZMode == kZModeTransparent;
    return takesAlpha && leavesDepth && !mPrelit && !mNextPass && !mFur && MakeGXColor(mColor).a == 0;
}

void WiiMat::SetCurrentModelTransform(const Transform* xfm) {
    if (xfm)
        sCurrentModelXfm = *xfm;
    else
        sCurrentModelXfm.reset();
}

// ---- Selection. Cameras and environments make the current material forgotten when they are selected.

bool WiiMat::IsSelected(Kind kind) const {
    return sCurrent == this && !mDirty && sCurrentKind == kind &&
           (!sUsesModel || sSelectedModel == sCurrentModelXfm);
}

void WiiMat::Selected(Kind kind) {
    sCurrent = this;
    sCurrentKind = kind;
    sSelectedModel = sCurrentModelXfm;
    mDirty = 0;
    ++TheNgStats->mMats;
}

RndMat* WiiMat::Select() {
    if (IsSelected(kMesh)) return nullptr;
    sUsesModel = false;
    WiiEnviron* const env = WiiEnviron::Current();
    const bool specular = IsSpecular();
    GXSetCullMode(!mCull ? GX_CULL_NONE : WiiCam::sMirrored ? GX_CULL_BACK : GX_CULL_FRONT);
    SetColors(env, specular);
    const int channels = SetLightChannels(env, specular);
    GXSetNumChans(channels);
    SetPixels();
    SetFog(env);

    Supply supply;
    SetStageState(supply, channels, specular);
    if (mRimAlwaysShow && RndCam::sCurrent) SetRimLighting(supply);
    if (env && TheRnd->PostProcsEnabled()) {
        if (mBlend != kBlendSrc && mBlend != kBlendAdd) SetFade(supply, *env);
        SetColorXfm(supply, *env);
    }
    if (env && mProjLights && mUseEnviron && env->HasProjectedLights()) SetProjectedLights(supply, *env);
    Finish(supply);
    Selected(kMesh);
    return mNextPass;
}

void WiiMat::SelectParticles() {
    if (IsSelected(kParticles)) return;
    sUsesModel = false;
    WiiEnviron* const env = WiiEnviron::Current();
    GXSetCullMode(GX_CULL_NONE);
    GXSetChanAmbColor(GX_COLOR0A0, env ? MakeGXColor(env->AmbientColor()) : GXColor{255, 255, 255, 255});
    for (const GXChannelID channel : {GX_COLOR0, GX_ALPHA0})
        GXSetChanCtrl(channel, mUseEnviron, GX_SRC_REG, GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
    GXSetNumChans(1);
    SetPixels();
    GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});

    Supply supply;
    SetStageState(supply, 1, false);
    Finish(supply);
    Selected(kParticles);
}

void WiiMat::Finish(const Supply& supply) {
    GXSetNumIndStages(0);
    GXSetNumTexGens(supply.mCoords);
    GXSetNumTevStages(supply.mStages);
}

// ---- Light

void WiiMat::SetColors(WiiEnviron* env, bool specular) const {
    Yrn::Color material = mColor;
    if (mBlend == kBlendPreMultAlpha)
        material.Set(mColor.r * mColor.a, mColor.g * mColor.a, mColor.b * mColor.a);
    const GXColor color = MakeGXColor(material);
    const GXColor ambient = MakeGXColor(env ? env->AmbientColor() : Yrn::Color(0, 0, 0));
    GXSetChanMatColor(GX_COLOR0A0, color);
    GXSetChanAmbColor(GX_COLOR0A0, ambient);
    if (specular) {
        GXSetChanMatColor(GX_COLOR1A1, MakeGXColor({mSpecularRGB.r, mSpecularRGB.g, mSpecularRGB.b}));
        GXSetChanAmbColor(GX_COLOR1A1, {0, 0, 0, 255});
    } else {
        GXSetChanMatColor(GX_COLOR1A1, color);
        GXSetChanAmbColor(GX_COLOR1A1, ambient);
    }
    GXSetChanCtrl(GX_ALPHA0, true, GX_SRC_REG, mPrelit ? GX_SRC_VTX : GX_SRC_REG, 0, GX_DF_NONE, GX_AF_NONE);
    GXSetChanCtrl(GX_ALPHA1, true, GX_SRC_REG, mPrelit ? GX_SRC_REG : GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
}

// Answers how many channels are in use. The second one holds the highlights, or for vertices that bring
// their own light what the lights add to it.
int WiiMat::SetLightChannels(WiiEnviron* env, bool specular) const {
    if (!mUseEnviron) {
        GXSetChanCtrl(GX_COLOR0, false, GX_SRC_REG, mPrelit ? GX_SRC_VTX : GX_SRC_REG, 0, GX_DF_NONE,
                      GX_AF_NONE);
        return 1;
    }
    const unsigned lights = env ? env->DiffuseLightMask() : 0;
    const GXAttnFn attenuation = env && env->DirLights() ? GX_AF_NONE : GX_AF_SPOT;
    const GXDiffuseFn diffuse =
        ShaderOptions().mFlags & MatShaderOptions::kBillboard ? GX_DF_NONE : GX_DF_CLAMP;
    if (mPrelit) {
        GXSetChanCtrl(GX_COLOR0, true, GX_SRC_REG, GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
        GXSetChanAmbColor(GX_COLOR1A1, {0, 0, 0, 0});
        GXSetChanCtrl(GX_COLOR1, true, GX_SRC_REG, GX_SRC_REG, lights, diffuse, attenuation);
        return 2;
    }
    GXSetChanCtrl(GX_COLOR0, true, GX_SRC_REG, GX_SRC_REG, lights, diffuse, attenuation);
    if (!specular) {
        GXSetChanCtrl(GX_COLOR1, false, GX_SRC_REG, GX_SRC_VTX, 0, GX_DF_NONE, GX_AF_NONE);
        return 1;
    }
    if (env) env->SetSpecularFactor(mSpecularRGB.a);
    GXSetChanCtrl(GX_COLOR1, true, GX_SRC_REG, GX_SRC_REG, env ? env->SpecularLightMask() : 0, GX_DF_NONE,
                  GX_AF_SPEC);
    return 2;
}

void WiiMat::SetFog(WiiEnviron* env) const {
    // What adds, subtracts or leaves the picture would bring the fog's colour with it.
    const bool takesFog = mBlend == kBlendSrc || mBlend == kBlendSrcAlpha || mBlend == kBlendMultiply ||
                          mBlend == kBlendPreMultAlpha;
    RndCam* const cam = RndCam::sCurrent;
    if (!mFog || !takesFog || !env || !env->FogEnable() || !cam) return GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});
    GXSetFog(cam->YFov() == 0 ? GX_FOG_ORTHO_LIN : GX_FOG_PERSP_LIN, env->FogStart(), env->FogEnd(),
             cam->NearPlane(), cam->FarPlane(), MakeGXColor(env->FogColor()));
}

// ---- Alpha, depth and blending

void WiiMat::SetPixels() const {
    SetAlphaCutout(mAlphaCut, mAlphaThreshold);
    SetZBufferMode(mZMode);
    SetFrameBlend(mBlend);
}

void WiiMat::SetAlphaCutout(bool on, int threshold) {
    GXSetAlphaCompare(on ? GX_GREATER : GX_ALWAYS, on ? uint8_t(threshold) : 0);
}

void WiiMat::SetZBufferMode(ZMode mode) {
    struct Depth {
        bool mTest;
        GXCompare mCompare;
        bool mWrite;
    };
    constexpr Depth kDepth[] = {{false, GX_NEVER, false},
                                {true, GX_LESS, true},
                                {true, GX_LEQUAL, false},
                                {true, GX_ALWAYS, true},
                                {true, GX_LEQUAL, true}};
    const Depth& depth = kDepth[mode];
    GXSetZMode(depth.mTest, depth.mCompare, depth.mWrite);
}

void WiiMat::SetFrameBlend(Blend blend) {
    struct Blending {
        GXBlendMode mMode;
        GXBlendFactor mSource, mDestination;
    };
    constexpr Blending kBlending[] = {
        {GX_BM_BLEND, GX_BL_ZERO, GX_BL_ONE},     {GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO},
        {GX_BM_BLEND, GX_BL_ONE, GX_BL_ONE},      {GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA},
        {GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_ONE}, {GX_BM_SUBTRACT, GX_BL_ONE, GX_BL_ONE},
        {GX_BM_BLEND, GX_BL_DSTCLR, GX_BL_ZERO},  {GX_BM_BLEND, GX_BL_ONE, GX_BL_INVSRCALPHA},
    };
    const Blending& blending = kBlending[blend];
    GXSetBlendMode(blending.mMode, blending.mSource, blending.mDestination);
}

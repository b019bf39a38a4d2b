// A material's texture-environment stages: how textures, lit colour and the environment's effects add up.

#include "core/Rot.h"
#include "platform/GX.h"
#include "render/Rnd.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Env.h"
#include "render/console/Lit.h"
#include "render/console/Mat.h"
#include "render/console/Tex.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace {

// Each use has a constant colour of its own.
constexpr int kMaskConstant = 0, kEmissiveConstant = 1, kFadeConstant = 2, kProjectedConstant = 3;
constexpr GXColor kGreenMaskColor = {0, 1, 0, 0};
constexpr int kMaxProjected = 3;
constexpr int kMaxMaps = 8;

std::unique_ptr<WiiTex> sGradientTex; // from white to black: what is left of a thing that fades
std::unique_ptr<WiiTex> sBlobTex;     // black with a white rim

GXTevKColorID ConstantId(int number) { return GXTevKColorID(GX_KCOLOR0 + number); }
unsigned TexMtx(int number) { return GX_TEXMTX2 + 3 * number; }
unsigned PTTexMtx(int number) { return GX_PTTEXMTX0 + 3 * number; }

// Directions looked up in a picture of what surrounds the camera.
constexpr Transform kDirectionToPicture({0.5f, 0, 0, 0, 0, 1, 0, -0.5f, 0}, {0.5f, 0.5f, 0});

} // namespace

void WiiMat::Init() {
    sGradientTex = WiiTex::MakePicture(64, [](int x, int) { return 1 - x / 63.f; });
    sBlobTex = WiiTex::MakePicture(128, [](int x, int y) {
        const float distance = std::hypot((x - 64) / 75.f, (y - 64) / 75.f);
        return (distance - 0.7f) / 0.4f;
    });
}

void WiiMat::Terminate() {
    sGradientTex.reset();
    sBlobTex.reset();
    Forget();
}

GXTexMapID WiiMat::SelectTexture(Supply& supply, RndTex* tex) const {
    const GXTexMapID map = supply.NextMap();
    auto* const texture = static_cast<WiiTex*>(tex);
    texture->SetTexWrapMode(mTexWrap, mTexWrap);
    texture->Select(map);
    return map;
}

// ---- Texture coordinates

void WiiMat::LoadTexGenMatrix() const {
    Mtx matrix;
    Transform xfm;
    Yrn::Matrix3 toTexture;
    Transpose(mTexXfm.m, toTexture);
    const Yrn::Matrix3 camera = RndCam::sCurrent ? RndCam::sCurrent->WorldXfm().m : Yrn::Matrix3();
    switch (int(mTexGen)) {
    case kTexGenXfm:
    case kTexGenXfmOrigin:
        MakeWiiMtxTex(mTexXfm, mTexGen == kTexGenXfm, matrix);
        return GXLoadTexMtxImm(matrix, GX_TEXMTX0, GX_MTX2x4);
    case kTexGenSphere: {
        // Half-way between how the picture stands and how the camera does.
        Yrn::Matrix3 turned, toCamera;
        Multiply(toTexture, camera, turned);
        Vector3 euler;
        MakeEuler(turned, euler);
        MakeRotMatrix(Vector3(euler.x / 2, euler.y, euler.z / 2), turned, false);
        Transpose(camera, toCamera);
        Multiply(toCamera, turned, xfm.m);
        Multiply(xfm, kDirectionToPicture, xfm);
        break;
    }
    case kTexGenProjected: {
        constexpr Transform kFlat({1, 0, 0, 0, 0, 1, 0, -1, 0}, {});
        Invert(mTexXfm, xfm);
        if (sCurrentModelXfm) Multiply(*sCurrentModelXfm, xfm, xfm);
        Multiply(xfm, kFlat, xfm);
        sUsesModel = true;
        break;
    }
    case kTexGenEnviron: {
        constexpr Yrn::Matrix3 kSwapped(1, 0, 0, 0, 0, 1, 0, 1, 0);
        Multiply(toTexture, camera, xfm.m);
        Multiply(kSwapped, xfm.m, xfm.m);
        Multiply(xfm, kDirectionToPicture, xfm);
        break;
    }
    default:
        return;
    }
    MakeWiiMtx(xfm, matrix);
    GXLoadTexMtxImm(matrix, GX_TEXMTX0, GX_MTX3x4);
}

void WiiMat::SetTexGen(Supply& supply, GXTexCoordID coord) const {
    if (!supply.mTexMtx) LoadTexGenMatrix();
    supply.mTexMtx = true;
    constexpr GXTexGenSrc kSources[] = {GX_TG_TEX0, GX_TG_TEX0,  GX_TG_NRM,  GX_TG_POS,
                                        GX_TG_TEX0, GX_TG_BINRM, GX_TG_TEX0, GX_TG_TEX0};
    const bool plain = mTexGen == kTexGenNone || mTexGen > kTexGenEnviron;
    GXSetTexCoordGen2(coord, GX_TG_MTX2x4, kSources[mTexGen], plain ? GX_IDENTITY : GX_TEXMTX0);
}

Transform WiiMat::ModelView() {
    sUsesModel = true;
    Transform xfm = WiiCam::CurrentView();
    if (sCurrentModelXfm) Multiply(*sCurrentModelXfm, xfm, xfm);
    return xfm;
}

void WiiMat::SetModelviewTexGen(Supply& supply) const {
    if (supply.mModelView) return;
    supply.mModelView = true;
    Mtx matrix;
    MakeWiiMtx(ModelView(), matrix);
    GXLoadTexMtxImm(matrix, kModelViewTexMtx, GX_MTX3x4);
}

// ---- Textures and lit colour

void WiiMat::SetStageState(Supply& supply, int channels, bool specular) const {
    const bool alphaMatters = mAlphaCut || (mBlend != kBlendSrc && mBlend != kBlendAdd);
    auto* const diffuse = static_cast<WiiTex*>(mDiffuseTex.Ptr());
    GXTexCoordID coord = GX_TEXCOORD_NULL, shineCoord = GX_TEXCOORD_NULL;
    GXTexMapID map = GX_TEXMAP_NULL, shineMap = GX_TEXMAP_NULL;
    GXTevColorArg color = GX_CC_ONE;
    GXTevAlphaArg alpha = GX_CA_KONST;
    if (diffuse) {
        map = SelectTexture(supply, diffuse);
        SetTexGen(supply, coord = supply.NextCoord());
        if (!diffuse->IsIntensity()) color = GX_CC_TEXC;
        if (alphaMatters) alpha = GX_CA_TEXA;
    }
    if (mSpecularMap) {
        shineMap = mSpecularMap == diffuse ? map : SelectTexture(supply, mSpecularMap);
        shineCoord = coord;
        if (!diffuse) SetTexGen(supply, shineCoord = supply.NextCoord());
    }

    GXTevColorArg before = GX_CC_ZERO;
    GXTevAlphaArg alphaBefore = GX_CA_ZERO;
    if (sDrawWithGreenMask) {
        GXSetTevKColor(ConstantId(kMaskConstant), kGreenMaskColor);
        before = GX_CC_KONST;
    }
    if (channels == 2) {
        // The texture of the shine only where there is a map of its own: see IsSpecular.
        TevStage stage = {
            .mCoord = specular ? shineCoord : coord,
            .mMap = specular ? shineMap : map,
            .mChannel = GX_COLOR1A1,
            .mColor = {GX_CC_ZERO, specular && !mSpecularMap ? GX_CC_ONE : color, GX_CC_RASC, before},
            .mAlpha = {GX_CA_ZERO, alpha, GX_CA_RASA, GX_CA_ZERO},
            .mColorConstant = ConstantColor(kMaskConstant)};
        if (specular) stage.mAlpha[1] = stage.mAlpha[2] = GX_CA_ZERO;
        supply.Add(stage);
        before = GX_CC_CPREV;
        alphaBefore = GX_CA_APREV;
    }
    supply.Add({.mCoord = coord,
                .mMap = map,
                .mChannel = GX_COLOR0A0,
                .mColor = {GX_CC_ZERO, color, GX_CC_RASC, before},
                .mAlpha = {GX_CA_ZERO, alpha, GX_CA_RASA, alphaBefore},
                .mColorConstant = ConstantColor(kMaskConstant),
                .mScale = mIntensify ? GX_CS_SCALE_2 : GX_CS_SCALE_1});

    // A compressed picture's alpha is the green of a second one.
    if (diffuse && diffuse->HasAlphaMap() && alphaMatters) {
        const GXTexMapID alphaMap = supply.NextMap();
        diffuse->SelectAlpha(alphaMap);
        supply.Add({.mCoord = coord,
                    .mMap = alphaMap,
                    .mChannel = GX_COLOR0A0,
                    .mAlpha = {GX_CA_ZERO, GX_CA_TEXA, GX_CA_RASA, GX_CA_ZERO},
                    .mSwap = GX_TEV_SWAP1});
    }
    if (mEmissiveMap && mEmissiveMultiplier > 0) SetEmissive(supply, coord, map);
}

void WiiMat::SetEmissive(Supply& supply, GXTexCoordID diffuseCoord, GXTexMapID diffuseMap) const {
    const bool shared = mEmissiveMap == mDiffuseTex;
    const GXTexMapID map = shared ? diffuseMap : SelectTexture(supply, mEmissiveMap);
    GXTexCoordID coord = diffuseCoord;
    if (coord == GX_TEXCOORD_NULL) SetTexGen(supply, coord = supply.NextCoord());
    const float strength = mEmissiveMultiplier;
    GXSetTevKColor(ConstantId(kEmissiveConstant), MakeGXColor({strength, strength, strength, strength}));
    supply.Add({.mCoord = coord,
                .mMap = map,
                .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_TEXC, GX_CC_CPREV},
                .mColorConstant = ConstantColor(kEmissiveConstant)});
}

// Where the surface turns away from the camera. The normal, seen from there, is a place in the blob.
void WiiMat::SetRimLighting(Supply& supply) const {
    const int number = supply.mMatrices++;
    Mtx matrix;
    MakeWiiMtx(ModelView(), matrix);
    PSMTXInvXpose(matrix, matrix);
    constexpr Mtx kToPicture = {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 0, 0}};
    GXLoadTexMtxImm(matrix, TexMtx(number), GX_MTX3x4);
    GXLoadTexMtxImm(kToPicture, PTTexMtx(number), GX_MTX3x4);
    const GXTexCoordID coord = supply.NextCoord();
    const GXTexMapID map = supply.NextMap();
    GXSetTexCoordGen2(coord, GX_TG_MTX3x4, GX_TG_NRM, TexMtx(number), true, PTTexMtx(number));
    GXSetTevColor(GX_TEVREG2, MakeGXColor(mRimRGB));
    sBlobTex->Select(map);
    supply.Add({.mCoord = coord, .mMap = map, .mColor = {GX_CC_ZERO, GX_CC_C2, GX_CC_TEXC, GX_CC_CPREV}});
}

// ---- The environment's effects

void WiiMat::SetFade(Supply& supply, const WiiEnviron& env) const {
    const float range = env.mFadeEnd - env.mFadeStart;
    if (!mFadeOut || !env.mFadeOut || range == 0) return;
    const int number = supply.mMatrices++;
    SetModelviewTexGen(supply);
    // From the distance to how far it has faded.
    const Mtx toPart = {{0, 0, -1, -env.mFadeStart}, {0, 0, 0, 0}, {0, 0, 0, range}};
    GXLoadTexMtxImm(toPart, PTTexMtx(number), GX_MTX3x4);
    const GXTexCoordID coord = supply.NextCoord();
    const GXTexMapID map = supply.NextMap();
    GXSetTexCoordGen2(coord, GX_TG_MTX3x4, GX_TG_POS, kModelViewTexMtx, false, PTTexMtx(number));
    sGradientTex->Select(map);
    supply.Add({.mCoord = coord,
                .mMap = map,
                .mAlpha = {GX_CA_ZERO, GX_CA_TEXA, GX_CA_APREV, GX_CA_ZERO},
                .mSwap = GX_TEV_SWAP1});
    if (env.mFadeMax >= 1) return;
    GXSetTevKColor(ConstantId(kFadeConstant), {0, 0, 0, ColorByte(env.mFadeMax)});
    supply.Add({.mAlpha = {GX_CA_ZERO, GX_CA_KONST, GX_CA_APREV, GX_CA_ZERO},
                .mAlphaConstant = GXTevKAlphaOf(kFadeConstant)});
}

// Only the matrix's diagonal has a place in a stage. A quarter of it fits the registers and is scaled back.
void WiiMat::SetColorXfm(Supply& supply, const WiiEnviron& env) const {
    if (!mColorAdjust || !env.mUseColorAdjust) return;
    const Transform& xfm = env.ColorXfm();
    const bool negative = xfm.m.x.x < 0;
    const float quarter = negative ? -0.25f : 0.25f;
    const auto factor = [&](float value) { return int16_t(255 * std::clamp(value * quarter, 0.f, 1.f)); };
    const auto offset = [](float value) { return int16_t(255 * std::clamp(value * 0.25f, -1.f, 1.f)); };
    GXSetTevColorS10(GX_TEVREG0, {factor(xfm.m.x.x), factor(xfm.m.y.y), factor(xfm.m.z.z), 0});
    GXSetTevColorS10(GX_TEVREG1, {offset(xfm.v.x), offset(xfm.v.y), offset(xfm.v.z), 0});
    supply.Add({.mColor = {GX_CC_ZERO, GX_CC_C0, GX_CC_CPREV, GX_CC_C1},
                .mOp = negative ? GX_TEV_SUB : GX_TEV_ADD,
                .mScale = GX_CS_SCALE_4});
}

// ---- Projected lights

void WiiMat::SetProjectedLights(Supply& supply, WiiEnviron& env) const {
    sUsesModel = true;
    if (!sCurrentModelXfm) return;
    int number = 0;
    const auto end = env.Lights().end();
    for (auto at = env.FindProjLight(env.Lights().begin(), end); at != end;
         at = env.FindProjLight(++at, end)) {
        RndLight* const light = *at;
        if (!light->Texture()) continue;
        if (number == kMaxProjected || supply.mMaps == kMaxMaps) return;
        ConfigProjectedLightStages(supply, *static_cast<WiiLight*>(light), number++);
    }
}

// The camera of the light: it stands where the cone's sides meet and looks along the light's y axis.
static void MakeProjection(WiiLight& light, const Transform& model, Mtx matrix) {
    const Vector3 apex = light.CalcAdjustedPos();
    const Yrn::Matrix3& axes = light.WorldXfm().m;
    Mtx projection, view, part;
    C_MTXLightPerspective(projection, light.GetLightFieldOfView(), 1, 0.5f, 0.5f, 0.5f, 0.5f);
    C_MTXLookAt(view, {apex.x, apex.y, apex.z}, {axes.z.x, axes.z.y, axes.z.z},
                {apex.x + axes.y.x, apex.y + axes.y.y, apex.z + axes.y.z});
    MakeWiiMtx(light.TextureXfm(), matrix);
    PSMTXConcat(matrix, projection, matrix);
    PSMTXConcat(matrix, view, matrix);
    MakeWiiMtx(model, part);
    PSMTXConcat(matrix, part, matrix);
}

void WiiMat::ConfigProjectedLightStages(Supply& supply, WiiLight& light, int number) const {
    constexpr unsigned kMatrices[kMaxProjected] = {GX_TEXMTX7, GX_TEXMTX6, GX_TEXMTX5};
    auto* const picture = static_cast<WiiTex*>(light.Texture());
    const GXTexMapID map = supply.NextMap();
    picture->SetTexWrapMode(kTexWrapClamp, kTexWrapClamp);
    picture->Select(map);
    Mtx matrix;
    MakeProjection(light, *sCurrentModelXfm, matrix);
    GXLoadTexMtxImm(matrix, kMatrices[number], GX_MTX3x4);
    const GXTexCoordID coord = supply.NextCoord();
    GXSetTexCoordGen2(coord, GX_TG_MTX3x4, GX_TG_POS, kMatrices[number]);
    GXSetTevKColor(ConstantId(kProjectedConstant + number), MakeGXColor(light.GetColor()));
    supply.Add({.mCoord = coord,
                .mMap = map,
                .mColor = {GX_CC_ZERO, GX_CC_TEXC, GX_CC_KONST, GX_CC_CPREV},
                .mColorConstant = ConstantColor(kProjectedConstant + number)});
    if (light.OnlyProjection()) return;
    supply.Add({.mChannel = mPrelit ? GX_COLOR1A1 : GX_COLOR0A0,
                .mColor = {GX_CC_ZERO, GX_CC_RASC, GX_CC_CPREV, GX_CC_ZERO}});
}

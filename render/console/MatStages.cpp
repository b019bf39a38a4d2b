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
constexpr int kMaxMaps = 8;

std::unique_ptr<WiiTex> sGradientTex; // from white to black: what is left of a thing that fades
std::unique_ptr<WiiTex> sBlobTex;     // black with a white rim

GXTevKColorID ConstantId(int number) { return GXTevKColorID(GX_KCOLOR0 + number); }
unsigned TexMtx(int number) { return GX_TEXMTX2 + 3 * number; }
unsigned PTTexMtx(int number) { return GX_PTTEXMTX0 + 3 * number; }

// Directions looked up in a picture of what surrounds the camera.
constexpr Transform kDirectionToPicture({0.5f, 0, 0, 0, 0, 1, 0, -0.5f, 0}, {0.5f, 0.5f, 0});

} // namespace

void WiiMat::PreInit() { sGradientTex = WiiTex::FromSystemFile("world/gradient64x64_keep.bmp"); }

void WiiMat::Init() {
    constexpr int kSide = 128;
    sBlobTex = WiiTex::MakeTarget(kSide, kSide, 32, RndTex::kRendered, true);
    RndBitmap view;
    sBlobTex->LockBitmap(view, RndTex::kLockWrite);
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) {
            const float distance = std::hypot(x - kSide / 2, y - kSide / 2) / 75.f;
            const uint8_t grey = ColorByte((distance - 0.7f) / 0.4f);
            view.SetPixelColor(x, y, grey, grey, grey, 255);
        }
    sBlobTex->UnlockBitmap();
}

void WiiMat::Terminate() {
    sGradientTex.reset();
    sBlobTex.reset();
    Forget();
}

GXTexMapID WiiMat::SelectTexture(Supply& supply, WiiTex& tex) const {
    const GXTexMapID map = supply.NextMap();
    tex.SetTexWrapMode(mTexWrap, mTexWrap);
    tex.Select(map);
    return map;
}

// ---- Texture coordinates

static Yrn::Matrix3 CameraTurn() {
    return RndCam::sCurrent ? RndCam::sCurrent->WorldXfm().m : Yrn::Matrix3();
}

// How the camera stands to a picture of the surroundings.
static Yrn::Matrix3 CameraTurnIn(const Transform& picture) {
    Yrn::Matrix3 turn;
    Transpose(picture.m, turn);
    Multiply(turn, CameraTurn(), turn);
    return turn;
}

// Half-way between how the picture stands and how the camera does.
static Transform SphereMapping(const Transform& picture) {
    Vector3 euler;
    MakeEuler(CameraTurnIn(picture), euler);
    Yrn::Matrix3 halfWay, toCamera;
    MakeRotMatrix(Vector3(euler.x / 2, euler.y, euler.z / 2), halfWay, false);
    Transpose(CameraTurn(), toCamera);
    Transform xfm;
    Multiply(toCamera, halfWay, xfm.m);
    Multiply(xfm, kDirectionToPicture, xfm);
    return xfm;
}

static Transform EnvironMapping(const Transform& picture) {
    constexpr Yrn::Matrix3 kSwapped(1, 0, 0, 0, 0, 1, 0, 1, 0);
    Transform xfm;
    Multiply(kSwapped, CameraTurnIn(picture), xfm.m);
    Multiply(xfm, kDirectionToPicture, xfm);
    return xfm;
}

// The picture stands in the world, and is thrown along its y axis.
static Transform PlanarMapping(const Transform& picture, const Transform& model) {
    constexpr Transform kFlat({1, 0, 0, 0, 0, 1, 0, -1, 0}, {});
    Transform xfm;
    Invert(picture, xfm);
    Multiply(model, xfm, xfm);
    Multiply(xfm, kFlat, xfm);
    return xfm;
}

void WiiMat::LoadTexGenMatrix() const {
    Mtx matrix;
    switch (mTexGen) {
    case kTexGenSphere:
        MakeWiiMtx(SphereMapping(mTexXfm), matrix);
        break;
    case kTexGenEnviron:
        MakeWiiMtx(EnvironMapping(mTexXfm), matrix);
        break;
    case kTexGenProjected:
        sUsesModel = true;
        MakeWiiMtx(PlanarMapping(mTexXfm, sCurrentModelXfm.value_or(Transform())), matrix);
        break;
    default:
        MakeWiiMtxTex(mTexXfm, mTexGen == kTexGenXfm, matrix);
    }
    GXLoadTexMtxImm(matrix, GX_TEXMTX0, GX_MTX2x4);
}

// The one coordinate that all of the material's own textures are read at.
GXTexCoordID WiiMat::SetTexGen(Supply& supply) const {
    constexpr GXTexGenSrc kSources[] = {GX_TG_TEX0, GX_TG_TEX0, GX_TG_NRM,
                                        GX_TG_POS,  GX_TG_TEX0, GX_TG_BINRM};
    const GXTexCoordID coord = supply.NextCoord();
    if (mTexGen == kTexGenNone || mTexGen > kTexGenEnviron) {
        GXSetTexCoordGen2(coord, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    } else {
        LoadTexGenMatrix();
        GXSetTexCoordGen2(coord, GX_TG_MTX2x4, kSources[mTexGen], GX_TEXMTX0);
    }
    return coord;
}

Transform WiiMat::ModelView() {
    sUsesModel = true;
    Transform xfm = WiiCam::CurrentView();
    if (sCurrentModelXfm) Multiply(*sCurrentModelXfm, xfm, xfm);
    return xfm;
}

void WiiMat::SetModelviewTexGen() {
    Mtx matrix;
    MakeWiiMtx(ModelView(), matrix);
    GXLoadTexMtxImm(matrix, kModelViewTexMtx, GX_MTX3x4);
}

// ---- Textures and lit colour

void WiiMat::SetStageState(Supply& supply, int channels, bool specular) const {
    TevStage lit = DiffuseStage(supply);
    if (sDrawWithGreenMask) {
        GXSetTevKColor(ConstantId(kMaskConstant), kGreenMaskColor);
        lit.mColor[3] = GX_CC_KONST;
    }
    // What the second channel holds comes first, and the lit colour is added to it.
    if (channels == 2) {
        TevStage second = specular ? HighlightStage(supply, lit) : lit;
        second.mChannel = GX_COLOR1A1;
        supply.Add(second);
        lit.mColor[3] = GX_CC_CPREV;
        lit.mAlpha[3] = GX_CA_APREV;
    }
    if (mIntensify) lit.mScale = GX_CS_SCALE_2;
    supply.Add(lit);
    SetAlphaMap(supply, lit.mCoord);
    SetEmissive(supply, lit);
}

bool WiiMat::AlphaMatters() const { return mAlphaCut || (mBlend != kBlendSrc && mBlend != kBlendAdd); }

// The texture times the first channel. A texture of brightness shapes alpha alone.
TevStage WiiMat::DiffuseStage(Supply& supply) const {
    TevStage stage = {.mChannel = GX_COLOR0A0,
                      .mColor = {GX_CC_ZERO, GX_CC_ONE, GX_CC_RASC, GX_CC_ZERO},
                      .mAlpha = {GX_CA_ZERO, GX_CA_KONST, GX_CA_RASA, GX_CA_ZERO},
                      .mColorConstant = ConstantColor(kMaskConstant)};
    WiiTex* const diffuse = WiiTex::IfShowable(mDiffuseTex);
    if (!diffuse) return stage;
    stage.mMap = SelectTexture(supply, *diffuse);
    stage.mCoord = SetTexGen(supply);
    if (!diffuse->IsIntensity()) stage.mColor[1] = GX_CC_TEXC;
    if (AlphaMatters()) stage.mAlpha[1] = GX_CA_TEXA;
    return stage;
}

// The specular map is read where the diffuse texture is; without one of them everything shines alike.
TevStage WiiMat::HighlightStage(Supply& supply, const TevStage& diffuse) const {
    TevStage stage = diffuse;
    std::ranges::fill(stage.mAlpha, GX_CA_ZERO);
    WiiTex* const shine = WiiTex::IfShowable(mSpecularMap);
    if (!shine)
        stage.mColor[1] = GX_CC_ONE;
    else if (mSpecularMap != mDiffuseTex)
        stage.mMap = SelectTexture(supply, *shine);
    return stage;
}

// A compressed picture's alpha is the green of a second one.
void WiiMat::SetAlphaMap(Supply& supply, GXTexCoordID coord) const {
    WiiTex* const diffuse = WiiTex::IfShowable(mDiffuseTex);
    if (!diffuse || !diffuse->HasAlphaMap() || !AlphaMatters()) return;
    const GXTexMapID map = supply.NextMap();
    diffuse->SelectAlpha(map);
    supply.Add({.mCoord = coord,
                .mMap = map,
                .mChannel = GX_COLOR0A0,
                .mAlpha = {GX_CA_ZERO, GX_CA_TEXA, GX_CA_RASA, GX_CA_ZERO},
                .mSwap = GX_TEV_SWAP1});
}

void WiiMat::SetEmissive(Supply& supply, const TevStage& diffuse) const {
    WiiTex* const emissive = WiiTex::IfShowable(mEmissiveMap);
    const float strength = mEmissiveMultiplier;
    if (!emissive || strength <= 0) return;
    GXSetTevKColor(ConstantId(kEmissiveConstant), MakeGXColor({strength, strength, strength, strength}));
    supply.Add({.mCoord = diffuse.mCoord == GX_TEXCOORD_NULL ? SetTexGen(supply) : diffuse.mCoord,
                .mMap = mEmissiveMap == mDiffuseTex ? diffuse.mMap : SelectTexture(supply, *emissive),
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
    if (!mFadeOut || !env.mFadeOut || range == 0 || !WiiTex::IfShowable(sGradientTex.get())) return;
    const int number = supply.mMatrices++;
    SetModelviewTexGen();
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
    const auto factor = [&](float value) { return ColorByte(value * quarter); };
    const auto offset = [](float value) { return int16_t(std::clamp(Truncate(255 * value / 4), -255, 255)); };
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
        if (!WiiTex::IfShowable(light->Texture())) continue;
        if (number == WiiEnviron::kMaxProjected || supply.mMaps == kMaxMaps) return;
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
    constexpr unsigned kMatrices[WiiEnviron::kMaxProjected] = {GX_TEXMTX7, GX_TEXMTX6, GX_TEXMTX5};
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

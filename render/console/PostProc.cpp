// The passes over the picture.

#include "render/console/PostProc.h"

#include "core/Rand.h"
#include "platform/GX.h"
#include "render/console/Convert.h"
#include "render/console/PostOverride.h"
#include "render/console/ScreenPass.h"
#include "render/console/Tex.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr GXTexMapID kFrameMap = GX_TEXMAP7; // holds the half-size picture
constexpr int kTaps = 8;

std::unique_ptr<WiiTex> sBloomTex;    // the picture at half its size, later blurred
std::unique_ptr<WiiTex> sBloomMipTex; // and again, blurred farther
std::unique_ptr<WiiTex> sWorkTex;     // what the picture's corner held before blurring took place there
std::unique_ptr<WiiTex> sGrayscaleTex;
std::unique_ptr<WiiTex> sVignetteTex; // rises from the middle to the corners

bool sFrameMipCaptured, sFrameMipBlurred;

bool IsPostFrame() { return TheRnd->ProcCmds() & kProcessPost; }

GXColor Grey(float value, float alpha = 0) {
    return {ColorByte(value), ColorByte(value), ColorByte(value), ColorByte(alpha)};
}

// False when the last picture was not kept: the effect begins with the next one.
bool SelectPreviousFrame() {
    WiiTex* const picture = TheWiiRnd->PostProcessTexture();
    if (picture) picture->Select(GX_TEXMAP0);
    return picture;
}

// The map's colour, at an alpha that constant colour 0 holds.
constexpr TevStage kShowMap = {.mCoord = GX_TEXCOORD0,
                               .mMap = GX_TEXMAP0,
                               .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC},
                               .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_KONST},
                               .mAlphaConstant = GX_TEV_KASEL_K0_A};

// A texture read at eight places beside each pixel, each with a weight.
struct Tap {
    float mS, mT, mWeight;
};

void DrawTaps(const Tap (&taps)[kTaps], GXTexMapID map, GXTevScale lastScale, bool add, int width,
              int height) {
    ScreenPass pass;
    pass.SetCoords(kTaps);
    for (int i = 0; i < kTaps; ++i) {
        const Tap& tap = taps[i];
        Mtx beside;
        PSMTXTrans(beside, tap.mS, tap.mT, 0);
        pass.SetCoord(i, beside);
        GXSetTevKColor(GXTevKColorID(i), MakeGXColor({tap.mWeight, tap.mWeight, tap.mWeight}));
        const bool last = i == kTaps - 1;
        TevStage({.mCoord = GXTexCoordID(i),
                  .mMap = map,
                  .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_TEXC, i == 0 ? GX_CC_ZERO : GX_CC_CPREV},
                  .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO},
                  .mColorConstant = ConstantColor(i),
                  .mScale = last ? lastScale : GX_CS_SCALE_1,
                  .mClamp = last})
            .Send(i);
    }
    GXSetNumTevStages(kTaps);
    GXSetNumIndStages(0);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, add ? GX_BL_ONE : GX_BL_ZERO);
    TheWiiRnd->DrawQuad(width, height);
}

// Maps the picture's brightness to the colours of a ramp, which lies over the picture by the opacity.
void DrawThroughRamp(WiiTex& ramp, float opacity) {
    sGrayscaleTex->CopyContent(false);
    ScreenPass pass;
    sGrayscaleTex->Select(GX_TEXMAP1);
    ramp.SetTexWrapMode(RndMat::kTexWrapClamp, RndMat::kTexWrapClamp);
    ramp.Select(GX_TEXMAP0);
    GXSetTevKColor(GX_KCOLOR0, {0, 0, 0, ColorByte(opacity)});
    TevStage stage = kShowMap;
    stage.mCoord = GX_TEXCOORD_NULL;
    SetStages({stage});
    GXSetNumIndStages(1);
    GXSetIndTexOrder(GX_INDTEXSTAGE0, GX_TEXCOORD0, GX_TEXMAP1);
    const float toRamp[2][3] = {{0, ramp.Width() / 255.f, 0}, {0, 0, 0}};
    GXSetIndTexMtx(GX_ITM_0, toRamp);
    GXSetTevIndWarp(GX_TEVSTAGE0, GX_INDTEXSTAGE0, false, true, GX_ITM_0);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
    TheWiiRnd->DrawQuad(0, 0);
    GXSetTevDirect(GX_TEVSTAGE0);
    GXSetNumIndStages(0);
}

} // namespace

// ---- Start and end

void WiiPostProc::PreInit() { sVignetteTex = WiiTex::FromSystemFile("world/vignette_keep.png"); }

void WiiPostProc::Init() {
    const int width = WiiRnd::kWorldWidth, height = TheWiiRnd->Height();
    sBloomTex = WiiTex::MakeTarget(width / 2, height / 2, 16, RndTex::kRendered, true);
    sBloomMipTex = WiiTex::MakeTarget(width / 4, height / 4, 16, RndTex::kRendered, true);
    sWorkTex = WiiTex::MakeTarget(width / 2, height / 2, 16, RndTex::kRendered, false);
    sGrayscaleTex = WiiTex::MakeTarget(width, height, 8, RndTex::kRendered, false);
    RegisterPostOverride();
}

void WiiPostProc::Terminate() {
    TerminatePostOverride();
    for (auto* tex : {&sBloomTex, &sBloomMipTex, &sWorkTex, &sGrayscaleTex, &sVignetteTex}) tex->reset();
}

WiiPostProc::WiiPostProc() = default;
WiiPostProc::~WiiPostProc() = default;

void WiiPostProc::Reset() { sFrameMipCaptured = sFrameMipBlurred = false; }

void WiiPostProc::Select() {
    RndPostProc::Select();
    mColorXfm.AdjustColorXfm();
    mNoiseOffset = {RandomFloat(), RandomFloat()};
}

void WiiPostProc::DoPost() {
    if (PostOverride() && PostOverride() != this) return;
    RndPostProc::DoPost();
    if (!IsPostFrame()) return;
    // The small picture shows the world before any effect.
    if (DoChromaticAberration() || mBloomIntensity > 0 || BlendPrevious()) CaptureFrameMip();
    DoHallOfTime();
    DoChromatic();
    DoPosterize();
    DoBloom();
    DoNoise();
    DoGradient();
    Vignette();
    if (mBloomIntensity == 0) DoLightTrail();
    MotionBlur();
}

// ---- The picture, small and blurred

void WiiPostProc::CaptureFrameMip() {
    if (!sFrameMipCaptured) sBloomTex->CopyFullScreen();
    sFrameMipCaptured = true;
    sBloomTex->Select(kFrameMap);
}

// Blurring takes place in a corner of the frame buffer, which is kept meanwhile.
void WiiPostProc::BlurFrameMip() {
    if (sFrameMipBlurred) return sBloomTex->Select(kFrameMap);
    CaptureFrameMip();
    sFrameMipBlurred = true;
    WiiTex& half = *sBloomTex;
    const int width = half.Width(), height = half.Height();
    sWorkTex->CopyContent(false);

    constexpr float kOffsets[] = {-2, -1, 1, 2}, kWeights[] = {0.125f, 0.375f, 0.375f, 0.125f};
    Tap taps[kTaps];
    for (int i = 0; i < kTaps; ++i) {
        const float offset = kOffsets[i / 2];
        taps[i] = {i & 1 ? 0 : offset / float(width), i & 1 ? offset / float(height) : 0, kWeights[i / 2]};
    }
    DrawTaps(taps, kFrameMap, GX_CS_DIVIDE_2, false, width, height);
    half.CopyContent(false);
    sBloomMipTex->CopyFromFB(0, 0, width, height, false, true);
    BlurBloomMip();

    ScreenPass pass;
    sWorkTex->Select(GX_TEXMAP0);
    pass.Draw({kWholePicture}, GX_BL_ONE, GX_BL_ZERO, width, height);
    half.Select(kFrameMap);
}

// Across, then down; each time towards one side and the other, which add up to twice the brightness.
void WiiPostProc::BlurBloomMip() {
    constexpr float kWeights[kTaps] = {0.21060434f, 0.20218132f, 0.17888014f, 0.14585811f,
                                       0.10960906f, 0.07591187f, 0.04845296f, 0.02850220f};
    WiiTex& quarter = *sBloomMipTex;
    const int width = quarter.Width(), height = quarter.Height();
    for (int pass = 0; pass < 4; ++pass) {
        const bool down = pass >= 2, add = pass & 1;
        Tap taps[kTaps];
        for (int i = 0; i < kTaps; ++i) {
            const float offset = (float(i) + 0.5f) * (add ? 1 : -1);
            taps[i] = {down ? 0 : offset / float(width), down ? offset / float(height) : 0, kWeights[i]};
        }
        quarter.Select(GX_TEXMAP0);
        DrawTaps(taps, GX_TEXMAP0, GX_CS_SCALE_1, add, width, height);
        if (add) quarter.CopyContent(false);
    }
}

// ---- The effects

// The last picture, a little larger, behind everything.
void WiiPostProc::DoHallOfTime() const {
    if (!HallOfTime() || !SelectPreviousFrame()) return;
    ScreenPass pass;
    const float scale = 1 - 0.05f * mHallOfTimeRate, width = float(TheWiiRnd->DrawnWidth()),
                height = float(TheWiiRnd->Height());
    const Mtx zoom = {{scale, 0, 0, 0.5f - scale / 2}, {0, scale, 0, 0.5f - scale / 2}, {0, 0, 1, 0}};
    pass.SetCoord(0, zoom);
    GXSetViewport(0, 0, width, height, 1, 1);
    GXSetZMode(true, GX_EQUAL, false); // only where nothing was drawn
    GXSetTevColor(GX_TEVREG0, MakeGXColor(mHallOfTimeColor));
    GXSetTevKColor(GX_KCOLOR0, Grey(mHallOfTimeMix));
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_TEXC, GX_CC_C0, GX_CC_KONST, GX_CC_ZERO},
                .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_KONST},
                .mColorConstant = ConstantColor(0)}},
              GX_BL_ONE, GX_BL_ZERO);
}

// Red, green and blue drift apart.
void WiiPostProc::DoChromatic() const {
    if (!DoChromaticAberration()) return;
    ScreenPass pass;
    const float x = mChromaticAberrationOffset / float(TheWiiRnd->DrawnWidth()),
                y = mChromaticAberrationOffset / float(TheWiiRnd->Height());
    const Vector2 offsets[] = {{-x, 0}, {0.5f * x, 0.866025f * y}, {0.5f * x, -0.866025f * y}};
    pass.SetCoords(3);
    for (int i = 0; i < 3; ++i) {
        Mtx aside;
        PSMTXTrans(aside, offsets[i].x, offsets[i].y, 0);
        pass.SetCoord(i, aside);
    }
    GXSetTevColor(GX_TEVREG0, {255, 0, 0, 0});
    GXSetTevColor(GX_TEVREG1, {0, 255, 0, 0});
    GXSetTevColor(GX_TEVREG2, {0, 0, 255, 0});
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = kFrameMap,
                .mColor = {GX_CC_ZERO, GX_CC_C0, GX_CC_TEXC, GX_CC_ZERO}},
               {.mCoord = GX_TEXCOORD1,
                .mMap = kFrameMap,
                .mColor = {GX_CC_ZERO, GX_CC_C1, GX_CC_TEXC, GX_CC_CPREV}},
               {.mCoord = GX_TEXCOORD2,
                .mMap = kFrameMap,
                .mColor = {GX_CC_ZERO, GX_CC_C2, GX_CC_TEXC, GX_CC_CPREV},
                .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_KONST},
                .mAlphaConstant = GX_TEV_KASEL_1_2}},
              GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
}

void WiiPostProc::DoPosterize() {
    if (mMinIntensity * mNumLevels >= 1) DrawThroughRamp(PosterizeRamp(), 1);
}

// A step of grey for each level; the last one goes on to the end.
WiiTex& WiiPostProc::PosterizeRamp() {
    constexpr int kWidth = 128;
    if (!mPosterizeRamp) mPosterizeRamp = WiiTex::MakeTarget(kWidth, 1, 32, RndTex::kRendered, true);
    if (mRampLevels == mNumLevels) return *mPosterizeRamp;
    mRampLevels = mNumLevels;
    const float step = std::max(std::floor(kWidth / mNumLevels), 1.f);
    RndBitmap view;
    mPosterizeRamp->LockBitmap(view, RndTex::kLockWrite);
    for (int x = 0; x < kWidth; ++x) {
        const float level = std::min(std::floor(float(x) / step), std::ceil(mNumLevels) - 1);
        const uint8_t grey = ColorByte(level / mNumLevels);
        view.SetPixelColor(x, 0, grey, grey, grey, 255);
    }
    mPosterizeRamp->UnlockBitmap();
    return *mPosterizeRamp;
}

void WiiPostProc::DoGradient() const {
    WiiTex* const ramp = WiiTex::IfShowable(mGradientMap);
    if (ramp && DoGradientMap()) DrawThroughRamp(*ramp, mGradientMapOpacity);
}

// The blurred picture's light over the picture.
void WiiPostProc::DoBloom() const {
    if (mBloomIntensity <= 0) return;
    BlurFrameMip();
    ScreenPass pass;
    const float strength = mBloomIntensity / std::max(mBloomThreshold, 0.01f) * 0.25f;
    Yrn::Color color;
    Multiply(mBloomColor, strength, color);
    GXSetTevKColor(GX_KCOLOR1, MakeGXColor(color));
    sBloomMipTex->Select(GX_TEXMAP0);
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_TEXC, GX_CC_ZERO},
                .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO},
                .mColorConstant = ConstantColor(1),
                .mScale = GX_CS_SCALE_4}},
              GX_BL_ONE, GX_BL_INVSRCCLR);
}

// Twice the same noise, in two sizes, multiplied.
void WiiPostProc::DoNoise() const {
    WiiTex* const noise = WiiTex::IfShowable(mNoiseMap);
    if (!noise || mNoiseIntensity == 0) return;
    ScreenPass pass;
    const float detail = mNoiseStationary ? 1 : mNoiseDetailScale;
    pass.SetCoords(2);
    for (int i = 0; i < 2; ++i) {
        const float scale = i == 0 ? 1 : detail;
        const Vector2 offset = mNoiseStationary ? mNoiseOffset : Vector2(RandomFloat(), RandomFloat());
        const Mtx matrix = {{mNoiseBaseScale.x * scale, 0, 0, offset.x},
                            {0, mNoiseBaseScale.y * scale, 0, offset.y},
                            {0, 0, 1, 0}};
        pass.SetCoord(i, matrix);
    }
    noise->SetTexWrapMode(RndMat::kTexWrapRepeat, RndMat::kTexWrapRepeat);
    noise->Select(GX_TEXMAP0);
    GXSetTevKColor(GX_KCOLOR0, MakeGXColor({mNoiseIntensity, mNoiseIntensity, mNoiseIntensity,
                                            std::min(1.2f - mNoiseIntensity, 1.f)}));
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_TEXC, GX_CC_ZERO},
                .mColorConstant = ConstantColor(0)},
               {.mCoord = GX_TEXCOORD1,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_CPREV, GX_CC_TEXC, GX_CC_ZERO},
                .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_KONST},
                .mAlphaConstant = GX_TEV_KASEL_K0_A,
                .mScale = GX_CS_SCALE_2,
                .mClamp = false}},
              GX_BL_DSTCLR, GX_BL_SRCALPHA);
}

void WiiPostProc::Vignette() const {
    if (!DoVignette() || !WiiTex::IfShowable(sVignetteTex.get())) return;
    ScreenPass pass;
    GXColor color = MakeGXColor(mVignetteColor);
    color.a = ColorByte(mVignetteIntensity * 0.5f);
    GXSetTevKColor(GX_KCOLOR0, color);
    sVignetteTex->Select(GX_TEXMAP0);
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_KONST},
                .mAlpha = {GX_CA_ZERO, GX_CA_KONST, GX_CA_TEXA, GX_CA_ZERO},
                .mColorConstant = ConstantColor(0),
                .mAlphaConstant = GX_TEV_KASEL_K0_A,
                .mSwap = GX_TEV_SWAP1}},
              GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
}

// What was bright stays and fades, where it is brighter than what has come since.
void WiiPostProc::DoLightTrail() const {
    if (!BlendPrevious()) return;
    const float fade = mDeltaSecs / mTrailDuration;
    if (fade >= 1 || !SelectPreviousFrame()) return;
    ScreenPass pass;
    GXSetTevKColor(GX_KCOLOR0, Grey(fade));
    GXSetTevKColor(GX_KCOLOR1, Grey(mTrailThreshold));
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_ONE, GX_CC_TEXC},
                .mColorConstant = ConstantColor(0),
                .mOp = GX_TEV_SUB,
                .mResult = GX_TEVREG0},
               {.mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_ONE, GX_CC_C0},
                .mColorConstant = ConstantColor(1),
                .mOp = GX_TEV_SUB,
                .mResult = GX_TEVREG1},
               {.mCoord = GX_TEXCOORD0,
                .mMap = kFrameMap,
                .mColor = {GX_CC_ZERO, GX_CC_KONST, GX_CC_ONE, GX_CC_TEXC},
                .mColorConstant = ConstantColor(1),
                .mOp = GX_TEV_SUB,
                .mResult = GX_TEVREG2},
               {.mColor = {GX_CC_C1, GX_CC_C2, GX_CC_C0, GX_CC_ZERO},
                .mAlpha = {GX_CA_A1, GX_CA_A2, GX_CA_KONST, GX_CA_ZERO},
                .mOp = GX_TEV_COMP_BGR24_GT,
                .mAlphaOp = GX_TEV_COMP_BGR24_GT}},
              GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
}

void WiiPostProc::MotionBlur() const {
    float alpha;
    if (DoMotionBlur())
        alpha = mMotionBlurBlend;
    else if (mBloomIntensity != 0 && BlendPrevious())
        alpha = std::min(1 - mTrailThreshold, 0.9f);
    else
        return;
    if (!SelectPreviousFrame()) return;
    ScreenPass pass;
    GXSetTevKColor(GX_KCOLOR0, {0, 0, 0, ColorByte(alpha)});
    pass.Draw({kShowMap}, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
}

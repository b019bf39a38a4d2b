#include "render/console/DOFProc.h"

#include "platform/GX.h"
#include "render/Cam.h"
#include "render/console/Convert.h"
#include "render/console/PostProc.h"
#include "render/console/ScreenPass.h"
#include "render/console/Tex.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kLookupWidth = 100, kFocus = kLookupWidth / 2;
constexpr float kLeastBlurDepth = 0.001f;

float DepthAt(RndCam* cam, float distance) { return float(cam->ProjectZ(distance)) / 65536; }

// One quad. Coordinate 0 is the picture's; 1 is where a pixel at the near end of the depth buffer looks up
// its blur.
void DrawLookingUp(float start, float row) {
    const float width = float(TheWiiRnd->DrawnWidth()), height = float(TheWiiRnd->Height());
    GXSetNumTexGens(2);
    SetDirectVertices({GX_VA_POS, GX_VA_TEX0, GX_VA_TEX1});
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX1, GX_IDENTITY);
    GXSetTexCoordGen2(GX_TEXCOORD1, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    GXBegin(GX_QUADS, kDepthOfFieldFormat, 4);
    for (const auto& [right, low] : kQuadCorners) {
        GXPosition3f32(right ? width : 0, low ? height : 0, 0);
        GXTexCoord2f32(start, row);
        GXTexCoord2s16(int16_t(right), int16_t(low));
    }
    GXEnd();
}

} // namespace

WiiDOFProc::WiiDOFProc() {
    mDepth = WiiTex::MakeTarget(WiiRnd::kWorldWidth / 2, TheWiiRnd->Height() / 2, 16, RndTex::kDepthVolumeMap,
                                false);
    mLookup = WiiTex::MakeTarget(kLookupWidth, 2, 32, RndTex::kRendered, true);
    RndBitmap view;
    mLookup->LockBitmap(view, RndTex::kLockWrite);
    for (int x = 0; x < kLookupWidth; ++x) {
        const float behind = float(x - kFocus) / kFocus;
        const uint8_t both = ColorByte(std::abs(behind)), far = ColorByte(std::max(behind, 0.f));
        view.SetPixelColor(x, 0, both, both, both, both);
        view.SetPixelColor(x, 1, far, far, far, far);
    }
    mLookup->UnlockBitmap();
    TheRnd->RegisterPostProcessor(this);
}

WiiDOFProc::~WiiDOFProc() { TheRnd->UnregisterPostProcessor(this); }

void WiiDOFProc::Set(RndCam* cam, float focalPlane, float blurDepth, float maxBlur, float minBlur) {
    const DOFOverrideParams& params = RndPostProc::sDOFOverride;
    mFocalPlane = focalPlane;
    mMaxBlur = std::clamp(params.mMaxBlur(maxBlur), 0.f, 1.f);
    mMinBlur = std::clamp(params.mMinBlur(minBlur), 0.f, 1.f);
    mBlurDepth = std::max(params.mBlurDepth(blurDepth), kLeastBlurDepth);
    mEnabled = mMaxBlur > 0;
    const float near = std::max(focalPlane * (1 - mBlurDepth), cam->NearPlane());
    mNearDepth = DepthAt(cam, near);
    mFocalDepth = DepthAt(cam, std::max(focalPlane, near + 0.001f));
}

void WiiDOFProc::SetTint(bool on, Yrn::Color color) {
    mTint = on;
    mTintColor = color;
}

void WiiDOFProc::EndWorld() {
    if (!mEnabled) return;
    if (TheRnd->ProcCmds() & kProcessChars) mDepth->CopyFullScreen();
    if (TheRnd->ProcCmds() & kProcessPost) DrawBlur();
}

void WiiDOFProc::DrawBlur() {
    WiiPostProc::BlurFrameMip();
    ScreenPass pass;
    mLookup->Select(GX_TEXMAP0);
    mDepth->Select(GX_TEXMAP1);
    GXSetTevKColor(GX_KCOLOR0, mTint ? MakeGXColor(mTintColor) : GXColor());
    GXSetTevColor(GX_TEVREG0, {0, 0, 0, ColorByte(mMaxBlur - mMinBlur)});
    GXSetTevColor(GX_TEVREG2, {0, 0, 0, ColorByte(mMinBlur)});
    SetStages({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP7,
                .mColor = {GX_CC_ZERO, GX_CC_ONE, GX_CC_TEXC, GX_CC_KONST},
                .mColorConstant = ConstantColor(0),
                .mClamp = false,
                .mResult = GX_TEVREG1},
               {.mCoord = GX_TEXCOORD1,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_C1},
                .mAlpha = {GX_CA_ZERO, GX_CA_TEXA, GX_CA_A0, GX_CA_A2}}});

    // The depth moves the second coordinate on: by one from the near end of the blur to as far behind the
    // focal plane.
    const float range = std::max(2 * (mFocalDepth - mNearDepth), 0.1f);
    const float texels[2][3] = {{0, kLookupWidth / range, 0}, {0, 0, 0}};
    GXSetNumIndStages(1);
    GXSetIndTexOrder(GX_INDTEXSTAGE0, GX_TEXCOORD0, GX_TEXMAP1);
    GXSetIndTexMtx(GX_ITM_0, texels);
    GXSetTevIndWarp(GX_TEVSTAGE1, GX_INDTEXSTAGE0, false, false, GX_ITM_0);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
    DrawLookingUp(-mNearDepth / range, mTint ? 1 : 0);
    GXSetTevDirect(GX_TEVSTAGE1);
    GXSetNumIndStages(0);
}

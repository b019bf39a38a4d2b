// What the console's renderer draws on the screen itself.

#include "core/MakeString.h"
#include "platform/GX.h"
#include "platform/OSFont.h"
#include "platform/SC.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Mat.h"
#include "render/console/Rnd.h"
#include "render/console/Stats.h"
#include "render/console/TevStage.h"
#include "system/PlatformMgr.h"

#include <algorithm>

namespace {

void SetPixelProjection(int width, int height) {
    Mtx44 projection;
    C_MTXOrtho(projection, 0, float(height), 0, float(width), 0, -100);
    GXSetProjection(projection, GX_ORTHOGRAPHIC);
    LoadModelView(Transform());
}

void SetViewport(const float (&values)[6]) {
    const auto& [left, top, width, height, nearZ, farZ] = values;
    GXSetViewport(left, top, width, height, nearZ, farZ);
}

void CoverScreen(int width, int height) {
    GXSetViewport(0, 0, float(width), float(height), 0, 1);
    GXSetScissor(0, 0, uint32_t(width), uint32_t(height));
}

// One stage of texture times the channel's colour.
void SetPlainStage(bool textured, GXTevColorArg color) {
    SetStages({{.mCoord = textured ? GX_TEXCOORD0 : GX_TEXCOORD_NULL,
                .mMap = textured ? GX_TEXMAP0 : GX_TEXMAP_NULL,
                .mChannel = GX_COLOR0A0,
                .mColor = {GX_CC_ZERO, textured ? GX_CC_TEXC : GX_CC_ONE, color, GX_CC_ZERO},
                .mAlpha = {GX_CA_ZERO, textured ? GX_CA_TEXA : GX_CA_KONST, GX_CA_RASA, GX_CA_ZERO}}});
    GXSetNumTexGens(textured);
    GXSetAlphaCompare(GX_ALWAYS, 0);
    GXSetCullMode(GX_CULL_NONE);
    GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});
    WiiMat::Forget();
}

void SetPlainChannel(GXColorSrc source, GXColor color) {
    GXSetNumChans(1);
    for (const GXChannelID channel : {GX_COLOR0, GX_ALPHA0})
        GXSetChanCtrl(channel, false, GX_SRC_REG, source, 0, GX_DF_NONE, GX_AF_NONE);
    GXSetChanMatColor(GX_COLOR0A0, color);
}

} // namespace

// ---- Projections

WiiOrthoProj::WiiOrthoProj() {
    GXGetProjectionv(mProjection);
    TheWiiRnd->SetOrthoProj();
}
WiiOrthoProj::~WiiOrthoProj() { GXSetProjectionv(mProjection); }

WiiWholeViewport::WiiWholeViewport() {
    GXGetViewportv(mViewport);
    GXGetScissor(mScissor);
    CoverScreen(TheWiiRnd->DrawnWidth(), TheWiiRnd->Height());
}
WiiWholeViewport::~WiiWholeViewport() {
    SetViewport(mViewport);
    GXSetScissor(mScissor[0], mScissor[1], mScissor[2], mScissor[3]);
}

void WiiRnd::SetOrthoProj() { SetPixelProjection(DrawnWidth(), Height()); }

void WiiRnd::SetFullScrProj() {
    SetPixelProjection(Width(), Height());
    CoverScreen(Width(), Height());
}

void WiiRnd::StoreProj() {
    GXGetProjectionv(mStoredProjection);
    GXGetViewportv(mStoredViewport);
}

void WiiRnd::LoadStoredProj() {
    GXSetProjectionv(mStoredProjection);
    SetViewport(mStoredViewport);
}

// ---- Rectangles, lines and quads

void WiiRnd::DrawRect(const Yrn::Rect& r, const Yrn::Color& color, RndMat* mat, const Yrn::Color* c2,
                      const Yrn::Color* c3) {
    const WiiOrthoProj screen;
    const Vector2 size = TargetSize();
    SetPixelProjection(int(size.x), int(size.y));
    SetDirectVertices({GX_VA_POS, GX_VA_CLR0, GX_VA_TEX0});

    struct Corner {
        float mX, mY;
        uint8_t mS, mT;
        uint32_t mColor;
    };
    const uint32_t first = MakeU32Color(color), right = c2 && !c3 ? MakeU32Color(*c2) : first,
                   low = c3 ? MakeU32Color(*c3) : first;
    const Corner corners[] = {{r.x, r.y, 0, 0, first},
                              {r.x, r.y + r.h, 0, 1, low},
                              {r.x + r.w, r.y + r.h, 1, 1, c3 ? low : right},
                              {r.x + r.w, r.y, 1, 0, right}};

    WiiMat::Forget();
    WiiMat::OrDefault(mat).ForPasses([&](WiiMat&) {
        if (!mat) GXSetZMode(false, GX_ALWAYS, false);
        GXSetFog(GX_FOG_NONE, 0, 0, 0, 0, {});
        GXBegin(GX_QUADS, kScreenFormat, 4);
        for (const Corner& corner : corners) {
            GXPosition3f32(corner.mX, corner.mY, 0);
            GXColor1u32(corner.mColor);
            GXTexCoord2u8(corner.mS, corner.mT);
        }
        GXEnd();
    });
    WiiMat::Forget();
}

// Between places in the world, hidden or not as what was drawn last.
void WiiRnd::DrawLine(const Vector3& a, const Vector3& b, const Yrn::Color& color, bool) {
    LoadModelView(WiiCam::CurrentView());
    SetPlainChannel(GX_SRC_VTX, {});
    SetPlainStage(false, GX_CC_RASC);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
    SetDirectVertices({GX_VA_POS, GX_VA_CLR0});
    GXBegin(GX_LINES, kScreenFormat, 2);
    for (const Vector3& end : {a, b}) {
        GXPosition3f32(end.x, end.y, end.z);
        GXColor1u32(MakeU32Color(color));
    }
    GXEnd();
}

void WiiRnd::DrawQuad(int width, int height) {
    DrawQuad(Yrn::Rect(0, 0, float(width ? width : DrawnWidth()), float(height ? height : Height())));
}

void WiiRnd::DrawQuad(const Yrn::Rect& r) {
    SetDirectVertices({GX_VA_POS, GX_VA_TEX0});
    GXBegin(GX_QUADS, kScreenFormat, 4);
    for (const auto& [right, low] : kQuadCorners) {
        GXPosition3f32(right ? r.w : r.x, low ? r.h : r.y, 0);
        GXTexCoord2u8(uint8_t(right), uint8_t(low));
    }
    GXEnd();
}

void WiiRnd::DrawBlackBackground() {
    SetPlainChannel(GX_SRC_REG, {0, 0, 0, 255});
    SetPlainStage(false, GX_CC_RASC);
    DrawQuad(Width(), Height());
}

// ---- Debug text

Vector2& WiiRnd::DrawString(const char* text, const Vector2& position, const Yrn::Color& color, bool draw) {
    static Vector2 sPen;
    sPen = position;
    const WiiOrthoProj screen;
    if (draw) {
        SetPlainChannel(GX_SRC_REG, MakeGXColor(color));
        SetPlainStage(true, GX_CC_RASC);
        GXSetZMode(true, GX_ALWAYS, true);
        GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ONE);
        GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_TEXMTX0);
        SetDirectVertices({GX_VA_POS, GX_VA_TEX0});
    }
    float widest = position.x;
    const int advance = OSGetFontTexture(" ").mHeight * 3 / 4;
    for (const char* at = text; *at; ++at) {
        if (*at == '\n') {
            if (!at[1]) break;
            widest = std::max(widest, sPen.x);
            sPen.Set(position.x, sPen.y + float(advance));
            continue;
        }
        const OSGlyph glyph = OSGetFontTexture(at);
        if (draw) DrawGlyph(glyph, Truncate(sPen.x), Truncate(sPen.y), advance);
        sPen.x += float(glyph.mWidth / 2);
    }
    sPen.Set(std::max(sPen.x, widest), sPen.y + float(advance));
    return sPen;
}

// Half as wide as its cell.
void WiiRnd::DrawGlyph(const OSGlyph& glyph, int left, int top, int height) {
    GXTexObj sheet;
    GXInitTexObj(sheet, glyph.mSheet, glyph.mSheetWidth, glyph.mSheetHeight, GX_TF_I8, GX_CLAMP, GX_CLAMP,
                 false);
    GXLoadTexObj(sheet, GX_TEXMAP0);
    Mtx toSheet;
    PSMTXScale(toSheet, 1.f / float(glyph.mSheetWidth), 1.f / float(glyph.mSheetHeight), 1);
    GXLoadTexMtxImm(toSheet, GX_TEXMTX0, GX_MTX2x4);
    const int x[] = {left, left + glyph.mWidth / 2}, y[] = {top, top + height};
    const int s[] = {glyph.mX, glyph.mX + glyph.mWidth}, t[] = {glyph.mY, glyph.mY + glyph.mHeight};
    GXBegin(GX_QUADS, kStringFormat, 4);
    for (const auto& [right, low] : kQuadCorners) {
        GXPosition3s16(int16_t(x[right]), int16_t(y[low]), 0);
        GXTexCoord2s16(int16_t(s[right]), int16_t(t[low]));
    }
    GXEnd();
}

// A failure is shown past the frames that wait for the display, on all of the screen whichever camera drew.
void WiiRnd::ModalDraw(bool fatal, const char* text) {
    const WiiWholeViewport viewport;
    const Yrn::Color background = fatal ? Yrn::Color(0.5f, 0, 0) : Yrn::Color(0.2f, 0, 0.4f);
    DrawRect({0, 0, float(Width()), float(Height())}, background, nullptr, nullptr, nullptr);
    DrawString(text, {32, 32}, {1, 1, 1}, true);
    RndOverlay::DrawAll(true);
    mFrameQueue.clear();
    mDispFB = FreeFrameBuffer();
    GXCopyDisp(mDispFB, false);
    VISetNextFrameBuffer(mDispFB);
    VISetBlack(false);
    VIFlush();
}

// ---- The console's own menus and messages. They are made for a picture with a margin.

void WiiRnd::OverrideOverscanForWiiSpecialDrawing(bool restore, bool blackOut) {
    if (!(restore ? mOverscanOverridden : mOverscan)) return;
    mOverscanOverridden = !restore;
    SetOverscan(restore);
    if (blackOut && !restore) {
        VISetBlack(true);
        mBlack = true; // until the next frame
    }
    ConfigureRenderMode();
    ChangeYScale(true);
}

void WiiRnd::HomeMenuOpen(bool) { OverrideOverscanForWiiSpecialDrawing(false, true); }

void WiiRnd::HomeMenuClose(bool) {
    OverrideOverscanForWiiSpecialDrawing(true, true);
    GXReInit();
}

void WiiRnd::BeginSystemScreen() {
    BeginDrawing(true);
    SetFullScrProj();
    const float half = SCGetAspectRatio() == SCAspectRatio::Ratio16x9 ? 416 : 304;
    Mtx44 projection;
    C_MTXOrtho(projection, 228, -228, -half, half, 0, 500);
    GXSetProjection(projection, GX_ORTHOGRAPHIC);
}

void WiiRnd::HomeMenuDraw() {
    BeginSystemScreen();
    ThePlatformMgr.GetHomeMenu().Draw();
    EndDrawing();
}

void WiiRnd::VirtualKeyboardDraw(const OSPicture& keyboard) {
    BeginSystemScreen();
    keyboard.Draw();
    EndDrawing();
}

// With the picture's brightness as alpha.
void WiiRnd::DrawPicture(const OSPicture& picture, const Yrn::Rect& r, short alpha) {
    StoreProj();
    SetFullScrProj();
    GXTexObj texture;
    GXInitTexObj(texture, picture.Texels(), picture.Width(), picture.Height(), GX_TF_I8, GX_CLAMP, GX_CLAMP,
                 false);
    GXLoadTexObj(texture, GX_TEXMAP0);
    SetPlainChannel(GX_SRC_REG, {255, 255, 255, uint8_t(std::clamp<int>(alpha, 0, 255))});
    SetPlainStage(true, GX_CC_ONE);
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    GXSetZMode(false, GX_ALWAYS, false);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_SRCALPHA, GX_BL_INVSRCALPHA);
    DrawQuad({r.x, r.y, r.x + r.w, r.y + r.h});
    LoadStoredProj();
}

// On a wide screen everything is narrower, so that it looks the same.
static float WideMargin(float margin) { return SCGetAspectRatio() == SCAspectRatio::Ratio16x9 ? margin : 0; }

// Icons lie above the picture and its effects.
void WiiRnd::HomeMenuBannedDraw(short alpha, const OSPicture& icon) {
    EndWorld();
    const float margin = WideMargin(5);
    DrawPicture(icon, {64 + margin, 64, 56 - 2 * margin, 56}, alpha);
}

void WiiRnd::SDIconDraw(short alpha, const OSPicture& icon) {
    EndWorld();
    const float margin = WideMargin(5);
    DrawPicture(icon, {float(Width()) - 120 + margin, 64, 56 - 2 * margin, 56}, alpha);
}

void WiiRnd::DiscErrorStart() {
    OverrideOverscanForWiiSpecialDrawing(false, true);
    ThePlatformMgr.SetScreenSaver(true);
}

void WiiRnd::DiscErrorEnd() { OverrideOverscanForWiiSpecialDrawing(true, true); }

void WiiRnd::DiscErrorDraw(const OSPicture& message) {
    BeginDrawing(true);
    const float left = WideMargin(25) + float(Width() / 4), top = float(Height() / 4);
    SetFullScrProj();
    GXSetZMode(false, GX_ALWAYS, false);
    GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO);
    DrawBlackBackground();
    DrawPicture(message, {left, top, float(Width()) - 2 * left, float(Height()) - 2 * top}, 255);
    ThePlatformMgr.GetHomeMenu().ShowBannedIcon();
    EndDrawing();
}

// ---- Statistics

void WiiRnd::ResetStats() {
    const bool world = mProcCmds == kProcessWorld || mProcCmds == kProcessAll;
    TheNgStats = &gNgStats[world ? 0 : mProcCmds == kProcessChars ? 1 : 2];
    *TheNgStats = {};
}

float WiiRnd::UpdateOverlay(RndOverlay* overlay, float y) {
    if (overlay != mStatsOverlay) return Rnd::UpdateOverlay(overlay, y);
    struct Row {
        const char* mName;
        int NgStats::*mCount;
    };
    constexpr Row kRows[] = {
        {"faces", &NgStats::mFaces},
        {"parts", &NgStats::mParts},
        {"part_sys", &NgStats::mPartSystems},
        {"reg_meshes", &NgStats::mRegularMeshes},
        {"mut_meshes", &NgStats::mMutableMeshes},
        {"bones", &NgStats::mBones},
        {"mats", &NgStats::mMats},
        {"cams", &NgStats::mCams},
        {"lights", &NgStats::mLights},
        {"multimesh", &NgStats::mMultiMeshes},
    };
    overlay->Clear();
    for (const Row& row : kRows) {
        if (mProcCmds == kProcessAll)
            *overlay << MakeString("%s %d\n", row.mName, gNgStats[0].*row.mCount);
        else
            *overlay << MakeString("%s %d %d\n", row.mName, gNgStats[0].*row.mCount, gNgStats[1].*row.mCount);
    }
    TheNgStats = &gNgStats[2];
    UpdateRate();
    return y;
}

#include "render/console/SplitPostProc.h"

#include "platform/GX.h"
#include "render/console/PostProc.h"
#include "render/console/ScreenPass.h"
#include "render/console/Tex.h"

namespace {

constexpr TevStage kPicture = {.mCoord = GX_TEXCOORD0,
                               .mMap = GX_TEXMAP0,
                               .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC},
                               .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_KONST}};

} // namespace

WiiSplitPostProc::WiiSplitPostProc() {
    const int width = WiiRnd::kWorldWidth, height = TheWiiRnd->Height();
    mWorldColor = WiiTex::MakeTarget(width, height, 16, RndTex::kRendered, false);
    mWorldDepth = WiiTex::MakeTarget(width, height, 24, RndTex::kDepthVolumeMap, false);
    mFinal = WiiTex::MakeTarget(width, height, 16, RndTex::kRendered, false);
}

WiiSplitPostProc::~WiiSplitPostProc() = default;

void WiiSplitPostProc::BeginWorld() {
    const int commands = TheRnd->ProcCmds();
    if (commands == kProcessAll || !mWorldSaved) return;
    if (commands & kProcessChars)
        DrawWorldTex();
    else if (commands == kProcessPost)
        DrawWorldColorTex();
}

void WiiSplitPostProc::DoPost() {
    const int commands = TheRnd->ProcCmds();
    if (commands & kProcessPost) {
        mFinal->CopyContent(true);
        mFinalCaptured = true;
    } else if (commands & kProcessWorld) {
        mWorldColor->CopyContent(false);
        mWorldDepth->CopyContent(true);
        mWorldSaved = true;
    } else if (commands & kProcessChars) {
        mWorldColor->CopyContent(true);
    }
}

void WiiSplitPostProc::DrawWorldTex() {
    ScreenPass pass;
    GXSetZMode(true, GX_ALWAYS, true);
    mWorldColor->Select(GX_TEXMAP0);
    mWorldDepth->Select(GX_TEXMAP1);
    GXSetZTexture(GX_ZT_REPLACE);
    pass.Draw({{.mCoord = GX_TEXCOORD0,
                .mMap = GX_TEXMAP0,
                .mColor = {GX_CC_ZERO, GX_CC_ZERO, GX_CC_ZERO, GX_CC_TEXC},
                .mAlpha = {GX_CA_ZERO, GX_CA_ZERO, GX_CA_ZERO, GX_CA_TEXA}},
               {.mCoord = GX_TEXCOORD0, .mMap = GX_TEXMAP1}},
              GX_BL_ONE, GX_BL_ZERO);
    GXSetZTexture(GX_ZT_DISABLE);
}

void WiiSplitPostProc::DrawWorldColorTex() {
    ScreenPass pass;
    mWorldColor->Select(GX_TEXMAP0);
    pass.Draw({kPicture}, GX_BL_ONE, GX_BL_ZERO);
}

void WiiSplitPostProc::DrawFinalTex() {
    if (!mFinalCaptured) return;
    ScreenPass pass;
    mFinal->Select(GX_TEXMAP0);
    WiiPostProc* const proc = TheRnd->PostProcsEnabled() ? WiiPostProc::CurrentFinal() : nullptr;
    if (!proc) return pass.Draw({kPicture}, GX_BL_ONE, GX_BL_ZERO);
    proc->PrepareFinalTEV();
    GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO);
    proc->DrawKaleidoscope();
    GXSetNumIndStages(0);
}

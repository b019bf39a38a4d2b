#include "render/console/SplitPostProc.h"

#include "platform/GX.h"
#include "render/console/PostProc.h"
#include "render/console/ScreenPass.h"
#include "render/console/Tex.h"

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
    if (commands == kProcessAll) return CaptureWhole();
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
    mFinalShown = mFinalCaptured;
}

// A picture that was made in one go is on the screen already. It is kept only for whoever needs it: an effect
// that changes it as a whole or looks back at it, or the next frame of a game, which shows it again.
void WiiSplitPostProc::CaptureWhole() {
    const WiiPostProc* const proc = WiiPostProc::CurrentFinal();
    mFinalShown = proc && proc->ChangesFinal();
    mFinalCaptured = mFinalShown || (proc && proc->LooksBack()) || TheRnd->InGame();
    if (mFinalCaptured) mFinal->CopyContent(mFinalShown);
    if (!mFinalShown) GXClearDepth(); // either way what is drawn next lies above the world
}

void WiiSplitPostProc::DrawWorldTex() {
    ScreenPass pass;
    GXSetZMode(true, GX_ALWAYS, true);
    mWorldColor->Select(GX_TEXMAP0);
    mWorldDepth->Select(GX_TEXMAP1);
    GXSetZTexture(GX_ZT_REPLACE);
    pass.Draw({kWholePicture, {.mCoord = GX_TEXCOORD0, .mMap = GX_TEXMAP1}}, GX_BL_ONE, GX_BL_ZERO);
    GXSetZTexture(GX_ZT_DISABLE);
}

void WiiSplitPostProc::DrawWorldColorTex() {
    ScreenPass pass;
    mWorldColor->Select(GX_TEXMAP0);
    pass.Draw({kOpaquePicture}, GX_BL_ONE, GX_BL_ZERO);
}

void WiiSplitPostProc::DrawFinalTex() {
    if (!mFinalShown) return;
    ScreenPass pass;
    mFinal->Select(GX_TEXMAP0);
    WiiPostProc* const proc = WiiPostProc::CurrentFinal();
    if (!proc) return pass.Draw({kOpaquePicture}, GX_BL_ONE, GX_BL_ZERO);
    proc->PrepareFinalTEV();
    GXSetBlendMode(GX_BM_BLEND, GX_BL_ONE, GX_BL_ZERO);
    proc->DrawKaleidoscope();
    proc->ClearFinalTEV();
}

#include "char/PatchRenderer.h"

#include "render/Env.h"
#include "render/Rnd.h"

const Messages<PatchRenderer> PatchRenderer::kMessages = {};

const Properties<PatchRenderer> PatchRenderer::kProperties = {
    {"test_mode", &PatchRenderer::mTestMode, &PatchRenderer::ShowBlank},
    {"position", &PatchRenderer::mPosition},
    {"back_mat", &PatchRenderer::mBackMat},
    {"overlay_mat", &PatchRenderer::mOverlayMat},
};

static std::unique_ptr<RndDir> sBlank;

RndDir* PatchRenderer::BlankPatch() {
    if (!sBlank) sBlank = std::make_unique<RndDir>();
    return sBlank.get();
}

void PatchRenderer::Terminate() { sBlank.reset(); }

void PatchRenderer::SetPatch(RndDir* patch) { SetDraw(patch ? patch : BlankPatch()); }

// The blank patch has no name by which a file could know it. Like every texture, this one is drawn before the
// picture.
void PatchRenderer::SyncFields(Record& record, int revision) {
    record(mTestMode, mPosition);
    if (revision > 0) record(mBackMat, mOverlayMat);
    if (record.Saving()) return;
    if (!mDraw) SetPatch(nullptr);
    mDrawPreClear = true;
    UpdatePreClearState();
}

void PatchRenderer::DrawOver(RndMat* mat) {
    if (!mat || !TheRnd) return;
    const auto width = static_cast<float>(mOutputTexture->Width()),
               height = static_cast<float>(mOutputTexture->Height());
    TheRnd->DrawRect({0, 0, width, height}, {1, 1, 1, 1}, mat, nullptr, nullptr);
}

void PatchRenderer::DrawBefore() {
    mFormerEnviron = RndEnviron::sCurrent;
    DrawOver(mBackMat);
}

void PatchRenderer::DrawAfter() {
    DrawOver(mOverlayMat);
    if (mFormerEnviron && mFormerEnviron != RndEnviron::sCurrent) mFormerEnviron->Select(nullptr);
}

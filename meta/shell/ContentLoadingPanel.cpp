#include "meta/shell/ContentLoadingPanel.h"

#include "core/Task.h"
#include "render/Group.h"

#include <algorithm>

const Messages<ContentLoadingPanel> ContentLoadingPanel::kMessages = {
    {"allowed_to_show", &ContentLoadingPanel::AllowedToShow}};
const Properties<ContentLoadingPanel> ContentLoadingPanel::kProperties = {};

ContentLoadingPanel::ContentLoadingPanel() {
    if (TheContentMgr) TheContentMgr->RegisterCallback(this);
}

ContentLoadingPanel::~ContentLoadingPanel() {
    if (TheContentMgr) TheContentMgr->UnregisterCallback(this);
}

void ContentLoadingPanel::AllowedToShow(bool allowed) {
    mAllowed = allowed;
    AttemptToShow();
}

void ContentLoadingPanel::AttemptToShow() {
    if (mShown || !mAllowed || mTotal <= 1 || !CheckIsLoaded()) return;
    Enter();
    mShown = true;
}

void ContentLoadingPanel::SetProgress(float frame) {
    auto* const bar = LoadedDir() ? LoadedDir()->Find<RndGroup>("progress.grp") : nullptr;
    if (bar) bar->SetFrame(frame, 1);
}

// The bar hurries a little ahead, so that it is full when the last pack comes.
void ContentLoadingPanel::Poll() {
    UIPanel::Poll();
    auto* const bar = LoadedDir() ? LoadedDir()->Find<RndGroup>("progress.grp") : nullptr;
    if (!bar) return;
    if (mFinished == mTotal) return SetProgress(100);
    const float target =
        std::min(100 * 1.1f * static_cast<float>(mFinished) / static_cast<float>(mTotal), 100.0f);
    const float part = std::clamp(TheTaskMgr.DeltaUISeconds(), 0.0f, 1.0f);
    SetProgress(bar->GetFrame() + (target - bar->GetFrame()) * part);
}

// ---- From the content manager

void ContentLoadingPanel::ContentMountBegun(int count) {
    mTotal = count;
    mFinished = 0;
    SetProgress(0);
    AttemptToShow();
}

void ContentLoadingPanel::OnOneFinished() {
    mFinished = std::min(mFinished + 1, mTotal);
    AttemptToShow();
}

void ContentLoadingPanel::ContentMounted(const char*, const char*) { OnOneFinished(); }
void ContentLoadingPanel::ContentFailed(const char*) { OnOneFinished(); }

void ContentLoadingPanel::ContentDone() {
    mTotal = mFinished = 0;
    mAllowed = false;
    if (mShown && GetState() == kUp) Exit();
    mShown = false;
}

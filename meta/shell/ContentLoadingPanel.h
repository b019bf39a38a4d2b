#pragma once
// How far the mounting of downloaded packs has come. It comes up while a screen allows it and more than one
// pack is to be mounted, and must be allowed anew for the next time. One of the overlays.

#include "game/ContentMgr.h"
#include "ui/UIPanel.h"

class ContentLoadingPanel : public UIPanel, public ContentMgr::Callback {
    OBJECT_CLASS(ContentLoadingPanel, "ContentLoadingPanel", UIPanel);

public:
    ContentLoadingPanel();
    ~ContentLoadingPanel() override;

    void AllowedToShow(bool allowed);
    bool IsShowing() const { return mShown; }
    void Poll() override;

    void ContentMountBegun(int count) override;
    void ContentMounted(const char* name, const char* folder) override;
    void ContentFailed(const char* name) override;
    void ContentDone() override;

private:
    void AttemptToShow();
    void OnOneFinished();
    void SetProgress(float frame);

    bool mAllowed = false, mShown = false;
    int mTotal = 0, mFinished = 0; // packs
};

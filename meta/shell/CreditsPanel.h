#pragma once
// The credits: lines of a script file that scroll by while music plays. Its type hears "credits_done" at
// their end, and from then on buttons move the list.

#include "core/DataLoader.h"
#include "synth/Stream.h"
#include "ui/UIList.h"
#include "ui/UIPanel.h"

#include <memory>

class CreditsPanel : public UIPanel, public UIListProvider {
    OBJECT_CLASS(CreditsPanel, "CreditsPanel", UIPanel);

public:
    ~CreditsPanel() override;

    void Load() override;
    bool IsLoaded() override;
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;
    bool Exiting() override;
    void Poll() override;

    // The lines as rows
    int NumData() const override { return mCredits->Size(); }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;

private:
    void PausePanel(bool pause);
    void SetAutoScroll(bool on);
    void PollMusic();

    std::unique_ptr<DataLoader> mLoader;
    DataArrayPtr mCredits;
    ObjPtr<UIList> mList{this};
    std::unique_ptr<Stream> mMusic; // from the first poll on
    bool mAutoScroll = true;
    bool mPaused = false;
};

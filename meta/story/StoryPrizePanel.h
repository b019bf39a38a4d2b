#pragma once
// The gallery of prizes, which challenges bring: under one header, by their award numbers. Pictures open in a
// closeup; films are for the panel's script to play. The list begins where it was left while the script says
// so.

#include "meta/story/StoryGalleryPanel.h"

class PrizeProvider : public GalleryProvider {
public:
    PrizeProvider();

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    void UpdateExtendedCustom(int display, int data, Yrn::Object* object) const override;

private:
    void ShowName(const StoryMemorabilia& prize, UILabel& label) const override;
    Symbol GetDescription(const StoryMemorabilia& prize) const override;
};

class StoryPrizePanel : public StoryGalleryPanel {
    OBJECT_CLASS(StoryPrizePanel, "StoryPrizePanel", StoryGalleryPanel);

public:
    StoryPrizePanel() : StoryGalleryPanel("prizes.lst") {}

private:
    std::unique_ptr<GalleryProvider> MakeProvider() const override;
    void SelectFirst() override;
    void UpdateForSelection() override { Tell("refresh_helpbar"); }
    DataNode OnButton(const ButtonDownMsg& press) override;

    Symbol GetSelectedVideo() const;
    bool IsSelectionAPlayableVideo() const;

    int mSavedPosition = -1; // where the list begins; -1 for the first new prize
};

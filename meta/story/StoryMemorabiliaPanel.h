#pragma once
// The album: for every chapter a header, then the keepsakes of its songs and its own. In a closeup the player
// leafs through those that the band has. The panel's script hears what happens ("handle_hide_closeup",
// "handle_scroll_photo", "handle_toggle_text", "handle_next_category", "handle_previous_category"), and
// "play_memo_video" when a film is picked.

#include "meta/story/StoryGalleryPanel.h"

class MemorabiliaProvider : public GalleryProvider {
public:
    MemorabiliaProvider();

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    void UpdateExtendedCustom(int display, int data, Yrn::Object* object) const override;

private:
    void AddItemsOf(Symbol songOrChapter, bool prizesToo);
    void ShowHeader(Symbol chapter, UILabel& label) const;
    void ShowName(const StoryMemorabilia& item, UILabel& label) const override;
    Symbol GetDescription(const StoryMemorabilia& item) const override;
};

class StoryMemorabiliaPanel : public StoryGalleryPanel {
    OBJECT_CLASS(StoryMemorabiliaPanel, "StoryMemorabiliaPanel", StoryGalleryPanel);

public:
    StoryMemorabiliaPanel() : StoryGalleryPanel("memorabilia.lst") {}

private:
    std::unique_ptr<GalleryProvider> MakeProvider() const override;
    void Refresh() override;
    void UpdateForSelection() override;
    DataNode OnButton(const ButtonDownMsg& press) override;
    DataNode OnScroll();
    void OnCloseupButton(const ButtonDownMsg& press);

    Symbol SelectedMemorabilia() const;
    Symbol GetSelectedVideo() const; // none for a picture, or while it is locked
    void SelectAssociatedPhoto(Symbol songOrChallenge);
    bool IsUnlocked(int row) const { return mRows->IsUnlocked(row); }
    void TellWithUser(const char* message, const ButtonDownMsg& press);
};

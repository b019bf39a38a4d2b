#pragma once
// The films that the band has unlocked, by name. The screen's script plays the one that is picked.

#include "ui/UIListProvider.h"
#include "ui/UIPanel.h"

#include <memory>
#include <vector>

class MediaProvider : public UIListProvider {
public:
    explicit MediaProvider(std::vector<Symbol> media) : mMedia(std::move(media)) {}

    int NumData() const override { return static_cast<int>(mMedia.size()); }
    Symbol DataSymbol(int data) const override { return mMedia[data]; }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;

private:
    std::vector<Symbol> mMedia;
};

class StoryMediaPanel : public UIPanel {
    OBJECT_CLASS(StoryMediaPanel, "StoryMediaPanel", UIPanel);

public:
    void FinishLoad() override;
    void Unload() override;

private:
    Symbol SelectedMedia() const;

    std::unique_ptr<MediaProvider> mMedia;
};

#pragma once
// The challenges that are open, each a fixed set of songs. Beside the list stand the songs of the highlighted
// one, and one of them is heard. Its type hears "refresh", and "challenge_selected" when one was picked.

#include "ui/UIListProvider.h"
#include "ui/UIPanel.h"

class StoryChapter;

class ChapterChallengeSongProvider : public UIListProvider {
public:
    void SetChapter(const StoryChapter* chapter) { mChapter = chapter; }

    int NumData() const override;
    Symbol DataSymbol(int data) const override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;

private:
    const StoryChapter* mChapter = nullptr; // none before a challenge was highlighted
};

class ChapterChallengeProvider : public UIListProvider {
public:
    ChapterChallengeProvider();

    int NumData() const override { return static_cast<int>(mChallenges.size()); }
    Symbol DataSymbol(int data) const override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    void UpdateExtendedText(int display, int data, UILabel* label) const override;
    void UpdateExtendedCustom(int display, int data, Yrn::Object* object) const override;

private:
    std::vector<StoryChapter*> mChallenges;
    mutable ChapterChallengeSongProvider mSongs; // of the highlighted one
};

class StoryChapterChallengeSelectPanel : public UIPanel {
    OBJECT_CLASS(StoryChapterChallengeSelectPanel, "StoryChapterChallengeSelectPanel", UIPanel);

public:
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;

    Symbol SelectedChallenge() const;

private:
    void Refresh();
    void PlayPreview();
    void SetCurrentChallenge();
    DataNode OnScroll();
    DataNode OnSelect();

    std::unique_ptr<ChapterChallengeProvider> mChallenges;
};

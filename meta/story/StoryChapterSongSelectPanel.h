#pragma once
// The songs of the chapter that the band has entered, of which the leader picks one to play. The highlighted
// one is heard. Its type hears "refresh", and "song_selected" when a song was picked.

#include "meta/shell/TexLoadPanel.h"
#include "ui/UIListProvider.h"

class StoryChapter;

class ChapterSongProvider : public UIListProvider {
public:
    explicit ChapterSongProvider(const StoryChapter* chapter) : mChapter(chapter) {}

    int NumData() const override;
    Symbol DataSymbol(int data) const override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    void UpdateExtendedText(int display, int data, UILabel* label) const override;
    void UpdateExtendedCustom(int display, int data, Yrn::Object* object) const override;

private:
    bool IsPlayed(int data) const;

    const StoryChapter* mChapter; // null when there is none
};

class StoryChapterSongSelectPanel : public TexLoadPanel {
    OBJECT_CLASS(StoryChapterSongSelectPanel, "StoryChapterSongSelectPanel", TexLoadPanel);

public:
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;

    Symbol SelectedSong() const;

private:
    void Refresh();
    void PlayPreview();
    void SetCurrentSong();
    DataNode OnScroll();
    DataNode OnSelect();

    std::unique_ptr<ChapterSongProvider> mSongs;
};

#pragma once
// Song select in the story: the chapters of the town that the band is in, with their songs, and its
// challenges, each of which is taken as a whole. Rows show how far the band's save has come.

#include "meta/songselect/SongSortMgr.h"

class StoryChapter;

// Chapters stand before challenges, each kind by number; a chapter's songs keep their order.
struct ChapterSortCmp : SongSortCmp {
    ChapterSortCmp(int chapter, int song, bool isChallenge)
        : mChapter(chapter), mSong(song), mIsChallenge(isChallenge) {}
    int Compare(const SongSortCmp& other, SongNodeType level) const override;

    static constexpr int kNoSong = -1;
    int mChapter;
    int mSong;
    bool mIsChallenge;
};

// A chapter, whose songs are rows below it, or a challenge.
class StoryHeaderSortNode : public HeaderSortNode {
    OBJECT_MIXIN(StoryHeaderSortNode, "StoryHeaderSortNode", HeaderSortNode);

public:
    StoryHeaderSortNode(const StoryChapter& chapter, ShortcutNode* shortcut);

    Symbol GetToken() const override;
    bool IsLockedChapter() const override;
    bool IsEmptyDLCChapter() const override;
    void Renumber(std::vector<SortNode*>& rows) override; // a locked one is not listed
    bool IsActive() const override;
    bool IsEnabled() const override;
    SortNode* GetFirstActive() override;
    Symbol OnSelect() override;
    Symbol Select() override;
    void Text(const UIListLabel& slot, UILabel& label) const override;
    void Custom(const UIListCustom& slot, Yrn::Object* object) const override;
    String GetAlbumArtPath() const override;

private:
    void AddSongs();
    Symbol PrizeIcon() const;

    const StoryChapter& mChapter;
};

class StorySongSortNode : public SongSortNode {
    OBJECT_MIXIN(StorySongSortNode, "StorySongSortNode", SongSortNode);

public:
    StorySongSortNode(const SongRecord& record, const StoryChapter& chapter, int place);

    bool IsActive() const override { return true; }
    Symbol OnSelect() override;
    void Text(const UIListLabel& slot, UILabel& label) const override;
    void Custom(const UIListCustom& slot, Yrn::Object* object) const override;

protected:
    bool UseQuickplayPerformer() const override { return false; }

private:
    const StoryChapter& mChapter;
};

// The way to where credits open challenges, listed while one is locked. Its script asks for "show_cred_store"
// before it selects a row.
class CredStoreHeaderSortNode : public HeaderSortNode {
    OBJECT_MIXIN(CredStoreHeaderSortNode, "CredStoreHeaderSortNode", HeaderSortNode);

public:
    using HeaderSortNode::HeaderSortNode;

    bool IsActive() const override { return true; }
    bool IsEnabled() const override { return true; }
    SortNode* GetFirstActive() override { return this; }
    void Renumber(std::vector<SortNode*>& rows) override;
    void Text(const UIListLabel& slot, UILabel& label) const override;
};

// Every chapter and challenge has a shortcut of its own.
class SongSortByChapter : public SongSort {
public:
    SongSortByChapter() : SongSort("by_chapter") {}
    void BuildTree() override;
    bool IsHidden(int data) const override; // nothing of it is listed

protected:
    bool HasFunctions() const override { return false; }
    ShortcutNode& AddShortcut(Symbol token, const ChapterSortCmp& place);
    static void AddChapter(const StoryChapter& chapter, ShortcutNode& shortcut);
};

// The title's own: all challenges stand together behind the chapters, with the way to open more at their end.
class SongSortByChapterFalwen : public SongSortByChapter {
public:
    void BuildTree() override;
};
class SongSortMgrFalwen : public SongSortMgr {
public:
    SongSortMgrFalwen() { ReplaceSort(std::make_unique<SongSortByChapterFalwen>()); }
};

#pragma once
// One way to put the songs in order: by difficulty, title, album, voices, venue, or chapter of the story. It
// keeps the tree of nodes (meta/songselect/SortNode.h), the list of rows that the tree makes, and the
// highlighted row. As a provider it lists its shortcuts.

#include "meta/songselect/SortNode.h"
#include "ui/UIListProvider.h"

class SongSort : public Yrn::Object, public UIListProvider {
    OBJECT_MIXIN(SongSort, "SongSort");

public:
    explicit SongSort(Symbol name) : mName(name) {}
    ~SongSort() override;
    Symbol SortName() const { return mName; }

    // ---- The tree, from the manager's records, and the list made from it

    virtual void BuildTree();
    void DeleteTree();
    void BuildSongList(); // the highlight stays where it is
    void DeleteSongList();
    const std::vector<SortNode*>& GetSongList() const { return mSongList; }
    SortNode* GetNode(Symbol token, bool songsOnly) const; // null for none

    // ---- The highlighted row, or none

    SortNode* GetHighlight() const { return mHighlight; }
    void SetHighlightedIx(int index);
    void SetHighlightItem(const SortNode* row);         // the same song or function, from another sort
    bool SetHighlightID(const std::vector<Symbol>& id); // false, and no highlight, when it names no row
    void UpdateHighlight();                             // moves on to one that is active
    String HighlightTokenStr() const;                   // of its shortcut

    // ---- Shortcuts, and from group to group

    int GetCurrentShortcut() const; // -1 for none
    void OnSelectShortcut(int index);
    void HighlightNextHeader();
    void HighlightPrevHeader();

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    int NumData() const override { return static_cast<int>(mShortcuts.size()); }
    bool IsActive(int data) const override { return mShortcuts[data]->IsActive(); }

protected:
    // Where a song belongs. Songs of one place make a group, which the token names. A sort that builds a tree
    // of its own says nothing of it.
    struct Group {
        Symbol mToken;
        bool mLocalize = true;
    };
    virtual void Init() {}
    virtual std::shared_ptr<const SongSortCmp> NewCmp(const SongRecord&) const { return nullptr; }
    virtual Group GetGroup(const SongRecord&) const { return {}; }
    virtual bool HasFunctions() const { return true; }

    void Insert(std::unique_ptr<ShortcutNode> shortcut);

    std::vector<std::unique_ptr<ShortcutNode>> mShortcuts; // in order

private:
    void AddFunctions();
    int NextActiveShortcut(int from, int step) const;

    Symbol mName;
    std::vector<std::unique_ptr<FunctionSortNode>> mFunctions;
    std::vector<SortNode*> mSongList;
    SortNode* mHighlight = nullptr;
};

// All sorts, in the order in which the player goes through them; the chapters are last, and are reached only
// by name.
std::vector<std::unique_ptr<SongSort>> MakeSongSorts();

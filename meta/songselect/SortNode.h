#pragma once
// What song select lists. A sort arranges the songs in a tree: a shortcut (a letter, a tier, an album) holds
// headers, a header its songs. Headers and songs are rows of the list, and so are functions, which stand
// before all others and do something else than play a song. A row knows what it shows, whether it can be
// chosen, and what happens then.

#include "core/Object.h"
#include "core/Str.h"
#include "game/TrackType.h"

#include <memory>
#include <vector>

class RndDir;
class RndMat;
class SongRecord;
class UILabel;
class UIListCustom;
class UIListLabel;
class UIListMesh;

// The numbers belong to the scripts, and are the levels at which two nodes are compared.
enum SongNodeType { kNodeShortcut = 1, kNodeHeader = 2, kNodeSong = 4, kNodeFunction = 5 };

// Puts a node into its sort's order. Only nodes of one sort are compared.
class SongSortCmp {
public:
    virtual ~SongSortCmp() = default;
    // Negative, 0 or positive as this goes before the other, shares its place or goes after it.
    virtual int Compare(const SongSortCmp& other, SongNodeType level) const = 0;
};

class Node : public Yrn::Object {
    OBJECT_MIXIN(Node, "Node");

public:
    virtual SongNodeType GetType() const = 0;
    virtual Symbol GetToken() const = 0;
    virtual bool LocalizeToken() const { return true; } // otherwise the token is the text
    String GetText() const;

    int Compare(const Node& other, SongNodeType level) const { return mCmp->Compare(*other.mCmp, level); }
    // The tokens from the top of the tree down to this node: other consoles and later visits find it by them.
    std::vector<Symbol> GetID() const;

protected:
    Node(std::shared_ptr<const SongSortCmp> cmp, const Node* parent)
        : mCmp(std::move(cmp)), mParent(parent) {}

    std::shared_ptr<const SongSortCmp> mCmp; // none for a function
    const Node* mParent;

    friend class ShortcutNode;
    friend class HeaderSortNode;
};

class ShortcutNode;

// A row of the list.
class SortNode : public Node {
    OBJECT_MIXIN(SortNode, "SortNode", Node);

public:
    static void InitData(RndDir* look); // finds the rows' materials

    ShortcutNode* GetShortcut() const { return mShortcut; }
    void SetShortcut(ShortcutNode* shortcut) { mShortcut = shortcut; }
    int GetIndex() const { return mIndex; } // in the song list; -1 while it is not in there
    void SetIndex(int index) { mIndex = index; }
    virtual void Renumber(std::vector<SortNode*>& rows); // joins the list, and so does what is under it
    virtual void Unlist() { mIndex = -1; }

    virtual bool IsActive() const = 0;      // can be highlighted
    virtual bool IsEnabled() const = 0;     // looks as if it can be chosen
    virtual SortNode* GetFirstActive() = 0; // of this and what is under it; null when none is
    virtual int GetSongCount() const { return 0; }

    virtual void OnHighlight();
    // Chosen: the screen to go to, or none. Rows may be gone afterwards.
    virtual Symbol OnSelect() = 0;
    // Takes it into the set. Answers the screen that explains why it was not taken, or none.
    virtual Symbol Select() { return Symbol(); }
    virtual void OnContentMounted(const char* /*pack*/) {}

    virtual void Text(const UIListLabel& slot, UILabel& label) const;
    virtual RndMat* Mat(const UIListMesh&) const { return nullptr; }
    virtual void Custom(const UIListCustom& slot, Yrn::Object* object) const;
    virtual String GetAlbumArtPath() const = 0;

protected:
    using Node::Node;

    ShortcutNode* mShortcut = nullptr;
    int mIndex = -1;
};

class SongSortNode : public SortNode {
    OBJECT_MIXIN(SongSortNode, "SongSortNode", SortNode);

public:
    SongSortNode(const SongRecord& record, std::shared_ptr<const SongSortCmp> cmp)
        : SortNode(std::move(cmp), nullptr), mRecord(record) {}

    const SongRecord& GetRecord() const { return mRecord; }
    SongNodeType GetType() const override { return kNodeSong; }
    Symbol GetToken() const override;
    int GetSongCount() const override { return 1; }
    bool IsActive() const override;
    bool IsEnabled() const override;
    SortNode* GetFirstActive() override { return IsActive() ? this : nullptr; }
    void OnHighlight() override;
    Symbol OnSelect() override;
    Symbol Select() override;
    void OnContentMounted(const char* pack) override;
    void Text(const UIListLabel& slot, UILabel& label) const override;
    RndMat* Mat(const UIListMesh& slot) const override;
    void Custom(const UIListCustom& slot, Yrn::Object* object) const override;
    String GetAlbumArtPath() const override;

    ScoreType ScoreTypeToShow() const; // that of whoever plays, if the song has it

protected:
    DataNode Unanswered(DataArray* message, bool warn) override; // goes to the record
    virtual bool UseQuickplayPerformer() const; // the set takes the song; otherwise others see to that

private:
    int GetBestScore() const; // of the profile
    int GetBestStars() const; // that came with it

    const SongRecord& mRecord;
};

// A group of songs.
class HeaderSortNode : public SortNode {
    OBJECT_MIXIN(HeaderSortNode, "HeaderSortNode", SortNode);

public:
    HeaderSortNode(Symbol token, bool localize, std::shared_ptr<const SongSortCmp> cmp,
                   ShortcutNode* shortcut);

    void Insert(std::unique_ptr<SongSortNode> song);
    const std::vector<std::unique_ptr<SongSortNode>>& GetSongs() const { return mSongs; }

    SongNodeType GetType() const override { return kNodeHeader; }
    Symbol GetToken() const override { return mToken; }
    bool LocalizeToken() const override { return mLocalize; }
    int GetSongCount() const override { return mDiscCount + mDownloadCount; }
    virtual bool IsLockedChapter() const { return false; }
    virtual bool IsEmptyDLCChapter() const { return false; }

    void Renumber(std::vector<SortNode*>& rows) override;
    void Unlist() override;
    bool IsActive() const override;
    bool IsEnabled() const override;
    SortNode* GetFirstActive() override;
    Symbol OnSelect() override;
    Symbol Select() override; // every song of the group
    void Text(const UIListLabel& slot, UILabel& label) const override;
    RndMat* Mat(const UIListMesh& slot) const override;
    String GetAlbumArtPath() const override;

private:
    static Symbol SelectChildren(const std::vector<SongSortNode*>& taken);
    bool IsOfAlbums() const;

    Symbol mToken;
    bool mLocalize;
    std::vector<std::unique_ptr<SongSortNode>> mSongs;
    int mDiscCount = 0;
    int mDownloadCount = 0;
};

// A row that does something: "random_song", "make_a_setlist", "play_setlist" or "career".
class FunctionSortNode : public SortNode {
    OBJECT_MIXIN(FunctionSortNode, "FunctionSortNode", SortNode);

public:
    FunctionSortNode(Symbol token, const char* artPath)
        : SortNode(nullptr, nullptr), mToken(token), mArtPath(artPath) {}

    SongNodeType GetType() const override { return kNodeFunction; }
    Symbol GetToken() const override { return mToken; }
    bool IsActive() const override;
    bool IsEnabled() const override { return IsActive(); }
    SortNode* GetFirstActive() override { return nullptr; }
    Symbol OnSelect() override;
    void Text(const UIListLabel& slot, UILabel& label) const override;
    RndMat* Mat(const UIListMesh& slot) const override;
    String GetAlbumArtPath() const override { return mArtPath; }

private:
    Symbol mToken;
    const char* mArtPath;
};

// A place that players jump to. It is no row itself.
class ShortcutNode : public Node {
    OBJECT_MIXIN(ShortcutNode, "ShortcutNode", Node);

public:
    ShortcutNode(Symbol token, bool localize, std::shared_ptr<const SongSortCmp> cmp)
        : Node(std::move(cmp), nullptr), mToken(token), mLocalize(localize) {}

    // Into its header, which is made when there is none yet.
    void Insert(std::unique_ptr<SongSortNode> song);
    void Insert(std::unique_ptr<HeaderSortNode> header);
    const std::vector<std::unique_ptr<HeaderSortNode>>& GetHeaders() const { return mHeaders; }

    SongNodeType GetType() const override { return kNodeShortcut; }
    Symbol GetToken() const override { return mToken; }
    bool LocalizeToken() const override { return mLocalize; }
    bool IsActive() const; // some header can be chosen from
    SortNode* GetFirstActive() const;
    void Renumber(std::vector<SortNode*>& rows) const;

private:
    Symbol mToken;
    bool mLocalize;
    std::vector<std::unique_ptr<HeaderSortNode>> mHeaders;
};

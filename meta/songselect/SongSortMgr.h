#pragma once
// The model of the song-select screen: the songs that can be chosen, the sort in force, the highlighted row
// and whether a setlist is being made. The screen's list takes its rows from it, and its script talks to it
// as "song_offer_provider". The consoles of a session keep to one sort, highlight and mode.

#include "game/ContentMgr.h"
#include "meta/songselect/SetlistProvider.h"
#include "meta/songselect/SongSort.h"
#include "net/SessionMessages.h"

#include <map>

class SongSortMgr : public Yrn::Object, public UIListProvider, public ContentMgr::Callback {
    OBJECT_MIXIN(SongSortMgr, "SongSortMgr");

public:
    static void Init(); // makes TheSongSortMgr
    static void Terminate();
    SongSortMgr();
    ~SongSortMgr() override;

    // ---- Coming and going

    void OnEnter();
    void OnExit();
    void OnUnload();
    bool IsEntered() const { return mEntered; } // between OnEnter and OnUnload

    using Records = std::map<Symbol, std::unique_ptr<const SongRecord>>;
    const Records& GetRecords() const { return mRecords; }

    // ---- The sort

    SongSort& GetCurrentSort() const { return *mSorts[mCurrentSort]; }
    void SetSort(int index);
    void SetSort(Symbol name);
    void NextSort();                 // that has something to tell apart
    void SetSelectableSort();        // when the present one has not
    Symbol FindRelevantPart() const; // whose difficulty counts
    ScoreType ScoreTypeOfPlayers() const;
    bool mPreferBass = false;   // which scores somebody with a guitar sees, who plays alone
    bool mPreferHarmony = true; // and a singer

    // ---- The highlighted row

    SortNode* GetHighlightItem() const { return GetCurrentSort().GetHighlight(); }
    bool SelectionIs(Symbol kind) const; // "song" or "header"
    void OnHighlightChanged();

    // ---- The setlist

    bool InSongSelectMode(const char* mode) const; // of the game mode
    bool IsForLeaderboards() const { return mForLeaderboards; }
    bool GetSetlistMode() const;
    void SetSetlistMode(bool on);
    bool HeadersSelectable() const; // a whole group can be taken at once
    void OnSetlistModeChanged();
    void OnSetlistChanged();
    void OnSonglistChanged();

    // ---- Onwards: the name of a screen, or none

    Symbol MoveOn();
    void MoveBack();
    DataNode OnCancel(); // unhandled when there is nothing to undo

    // ---- Rows

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    Symbol DataSymbol(int data) const override;
    int NumData() const override;
    bool IsActive(int data) const override;
    bool IsEnabled(int data) const;
    void InitData(RndDir* look) override { SortNode::InitData(look); }
    UIListWidgetState ElementStateOverride(int showing, int data, UIListWidgetState state) const override;
    UIComponent::State ComponentStateOverride(int showing, int data, UIComponent::State state) const override;

protected:
    void ReplaceSort(std::unique_ptr<SongSort> sort); // the one of that name

private:
    friend struct SyncSortMsg;
    friend struct SyncHighlightMsg;

    void BuildRecords();
    bool IsUserLocal() const;
    SortNode* GetRow(int data) const; // null beyond the last
    void ContentMounted(const char* pack, const char* folder) override;
    bool TellLeader(const char* message) const;

    static constexpr int kNumSelectableSorts = 5;

    std::vector<std::unique_ptr<SongSort>> mSorts;
    int mCurrentSort = 0;
    Records mRecords;                    // what the sorts' nodes look at
    std::vector<Symbol> mSavedHighlight; // when the screen was left
    bool mForLeaderboards = false;
    bool mEntered = false;
    SetlistProvider mSetlistProvider;
};

extern SongSortMgr* TheSongSortMgr; // null before Init

// ---- To the other consoles. Believed from whoever chooses, while songs are chosen here.

struct SongSelectMsg : NetMessage {
    bool IsAllowedFrom(unsigned station) const override;
};

struct SyncSortMsg : SongSelectMsg {
    NET_MESSAGE(SyncSortMsg);
    SyncSortMsg();
    void SyncRecord(Record& record) override { record(mSort); }
    void Dispatch() override;

    Symbol mSort;
};

struct SyncHighlightMsg : SongSelectMsg {
    NET_MESSAGE(SyncHighlightMsg);
    SyncHighlightMsg() = default;
    explicit SyncHighlightMsg(const SortNode& row);
    void SyncRecord(Record& record) override { mID.SyncRecord(record); }
    void Dispatch() override;

    NetBlock mID;
};

struct SyncSetlistModeMsg : SongSelectMsg {
    NET_MESSAGE(SyncSetlistModeMsg);
    void Dispatch() override;
};

#pragma once
// Before the story the players choose a band: one of their saves, or a free slot for a new one. The lists get
// their rows here; the screen's script asks the same object what stands in a row:
//
//     {{get_rovu_provider} is_pos_create_save {rovu.lst selected_data}}

#include "core/ObjPtr.h"
#include "meta/story/StoryProgress.h"
#include "ui/UIListProvider.h"
#include "ui/UIPanel.h"

class LocalRovuUser;

// The bands: for every profile a header and its slots.
class RovuProvider : public UIListProvider, public Yrn::Object {
    OBJECT_MIXIN(RovuProvider, "RovuProvider");

public:
    enum SaveEntryType : int {
        kSave = 0,
        kCreateSave = 1, // a free slot
        kNotSignedIn = 2,
        kNotConnected = 3,
        kGuest = 4,
        kBlank = 5,
        kJoinOnline = 6,
    };

    static void Init(); // with PlayerEntryProvider, and the functions that scripts reach them by
    static void Terminate();

    void Reload();
    void Clear() { mEntries.clear(); }
    StoryProgress* GetProgress(int row) const; // null for a row without a save
    void HandleNewSelection(int row) { mSelected = GetProgress(row); }
    int GetDefaultPos() const;

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override; // none for a blank row
    int NumData() const override { return static_cast<int>(mEntries.size()); }
    bool IsActive(int data) const override;
    void InitData(RndDir*) override { Reload(); }

private:
    struct SaveEntry {
        SaveEntryType mType = kBlank;
        LocalRovuUser* mUser = nullptr;
        int mSlot = -1; // of the profile's saves
    };

    void Add(SaveEntryType type) { mEntries.push_back({type}); }
    const SaveEntry* GetEntry(int row) const; // null outside of the list
    bool IsPos(int row, SaveEntryType type) const;
    bool IsPosSlot(int row) const { return IsPos(row, kSave) || IsPos(row, kCreateSave); }
    bool CanSaveHere(Args args) const; // whether the row's profile is that of the user

    std::vector<SaveEntry> mEntries;
    ObjPtr<StoryProgress> mSelected{this}; // last; it is where the list begins the next time
};

// Who enters the band, a row a profile.
class PlayerEntryProvider : public UIListProvider, public Yrn::Object {
    OBJECT_MIXIN(PlayerEntryProvider, "PlayerEntryProvider");

public:
    void Reload();
    void Clear() { mEntries.clear(); }

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    int NumData() const override { return static_cast<int>(mEntries.size()); }
    bool IsActive(int data) const override { return mEntries[data].mType != kConnect; }
    void InitData(RndDir*) override { Reload(); }

private:
    enum Type : int { kSignIn = 0, kConnect = 1, kWithoutSave = 2, kWithSave = 3 };
    struct PlayerEntry {
        Type mType;
        LocalRovuUser* mUser;
    };
    std::vector<PlayerEntry> mEntries;
};

class RovuSelectPanel : public UIPanel {
    OBJECT_CLASS(RovuSelectPanel, "RovuSelectPanel", UIPanel);

public:
    void Unload() override;

private:
    int SelectedIndex() const; // in "rovu.lst"
    void DeleteSelectedProgress();
    DataNode OnScroll();
};

#pragma once
// The screen of accomplishments: all of them for one user's profile, and beside the selected one what it asks
// for, entry by entry. Its scene has "accomplishments.lst", "entries.lst" and the triggers "entry_select.trg"
// and "entry_unselect.trg", for the time in which the player goes through the entries.
//
// The script hears "handle_new_selection". Pictures are loaded for the rows that are on screen.

#include "meta/shell/TexLoadPanel.h"
#include "system/PlatformMgr.h"
#include "ui/UIListProvider.h"

class Accomplishment;
class LocalRovuUser;
class Profile;
class UIList;

// What is still to be done comes first, and what is still a secret behind it; then what has been earned.
class AccomplishmentProvider : public UIListProvider {
public:
    // `icons` finds the material of a picture, or null. A null profile has earned nothing.
    using Icons = std::function<RndMat*(Symbol icon)>;
    AccomplishmentProvider(const Profile* profile, Icons icons);

    const Accomplishment& Get(int data) const { return *mRows[data]; }
    bool IsSecret(int data) const;
    int NumEarned() const;
    Symbol GetAccompImage(int data) const;

    int NumData() const override { return static_cast<int>(mRows.size()); }
    Symbol DataSymbol(int data) const override;
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void Custom(int showing, int data, UIListCustom* slot, Yrn::Object* object) const override;
    void UpdateExtendedMesh(int display, int data, RndMesh* mesh) const override; // the emblem, once more
    UIComponent::State ComponentStateOverride(int showing, int data, UIComponent::State state) const override;

private:
    bool IsAccomplished(Symbol name) const;
    RndMat* FindIcon(int data) const;
    bool IsSecret(const Accomplishment& accomplishment) const;

    const Profile* mProfile;
    Icons mIcons;
    std::vector<const Accomplishment*> mRows;
};

// The songs, chapters, lessons or counters that an accomplishment is about, each with a tick once it is done
class AccomplishmentEntryProvider : public UIListProvider {
public:
    AccomplishmentEntryProvider(const Profile* profile, const Accomplishment& accomplishment, bool secret);

    int NumData() const override { return static_cast<int>(mEntries.size()); }
    Symbol DataSymbol(int data) const override { return mEntries[data]; }
    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;

private:
    const Profile* mProfile;
    const Accomplishment& mAccomplishment;
    std::vector<Symbol> mEntries;
};

class AccomplishmentPanel : public TexLoadPanel {
    OBJECT_CLASS(AccomplishmentPanel, "AccomplishmentPanel", TexLoadPanel);

public:
    void Load() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;

private:
    LocalRovuUser* GetUser();
    UIList* FindList(const char* name) const;
    int SelectedRow() const; // -1 for none
    Symbol SelectedName() const;

    void UpdateForSelection();
    void UpdateAccomplishmentTextures();
    void LoadIcon(Symbol icon);

    bool CanNavigateList() const;
    void StartNavigatingList();
    void StopNavigatingList();
    void FocusList(const char* list, const char* trigger);

    DataNode OnScroll(Args args);
    DataNode OnSigninChanged();

    std::unique_ptr<AccomplishmentProvider> mRows;
    std::unique_ptr<AccomplishmentEntryProvider> mEntries;
    ObjPtr<LocalRovuUser> mOtherUser{this}; // in place of the panel's own
    bool mNavigatingEntries = false;
};

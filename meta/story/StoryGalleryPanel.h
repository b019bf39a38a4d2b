#pragma once
// What the album of keepsakes and the gallery of prizes have in common: a list with headers, of which locked
// items are secret, and the closeup of an unlocked one, with a text that can be put away. The scene has
// "reveal.anim" for the closeup and perhaps "zoomed_info_show.anim" for its text.
//
// A panel's script hears "refresh_helpbar" whenever other buttons count.

#include "core/ObjPtr.h"
#include "system/JoypadMsgs.h"
#include "ui/UIListProvider.h"
#include "ui/UIPanel.h"

class RndAnimatable;
class StoryMemorabilia;
class UIList;

// The rows, made once a load. What they show is asked anew whenever they are drawn.
class GalleryProvider : public UIListProvider {
public:
    struct Row {
        Symbol mName; // a chapter or title for a header, a keepsake otherwise
        bool mIsHeader = false;
    };

    int NumData() const override { return static_cast<int>(mRows.size()); }
    Symbol DataSymbol(int data) const override { return mRows[data].mName; }
    bool IsActive(int data) const override { return !IsHeader(data); }
    UIComponent::State ComponentStateOverride(int showing, int data, UIComponent::State state) const override;
    RndMat* Mat(int showing, int data, UIListMesh* slot) const override;
    void InitData(RndDir* look) override;
    void UpdateExtendedText(int display, int data, UILabel* label) const override; // beside the list

    bool IsHeader(int data) const { return data < 0 || mRows[data].mIsHeader; }
    bool IsUnlocked(int data) const; // an item that the band has
    StoryMemorabilia* GetItem(int data) const;

protected:
    GalleryProvider(const char* headerMat, const char* headerSlot)
        : mHeaderMatName(headerMat), mHeaderSlot(headerSlot) {}
    void AddHeader(Symbol name) { mRows.push_back({name, true}); }
    void AddItem(Symbol name) { mRows.push_back({name, false}); }
    // The lock of a secret item, and the mark of one that nobody has looked at.
    void ShowMarks(int data, UIListLabel& slot, UILabel& label, Symbol newMark) const;

private:
    // Of an item that the band has
    virtual void ShowName(const StoryMemorabilia& item, UILabel& label) const = 0;
    virtual Symbol GetDescription(const StoryMemorabilia& item) const = 0;

    std::vector<Row> mRows;
    const char* mHeaderMatName;
    const char* mHeaderSlot; // the mesh that it dresses
    RndMat* mHeaderMat = nullptr;
};

class StoryGalleryPanel : public UIPanel {
    OBJECT_MIXIN(StoryGalleryPanel, "StoryGalleryPanel", UIPanel);

public:
    void FinishLoad() override;
    void Unload() override;
    void Enter() override;
    void Exit() override;
    void Poll() override;

protected:
    explicit StoryGalleryPanel(const char* list) : mListName(list) {}
    virtual std::unique_ptr<GalleryProvider> MakeProvider() const = 0;
    virtual void SelectFirst() { SelectDefault(); } // where the list begins
    virtual void Refresh();
    virtual void UpdateForSelection() {}
    virtual DataNode OnButton(const ButtonDownMsg& press) = 0;

    UIList* FindList() const;
    int SelectedRow() const; // -1 for none
    void SelectDefault();    // the first item that is new
    void Select(int row);
    // From the selected row, `first` rows on and then one by one, to the first that is wanted; else it stays.
    template <class Wanted> void SelectNext(int first, int step, Wanted isWanted);
    void GotoNextCategory();
    void GotoPreviousCategory();
    void HandleSelectionViewed(); // it is no longer new

    void ShowCloseup();
    void HideCloseup();
    void ToggleText();
    void Tell(const char* message) { Offer(Message(message)); }

    std::unique_ptr<GalleryProvider> mRows;
    bool mCloseupShown = false;

private:
    void PlayInfoAnim();

    const char* mListName;
    ObjPtr<RndAnimatable> mReveal{this};
    bool mCloseupHiding = false; // its animation plays back
    bool mZoomedInfo = false;    // the closeup's text is shown
};

template <class Wanted> void StoryGalleryPanel::SelectNext(int first, int step, Wanted isWanted) {
    const int rows = mRows ? mRows->NumData() : 0, selected = SelectedRow();
    if (selected < 0) return;
    for (int away = first; away < rows; ++away) {
        const int row = ((selected + step * away) % rows + rows) % rows;
        if (!isWanted(row)) continue;
        Select(row);
        break;
    }
    UpdateForSelection();
}

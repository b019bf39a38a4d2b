#pragma once
// A layer of a list that shows something for every row. It has an element for each place in the window and a
// spare one, which becomes the row that enters when the window moves; the row that leaves is the next spare.
//
// What an element shows is a copy of the slot's pattern, the object that stands in the list's look:
// UIListLabel, UIListMesh, UIListCustom and UIListSubList say of what kind.

#include "core/Str.h"
#include "ui/UIListWidget.h"

class UIListSlotElement {
public:
    virtual ~UIListSlotElement() = default;
    virtual void Fill(const UIListProvider& provider, int showing, int data) = 0;
    // With a box it only grows that.
    virtual void Draw(const Transform& xfm, float alpha, UIColor* color, Box* box) = 0;
    virtual void Poll() {}
};

class UIListSlot : public UIListWidget {
    OBJECT_CLASS(UIListSlot, "UIListSlot", UIListWidget);
    OBJECT_RECORD(UIListSlot, 0, UIListWidget);

public:
    // The name of its pattern in the look, by which providers tell slots apart.
    bool Matches(const char* name) const { return mMatchName == name; }
    const char* MatchName() const { return mMatchName.c_str(); }

    void ClearElements();
    virtual std::unique_ptr<UIListSlotElement> CreateElement(UIList* /*list*/) { return nullptr; }
    virtual RndTransformable* RootTrans() { return nullptr; } // the pattern; without one it shows nothing

    void ResourceCopy(const UIListWidget* from) override;
    void CreateElements(UIList* list, int count) override;
    void Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
              UIComponent::State componentState, Box* box) override;
    void Fill(const UIListProvider& provider, int element, int showing, int data) override;
    void StartScroll(int direction, bool moving) override;
    void CompleteScroll(const UIListState& state, int direction) override;
    void Poll() override;

protected:
    const std::vector<std::unique_ptr<UIListSlotElement>>& Elements() const { return mElements; }

private:
    enum SlotDrawType : int { kEveryRow, kSelectedRow, kOtherRows };
    bool IsRowDrawn(const UIListElementDrawState& row, const UIListWidgetDrawState& draw) const;

    std::vector<std::unique_ptr<UIListSlotElement>> mElements; // in the order of the rows
    std::unique_ptr<UIListSlotElement> mNextElement;           // the spare one
    SlotDrawType mSlotDrawType = kEveryRow;
    String mMatchName;
};

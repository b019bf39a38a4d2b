#pragma once
// Where lists get their rows from. A list owns none: it asks its provider how many there are and what each
// one shows. Whoever has something to list implements this; only NumData must be.
//
// `data` is a row's index in the provider, `showing` counts only the rows that aren't hidden.

#include "core/Symbol.h"
#include "ui/UIComponent.h"

class RndDir;
class RndMat;
class RndMesh;
class UIColor;
class UILabel;
class UIListCustom;
class UIListLabel;
class UIListMesh;
class UIListSlot;
class UIListSubList;
class UIListWidget;

// How a row is drawn.
enum UIListWidgetState : int {
    kUIListWidgetActive,
    kUIListWidgetHighlight, // the selected one
    kUIListWidgetInactive,
    kNumUIListWidgetStates
};

class UIListProvider {
public:
    virtual ~UIListProvider() = default;

    // ---- What a row shows, for each kind of slot in the list's look

    virtual void Text(int showing, int data, UIListLabel* slot, UILabel* label) const;
    virtual RndMat* Mat(int showing, int data, UIListMesh* slot) const;
    virtual UIListProvider* Provider(int /*showing*/, int /*data*/, UIListSubList* /*slot*/) const {
        return nullptr;
    }
    virtual void Custom(int /*showing*/, int /*data*/, UIListCustom* /*slot*/,
                        Yrn::Object* /*object*/) const {}

    // ---- The selected row, shown elsewhere as well. `data` is -1 when there is none.

    virtual void UpdateExtendedText(int display, int data, UILabel* label) const;
    virtual void UpdateExtendedMesh(int display, int data, RndMesh* mesh) const;
    virtual void UpdateExtendedCustom(int /*display*/, int /*data*/, Yrn::Object* /*object*/) const {}

    // ---- The rows

    virtual Symbol DataSymbol(int /*data*/) const { return {}; }
    virtual int DataIndex(Symbol name) const; // the first row of that name, or -1
    virtual int NumData() const = 0;
    virtual bool IsActive(int /*data*/) const { return true; } // can be selected
    virtual bool IsHidden(int /*data*/) const { return false; }
    // Called when a list takes this provider, with the scene of the list's look, and when it refreshes.
    virtual void InitData(RndDir* /*dir*/) {}

    // ---- How a row is drawn, asked in every frame

    // Behind the row.
    virtual float GapSize(int /*showing*/, int /*data*/, int /*selectedData*/) const { return 0; }
    virtual UIComponent::State ComponentStateOverride(int /*showing*/, int /*data*/,
                                                      UIComponent::State state) const {
        return state;
    }
    virtual UIListWidgetState ElementStateOverride(int /*showing*/, int /*data*/,
                                                   UIListWidgetState state) const {
        return state;
    }
    virtual UIListWidgetState SlotElementStateOverride(int /*showing*/, int /*data*/,
                                                       UIListWidget* /*widget*/,
                                                       UIListWidgetState state) const {
        return state;
    }
    virtual UIColor* SlotColorOverride(int /*showing*/, int /*data*/, UIListWidget* /*widget*/,
                                       UIColor* color) const {
        return color;
    }
    virtual void PreDraw(int /*showing*/, int /*data*/, UIListSlot* /*slot*/) const {}
};

// Rows from a script's array: each is a name, or an array that begins with one. Labels show the names' texts.
class DataProvider : public UIListProvider {
public:
    // Rows begin at the node `offset`.
    DataProvider(DataArray* data, int offset);
    ~DataProvider() override;
    DataProvider(const DataProvider&) = delete;
    DataProvider& operator=(const DataProvider&) = delete;

    void Disable(Symbol name) { mDisabled.push_back(name); }

    void Text(int showing, int data, UIListLabel* slot, UILabel* label) const override;
    RndMat* Mat(int, int, UIListMesh*) const override { return nullptr; }
    Symbol DataSymbol(int data) const override;
    int NumData() const override;
    bool IsActive(int data) const override;

private:
    DataArray* mData;
    int mOffset;
    std::vector<Symbol> mDisabled;
};

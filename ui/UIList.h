#pragma once
// A list that scrolls. It shows the rows of a provider in a window, moves the selection on directions and
// pages, picks a row on confirm, and says so. Scripts fill one from an array with "set_data"; a list without
// a provider shows as many empty rows as it is told.
//
// Its look is a UIListDir, whose widgets it copies; where it has scrolled to is kept by its UIListState.

#include "ui/ScrollSelect.h"
#include "ui/UIListDir.h"
#include "ui/UITransitionHandler.h"

class ButtonDownMsg;

class UIList : public UIComponent,
               public UIListProvider,
               public ScrollSelect,
               public UIListStateCallback,
               public UITransitionHandler {
    OBJECT_CLASS(UIList, "UIList", UITransitionHandler, ScrollSelect, UIComponent);

public:
    static void Init();

    UIList();
    ~UIList() override;

    // ---- Rows. The provider belongs to somebody else and outlives its use here.

    void SetProvider(UIListProvider* provider);
    void RefreshProvider(UIListProvider* provider); // other rows, the same selection
    void Refresh();                                 // what the visible rows show
    int NumData() const override { return mNumData; }

    // ---- The selection

    int Selected() const { return mListState.Selected(); }         // among the rows that aren't hidden
    int SelectedData() const { return mListState.SelectedData(); } // the provider's row, or -1
    int SelectedDisplay() const { return mListState.SelectedDisplay(); }
    Symbol SelectedSym() const;
    // At once; `first` is the row at the top of the window, or -1.
    void SetSelected(int showing, int first);
    bool SetSelected(Symbol name, bool warn, int first); // false when no row has the name
    // As if the player had scrolled there, which is also announced.
    void SetSelectedSimulateScroll(int showing);
    bool SetSelectedSimulateScroll(Symbol name, bool warn);

    // ---- The window

    const UIListState& GetListState() const { return mListState; }
    UIListDir* GetUIListDir() const { return mListDir; }
    int NumDisplay() const { return mListState.NumDisplay(); }
    int FirstShowing() const { return mListState.FirstShowing(); }
    bool IsScrolling() const { return mListState.IsScrolling(); }
    void SetNumDisplay(int count);
    void SetCircular(bool circular);
    // To and fro by itself, when the rows don't fit. That wants max_display 0: the window moves with each
    // step.
    void AutoScroll();
    void StopAutoScroll() { mAutoScrolling = false; }

    // ---- Lists inside of lists

    void SetParent(UIList* parent) { mParent = parent; }
    void SelectChildList(UIList* child);
    void SelectParentList();

    // ---- On screen

    // May move what a row shows, before it is placed in the list.
    virtual void AdjustTrans(Transform& /*xfm*/, const UIListElementDrawState& /*element*/) {}
    void DrawShowing() override;
    void CalcBoundingBox(Box& box);
    std::vector<Triangle> BoundingBoxTriangles(); // two a face
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;

    void Enter() override;
    void Poll() override;
    void Update() override;

    // The change of the shown row, around which its animations play.
    void FinishValueChange() override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    // What stands in a record behind the revision, for lists whose record begins with one of their own.
    void SyncRecordWithRev(Record& record, int revision);

private:
    // The step of a state, for the widgets and for whoever listens.
    void StartScroll(const UIListState& state, int direction, bool moving) override;
    void CompleteScroll(const UIListState& state) override;
    void ContinueAutoScroll();
    void PollAutoScroll();

    int SelectedAux() const override { return Selected(); }
    void SetSelectedAux(int value) override { SetSelected(value, -1); }
    bool IsEmptyValue() const override { return SelectedData() == -1; }

    void EndStep();
    void PollSubList();
    void SyncState(Record& record, int revision);

    DataNode OnMsg(const ButtonDownMsg& press);
    bool Navigate(const ButtonDownMsg& press, DataNode& answer);
    DataNode OnSetData(Args args);
    DataNode OnSetSelected(Args args);
    DataNode OnSetSelectedSimulateScroll(Args args);
    DataNode OnScroll(Args args);

    UIListDir* mListDir = nullptr; // the look; kept by the component
    UIListDir::Widgets mWidgets;
    UIListState mListState{this, this};
    std::unique_ptr<DataProvider> mDataProvider; // of "set_data"
    int mNumData = 100;                          // rows of its own
    bool mPaginate = false;
    ObjPtr<User> mUser;           // who moved it last
    ObjPtr<UIList> mParent{this}; // whose row this list is

    // Outside of the list, showing the selected row.
    ObjPtrList<UILabel> mExtendedLabels;
    ObjPtrList<RndMesh> mExtendedMeshes;
    ObjPtrList<Yrn::Object> mExtendedCustoms{this};

    float mAutoScrollPause = 2; // seconds at each end
    int mAutoScrollDirection = 1;
    bool mAutoScrolling = false;
    float mNextAutoScroll = -1; // when it goes on; -1 while it runs
};

#pragma once
// The look of lists: a scene with one of each widget that they are made of, placed where the first row's
// stands, and how the rows are laid out. Every list makes its own copies of the widgets; the scene itself is
// shared and keeps nothing about any of them.
//
// In an editor it shows a list of its own, whose rows and state are the "test" settings.

#include "render/Dir.h"
#include "ui/UIListProvider.h"
#include "ui/UIListState.h"

#include <memory>

class UIList;
class UIListWidget;

// One visible row, in one frame.
struct UIListElementDrawState {
    bool mValid = false; // false for a place without a row
    Vector3 mPos;        // from the first place
    float mAlpha = 1;
    UIListWidgetState mWidgetState = kUIListWidgetActive;
    UIComponent::State mComponentState = UIComponent::kNormal;
    int mDisplay = -1, mShowing = -1, mData = -1;
};

// A list, in one frame.
struct UIListWidgetDrawState {
    Vector3 mFirstPos, mLastPos, mSelectedPos; // of places in the window
    int mSelectedDisplay = 0;                  // the highlighted row; halfway through a step it is the next
    UIListWidgetState mSelectedState = kUIListWidgetActive;
    std::vector<UIListElementDrawState> mElements;
};

class UIListDir : public RndDir, public UIListProvider, public UIListStateCallback {
    OBJECT_CLASS(UIListDir, "UIListDir", RndDir);
    DIR_RECORD(UIListDir, 0, RndDir);

public:
    using Widgets = std::vector<std::unique_ptr<UIListWidget>>; // in drawing order

    UIListDir();
    ~UIListDir() override;

    enum Axis : int { kVertical, kHorizontal }; // rows run down, or to the right
    Axis Orientation() const { return mOrientation; }
    float ElementSpacing() const { return mElementSpacing; }
    // The place that many rows and a distance from the first one; answers how far that is.
    float SetElementPos(Vector3& pos, float index, float offset) const;

    // ---- For lists

    void CreateElements(UIList* list, Widgets& widgets, int count) const;
    void FillElements(const UIListState& state, Widgets& widgets) const;
    void FillElement(const UIListState& state, Widgets& widgets, int display) const;
    UIList* SubList(int display, const Widgets& widgets) const; // inside a row
    void StartScroll(const UIListState& state, Widgets& widgets, int direction, bool moving) const;
    void CompleteScroll(const UIListState& state, Widgets& widgets) const;
    void PollWidgets(Widgets& widgets) const;
    // With a box nothing is drawn: it grows to contain the list.
    void DrawWidgets(const UIListState& state, Widgets& widgets, const Transform& xfm,
                     UIComponent::State componentState, Box* box) const;
    void BuildDrawState(UIListWidgetDrawState& draw, const UIListState& state,
                        UIComponent::State componentState) const;
    int NumDisplayWithData(const UIListState& state) const;

    // ---- The editor's list

    int NumData() const override { return mTestNumData; }
    bool IsActive(int data) const override { return !mTestDisableElements || data % 2 == 0; }
    float GapSize(int, int, int) const override { return mTestGapSize; }
    void StartScroll(const UIListState& state, int direction, bool moving) override;
    void CompleteScroll(const UIListState& state) override;

    // ---- As a scene

    void Poll() override {} // nothing in it moves by itself

private:
    class Fade;

    int TestNumDisplay() const { return mTestState.NumDisplay(); }
    void SetTestNumDisplay(int count) { mTestState.SetNumDisplay(count, true); }
    float TestScrollTime() const { return mTestState.Speed(); }
    void SetTestScrollTime(float seconds) { mTestState.SetSpeed(seconds); }
    void RefreshTest();

    Axis mOrientation = kVertical;
    int mFadeOffset = 0; // rows that fade at each end of the window; gaps are left out then
    float mElementSpacing = 50;

    bool mTestMode = false;
    int mTestNumData = 100;
    float mTestGapSize = 0;
    UIComponent::State mTestListState = UIComponent::kFocused;
    bool mTestDisableElements = false;
    UIListState mTestState{this, this};
    Widgets mTestWidgets;
};

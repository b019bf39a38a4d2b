#pragma once
// How far a list has scrolled: which of the provider's rows fill its window, which place in the window has
// the selection, and how far the step under way has come. It draws nothing and reads no clock.
//
// Three ways of counting: `data` is a row of the provider; `showing` leaves out the hidden rows; `display` is
// a place in the window, the top or left one first, with -1 and the number of places for those just outside.

#include <vector>

class RndDir;
class UIListProvider;
class UIListState;

class UIListStateCallback {
public:
    virtual ~UIListStateCallback() = default;
    // A step begins, forward (1) or back (-1): of the window itself when it is `moving`, otherwise of the
    // selection within it.
    virtual void StartScroll(const UIListState& state, int direction, bool moving) = 0;
    virtual void CompleteScroll(const UIListState& state) = 0;
};

class UIListState {
public:
    UIListState(UIListProvider* provider, UIListStateCallback* callback)
        : mProvider(provider), mCallback(callback) {}

    // ---- The rows. Setting a provider selects the first one; refreshing keeps the selection if it can.

    void SetProvider(UIListProvider* provider, RndDir* dir);
    void RefreshProvider(UIListProvider* provider, RndDir* dir);
    UIListProvider* Provider() const { return mProvider; }
    int NumShowing() const;

    // ---- Settings; with `reset` the first row is selected

    void SetNumDisplay(int count, bool reset);
    int NumDisplay() const { return mNumDisplay; }
    void SetCircular(bool circular, bool reset); // the selection rests in the middle, and rows wrap around
    bool Circular() const { return mCircular; }
    void SetSpeed(float seconds) { mSpeed = seconds; } // that a step takes; 0 steps at once
    float Speed() const { return mSpeed; }
    // The places between which the selection moves before the window does; -1 for its last one. Past them,
    // the window may go on until the first or last row has come to that place.
    void SetMinDisplay(int place);
    int MinDisplay() const { return mMinDisplay; }
    void SetScrollPastMinDisplay(bool past);
    bool ScrollPastMinDisplay() const { return mScrollPastMinDisplay; }
    void SetMaxDisplay(int place) { mMaxDisplay = place; }
    int MaxDisplay() const { return mMaxDisplay; }
    void SetScrollPastMaxDisplay(bool past) { mScrollPastMaxDisplay = past; }
    bool ScrollPastMaxDisplay() const { return mScrollPastMaxDisplay; }

    // ---- Moving the selection

    // At once. `first` is the row at the top of the window, or -1 for the usual place.
    void SetSelected(int showing, int first, bool skipInactive);
    // To where the window would be had the player scrolled there.
    void SetSelectedSimulateScroll(int showing);
    // By steps, over the rows that can't be selected unless `skipActiveCheck`. False when nothing is left in
    // that direction.
    bool Scroll(int delta, bool skipActiveCheck);
    bool PageScroll(int direction);
    void Poll(float seconds); // the interface's

    // ---- Where it is

    int FirstShowing() const { return mFirstShowing; }
    bool IsScrolling() const { return mFirstShowing != mTargetFirstShowing; }
    // The step under way: one row forward (1) or back (-1). Polling begins it.
    bool IsStepping() const { return mStepStart != kNoStep; }
    int StepDirection() const { return mStepDirection; }
    float StepPercent() const { return mStepPercent; }                        // 0 to 1
    int CurrentScroll() const { return ScrollToTarget(mTargetFirstShowing); } // rows to go
    int Selected() const { return Display2Showing(SelectedDisplay()); }
    int SelectedData() const { return Display2Data(SelectedDisplay()); } // -1 for none
    int SelectedDisplay() const { return mCircular ? mNumDisplay / 2 : mSelectedDisplay; }
    int SelectedNoWrap() const;
    bool CanScrollBack(bool fromSelected) const;
    bool CanScrollNext(bool fromSelected) const;

    int WrapShowing(int showing) const;
    int Showing2Data(int showing) const;
    int Display2Showing(int display) const; // -1 for a place without a row
    int Display2Data(int display) const;
    int ScrollToTarget(int firstShowing) const;
    int MaxFirstShowing() const;
    int ScrollMaxDisplay() const;

    // Where row 0 stands when the window is at the top: rows may be kept off the places before it.
    int Padding() const { return !mCircular && mScrollPastMinDisplay ? mMinDisplay : 0; }

private:
    struct Place {
        int first, selected;
        bool operator==(const Place&) const = default;
    };
    // Moves a place; false when only the selection has moved, inside a window that stands still.
    bool Move(Place& place, int delta) const;
    bool MoveCircular(Place& place, int delta) const;
    bool MoveInWindow(Place& place, int selected) const;
    bool IsActive(const Place& place) const;
    bool ScrollCircular(Place place, int direction, bool skipActiveCheck);
    bool ScrollWindow(Place place, bool inWindow, int direction, bool skipActiveCheck);

    void FindHidden();
    void KeepInRows();
    void StartStep(float start);
    void EndStep();

    static constexpr float kNoStep = -1;

    bool mCircular = false;
    int mNumDisplay = 5;
    float mSpeed = 0.25f;
    int mMinDisplay = 0;
    bool mScrollPastMinDisplay = false;
    int mMaxDisplay = -1;
    bool mScrollPastMaxDisplay = true;
    UIListProvider* mProvider;
    std::vector<int> mHidden; // rows of the provider, in order
    int mFirstShowing = 0;
    int mTargetFirstShowing = 0;
    int mSelectedDisplay = 0;
    float mStepPercent = 0;
    float mStepStart = kNoStep; // seconds
    int mStepDirection = 1;
    UIListStateCallback* mCallback;
};

#include "ui/UIListState.h"

#include "ui/UIListProvider.h"

#include <algorithm>
#include <cstdlib>

static int Sign(int x) { return x > 0 ? 1 : -1; }

// ---- The rows

void UIListState::SetProvider(UIListProvider* provider, RndDir* dir) {
    provider->InitData(dir);
    mProvider = provider;
    FindHidden();
    SetSelected(0, -1, true);
}

void UIListState::RefreshProvider(UIListProvider* provider, RndDir* dir) {
    provider->InitData(dir);
    mProvider = provider;
    FindHidden();
    KeepInRows();
}

void UIListState::FindHidden() {
    mHidden.clear();
    for (int i = 0, count = mProvider->NumData(); i < count; ++i)
        if (mProvider->IsHidden(i)) mHidden.push_back(i);
}

// There may be fewer rows than before.
void UIListState::KeepInRows() {
    const int last = std::max(0, NumShowing() - 1);
    if (mCircular) {
        if (mFirstShowing > last || mTargetFirstShowing > last)
            SetSelected(WrapShowing(Selected()), -1, false);
        return;
    }
    const int row = mTargetFirstShowing + mSelectedDisplay - Padding();
    const int most = MaxFirstShowing();
    if (mFirstShowing > most || mTargetFirstShowing > most || row < 0 || row > last)
        SetSelected(std::clamp(row, 0, last), std::min(mFirstShowing, most), false);
}

int UIListState::NumShowing() const { return mProvider->NumData() - static_cast<int>(mHidden.size()); }

// ---- Settings

static constexpr int kMostDisplay = 1000; // rows in a window that a file may ask for

void UIListState::SetNumDisplay(int count, bool reset) {
    mNumDisplay = std::clamp(count, 0, kMostDisplay);
    if (reset) SetSelected(0, -1, true);
}

void UIListState::SetCircular(bool circular, bool reset) {
    mCircular = circular;
    if (reset) SetSelected(0, -1, true);
}

void UIListState::SetMinDisplay(int place) {
    mMinDisplay = std::clamp(place, 0, kMostDisplay);
    mSelectedDisplay = std::max(mSelectedDisplay, mMinDisplay);
}

void UIListState::SetScrollPastMinDisplay(bool past) {
    mScrollPastMinDisplay = past;
    if (past) mSelectedDisplay = std::max(mSelectedDisplay, mMinDisplay);
}

// ---- Counting

int UIListState::WrapShowing(int showing) const {
    const int count = NumShowing();
    return count <= 0 ? 0 : (showing % count + count) % count;
}

int UIListState::Showing2Data(int showing) const {
    int data = WrapShowing(showing);
    for (const int hidden : mHidden)
        if (hidden <= data) ++data;
    return data;
}

int UIListState::Display2Showing(int display) const {
    const int showing = mFirstShowing + display - Padding(), count = NumShowing();
    if (count <= 0) return -1;
    if (!mCircular && (showing >= count || (showing < 0 && mScrollPastMinDisplay))) return -1;
    return WrapShowing(showing);
}

int UIListState::Display2Data(int display) const {
    const int showing = Display2Showing(display);
    return showing == -1 ? -1 : Showing2Data(showing);
}

int UIListState::SelectedNoWrap() const {
    const int showing = SelectedDisplay() + mFirstShowing - Padding();
    const bool outside = showing < 0 || showing >= NumShowing();
    return !mCircular && mScrollPastMinDisplay && outside ? -1 : showing;
}

int UIListState::ScrollToTarget(int firstShowing) const {
    const int rows = firstShowing - mFirstShowing;
    if (!mCircular) return rows;
    const int otherWay = rows > 0 ? rows - NumShowing() : rows + NumShowing();
    return std::abs(otherWay) < std::abs(rows) ? otherWay : rows;
}

int UIListState::ScrollMaxDisplay() const {
    const int most = std::max(0, std::min(mNumDisplay, NumShowing()) - 1);
    return mMaxDisplay == -1 ? most : std::clamp(mMaxDisplay, 0, most);
}

int UIListState::MaxFirstShowing() const {
    int most = std::max(0, NumShowing() - mNumDisplay);
    if (mMaxDisplay != -1 && mScrollPastMaxDisplay)
        most += std::min(mNumDisplay, NumShowing()) - std::clamp(mMaxDisplay, 0, mNumDisplay) - 1;
    if (mScrollPastMinDisplay) most += mMinDisplay;
    return std::max(0, most);
}

bool UIListState::CanScrollBack(bool fromSelected) const {
    if (mCircular) return true;
    const int from = fromSelected ? Display2Data(mSelectedDisplay) : Showing2Data(mFirstShowing);
    for (int i = 0; i < from; ++i)
        if (mProvider->IsActive(i)) return true;
    return false;
}

bool UIListState::CanScrollNext(bool fromSelected) const {
    if (mCircular) return true;
    if (!fromSelected) return mFirstShowing < MaxFirstShowing();
    for (int i = Display2Data(mSelectedDisplay) + 1, count = mProvider->NumData(); i < count; ++i)
        if (mProvider->IsActive(i)) return true;
    return false;
}

// ---- Where a move leads

bool UIListState::Move(Place& place, int delta) const {
    return mCircular ? MoveCircular(place, delta) : MoveInWindow(place, place.selected + delta);
}

// A search never turns round: the way to its place stays in the direction it began.
bool UIListState::MoveCircular(Place& place, int delta) const {
    const int first = WrapShowing(place.first + delta);
    const int before = ScrollToTarget(place.first);
    if (before != 0 && Sign(ScrollToTarget(first)) != Sign(before)) return false;
    place.first = first;
    return true;
}

bool UIListState::MoveInWindow(Place& place, int selected) const {
    const Place from = place;
    const int least = Padding();
    const int most = std::max(ScrollMaxDisplay(), least);
    if (selected < 0) {
        place = {from.first + selected, std::min(mMinDisplay, from.first)};
    } else if (selected > most) {
        place = {from.first + selected - most, most};
    } else if (selected < least) {
        place = {from.first + selected - least, least};
    } else {
        // The selection stays inside the window, which scrolls back early when there is room.
        if (selected < mMinDisplay) place.first = std::max(0, from.first - 1);
        place.selected = selected + from.first - place.first;
        return place.first != from.first;
    }
    place.selected = std::clamp(place.selected, least, most);
    const int lastRowSelected = NumShowing() - 1 + least - place.selected;
    place.first = std::clamp(place.first, 0, std::max(0, std::min(MaxFirstShowing(), lastRowSelected)));
    return place.selected == from.selected || place.first != from.first;
}

bool UIListState::IsActive(const Place& place) const {
    const int selected = mCircular ? SelectedDisplay() : place.selected;
    return mProvider->IsActive(Showing2Data(place.first + selected - Padding()));
}

// ---- Scrolling

bool UIListState::Scroll(int delta, bool skipActiveCheck) {
    if (IsScrolling()) return true;
    if (NumShowing() <= 0) return false;
    Place place{mTargetFirstShowing, mSelectedDisplay};
    const bool moves = Move(place, delta);
    return mCircular ? ScrollCircular(place, Sign(delta), skipActiveCheck)
                     : ScrollWindow(place, moves, Sign(delta), skipActiveCheck);
}

// Poll starts the steps.
bool UIListState::ScrollCircular(Place place, int direction, bool skipActiveCheck) {
    while (!skipActiveCheck && !IsActive(place)) {
        const Place before = place;
        if (place.first == mTargetFirstShowing) return true; // once around
        Move(place, direction);
        if (place == before) return true;
    }
    const bool changed = place.first != mTargetFirstShowing;
    mTargetFirstShowing = place.first;
    return changed;
}

bool UIListState::ScrollWindow(Place place, bool windowMoves, int direction, bool skipActiveCheck) {
    const Place old{mTargetFirstShowing, mSelectedDisplay};
    while (!skipActiveCheck && !IsActive(place)) {
        const Place before = place;
        windowMoves = Move(place, direction);
        if (place == before) return true; // nothing but inactive rows
    }
    if (place == old) return false;
    mTargetFirstShowing = place.first;
    mSelectedDisplay = place.selected;
    if (!skipActiveCheck && !windowMoves) {
        mStepDirection = direction;
        mCallback->StartScroll(*this, direction, false);
        mCallback->CompleteScroll(*this);
    }
    return true;
}

// First to the edge of the window, then a whole window.
bool UIListState::PageScroll(int direction) {
    const int page = Sign(direction);
    if (mCircular) return Scroll(page * mNumDisplay, false);
    const bool atEdge = mSelectedDisplay == mNumDisplay - 1 || mSelectedDisplay == mMaxDisplay;
    if (page > 0)
        return Scroll((atEdge ? mNumDisplay : mNumDisplay - mSelectedDisplay - 1) - mMinDisplay, false);
    if (mSelectedDisplay == mMinDisplay) return Scroll(mMinDisplay - mNumDisplay, false);
    return Scroll(std::min(0, mMinDisplay - mSelectedDisplay), false);
}

// ---- Jumping

void UIListState::EndStep() {
    mFirstShowing = mTargetFirstShowing;
    mStepStart = kNoStep;
    mStepPercent = 0;
}

void UIListState::SetSelected(int showing, int first, bool skipInactive) {
    int selected = WrapShowing(showing);
    if (skipInactive) {
        const auto inactive = [&](int row) { return !mProvider->IsActive(Showing2Data(row)); };
        int passed = 0;
        while (passed < NumShowing() && inactive(selected + passed)) ++passed;
        selected = WrapShowing(selected + passed);
    }
    if (mCircular) {
        mTargetFirstShowing = WrapShowing(selected - SelectedDisplay());
        return EndStep();
    }
    const int usual = std::max(0, mScrollPastMinDisplay ? selected : selected - mMinDisplay);
    const auto place = [&](int at) {
        mTargetFirstShowing = std::min(at, MaxFirstShowing());
        mSelectedDisplay = selected - mTargetFirstShowing + Padding();
        return mTargetFirstShowing >= 0 && mSelectedDisplay >= Padding() && mSelectedDisplay < mNumDisplay;
    };
    if (first == -1 || !place(first)) place(usual);
    EndStep();
}

void UIListState::SetSelectedSimulateScroll(int showing) {
    const int wanted = WrapShowing(showing);
    EndStep();
    const int rows = wanted - SelectedNoWrap();
    if (rows == 0 || NumShowing() <= 0) return;
    if (mCircular) {
        SetSelected(wanted, -1, false); // the window follows from the selection
    } else if (std::abs(rows) > 2 * mNumDisplay) {
        SetSelected(wanted - Sign(rows) * 2 * mNumDisplay, -1, true); // far enough for the window to settle
    }
    while (!mCircular && SelectedNoWrap() != wanted && Scroll(Sign(wanted - SelectedNoWrap()), true))
        EndStep();
    mCallback->CompleteScroll(*this);
}

// ---- Steps

void UIListState::StartStep(float start) {
    mStepStart = start;
    mStepDirection = Sign(CurrentScroll());
    mCallback->StartScroll(*this, mStepDirection, true);
}

// A speed of 0 makes every step that is due. The callbacks may jump elsewhere, which ends it all.
void UIListState::Poll(float seconds) {
    do {
        if (!IsScrolling()) return EndStep();
        if (!IsStepping()) StartStep(seconds);
        if (!IsStepping()) return;
        // The interface's clock starts again with a fresh screen, also in the middle of a step.
        const float end = std::min(mStepStart, seconds) + mSpeed;
        if (seconds >= end) {
            mFirstShowing = WrapShowing(mFirstShowing + mStepDirection);
            mStepStart = kNoStep;
            mStepPercent = 0;
            mCallback->CompleteScroll(*this);
            if (!IsScrolling()) return EndStep();
            StartStep(end);
            if (!IsStepping()) return;
        }
        mStepStart = std::min(mStepStart, seconds);
        mStepPercent = mSpeed > 0 ? std::min((seconds - mStepStart) / mSpeed, 1.0f) : 0;
    } while (mSpeed <= 0);
}

#include "ui/UIListDir.h"

#include "core/Record.h"
#include "ui/UIListWidget.h"

#include <algorithm>

const Messages<UIListDir> UIListDir::kMessages = {
    {"test_scroll", [](UIListDir& dir, Args args) { dir.mTestState.Scroll(args.Int(0), false); }},
};

const Properties<UIListDir> UIListDir::kProperties = {
    {"orientation", &UIListDir::mOrientation},
    {"fade_offset", &UIListDir::mFadeOffset},
    {"element_spacing", &UIListDir::mElementSpacing},
    {"test_mode", &UIListDir::mTestMode},
    {"test_num_data", &UIListDir::mTestNumData},
    {"test_gap_size", &UIListDir::mTestGapSize},
    {"test_num_display", &UIListDir::TestNumDisplay, &UIListDir::SetTestNumDisplay},
    {"test_scroll_time", &UIListDir::TestScrollTime, &UIListDir::SetTestScrollTime},
    {"test_list_state", &UIListDir::mTestListState},
    {"test_disable_elements", &UIListDir::mTestDisableElements, &UIListDir::RefreshTest},
};

UIListDir::UIListDir() = default;
UIListDir::~UIListDir() = default;

float UIListDir::SetElementPos(Vector3& pos, float index, float offset) const {
    const float distance = index * mElementSpacing + offset;
    pos = mOrientation == kVertical ? Vector3(0, 0, -distance) : Vector3(distance, 0, 0);
    return distance;
}

// A list that ends shows no more places than it has rows.
int UIListDir::NumDisplayWithData(const UIListState& state) const {
    if (state.Circular()) return state.NumDisplay();
    return std::min(state.NumDisplay(), state.Provider()->NumData() + state.Padding());
}

// ---- Widgets

void UIListDir::CreateElements(UIList* list, Widgets& widgets, int count) const {
    widgets.clear();
    for (ObjDirItr<UIListWidget> pattern(const_cast<UIListDir*>(this), true); pattern; ++pattern) {
        auto* const widget = dynamic_cast<UIListWidget*>(Yrn::Object::NewObject(pattern->ClassName()));
        if (!widget) continue;
        widgets.emplace_back(widget);
        widget->ResourceCopy(pattern);
        widget->SetParentList(list);
    }
    std::stable_sort(widgets.begin(), widgets.end(),
                     [](const auto& a, const auto& b) { return a->DrawOrder() < b->DrawOrder(); });
    for (const auto& widget : widgets) widget->CreateElements(list, count);
}

void UIListDir::FillElements(const UIListState& state, Widgets& widgets) const {
    const int count = NumDisplayWithData(state);
    // While the window moves, the row that enters it has an element as well.
    const bool back = state.IsStepping() && state.StepDirection() < 0;
    const bool forward = state.IsStepping() && state.StepDirection() > 0;
    for (int display = back ? -1 : 0; display < count + forward; ++display)
        FillElement(state, widgets, display);
}

void UIListDir::FillElement(const UIListState& state, Widgets& widgets, int display) const {
    const int data = state.Display2Data(display);
    if (data == -1) return;
    // The elements stand in the order of the rows, beginning with the one that enters at the front.
    const int element = display + (state.IsStepping() && state.StepDirection() < 0);
    for (const auto& widget : widgets)
        widget->Fill(*state.Provider(), element, state.Display2Showing(display), data);
}

UIList* UIListDir::SubList(int display, const Widgets& widgets) const {
    for (const auto& widget : widgets)
        if (UIList* const list = widget->SubList(display)) return list;
    return nullptr;
}

void UIListDir::StartScroll(const UIListState& state, Widgets& widgets, int direction, bool moving) const {
    for (const auto& widget : widgets) widget->StartScroll(direction, moving);
    if (moving) FillElement(state, widgets, direction < 1 ? -1 : state.NumDisplay());
}

void UIListDir::CompleteScroll(const UIListState& state, Widgets& widgets) const {
    for (const auto& widget : widgets) widget->CompleteScroll(state, state.StepDirection());
}

void UIListDir::PollWidgets(Widgets& widgets) const {
    for (const auto& widget : widgets) widget->Poll();
}

void UIListDir::DrawWidgets(const UIListState& state, Widgets& widgets, const Transform& xfm,
                            UIComponent::State componentState, Box* box) const {
    UIListWidgetDrawState draw;
    BuildDrawState(draw, state, componentState);
    for (const auto& widget : widgets) {
        const UIListWidget::DrawType type = widget->WidgetDrawType();
        const bool focused = componentState == UIComponent::kFocused;
        if (type == UIListWidget::kDrawAlways || (type == UIListWidget::kDrawFocused && focused))
            widget->Draw(draw, state, xfm, componentState, box);
    }
}

// ---- The layout

// Rows fade towards the ends of the window: over one row where nothing lies beyond, over the first and last
// few where more rows follow.
class UIListDir::Fade {
public:
    Fade(const UIListDir& dir, const UIListState& state) : mSpacing(dir.mElementSpacing) {
        const int places = state.NumDisplay();
        int back = std::min(places / 2, dir.mFadeOffset), next = back;
        if (dir.mFadeOffset != 0 && !state.Circular()) {
            const int above = std::max(0, state.FirstShowing() - state.Padding());
            back = std::min(back, above);
            next = std::min(next, state.Provider()->NumData() - (above + places));
        }
        mInEnd = back * mSpacing;
        mOutStart = mSpacing * (places - 1 - next);
        mLength = places * mSpacing;
    }

    float Alpha(float pos, float gaps) const {
        if (pos < mInEnd) return (pos + mSpacing) / (mInEnd + mSpacing);
        const float outStart = mOutStart + gaps;
        if (pos <= outStart) return 1;
        // Gaps may push the rows past the window's end, where nothing is left of them.
        return mLength > outStart ? std::max(0.0f, 1 - (pos - outStart) / (mLength - outStart)) : 0;
    }

private:
    float mSpacing, mInEnd, mOutStart, mLength;
};

void UIListDir::BuildDrawState(UIListWidgetDrawState& draw, const UIListState& state,
                               UIComponent::State componentState) const {
    const UIListProvider& provider = *state.Provider();
    const Fade fade(*this, state);
    const int places = state.NumDisplay(), selectedData = state.SelectedData();
    const bool stepping = state.IsStepping();
    const int direction = state.StepDirection();
    int count = NumDisplayWithData(state), selectedShowing = state.Selected();
    draw.mSelectedDisplay = state.SelectedDisplay();
    if (stepping) {
        ++count; // the row that enters
        if (state.StepPercent() > 0.5f) {
            selectedShowing = state.WrapShowing(selectedShowing + direction);
            draw.mSelectedDisplay += direction;
        }
    }
    const float offset = direction * state.StepPercent();

    float gaps = 0, gapsInside = 0, gapsBeforeSelected = 0;
    draw.mSelectedState = kUIListWidgetActive;
    draw.mElements.clear();
    draw.mElements.reserve(std::max(0, count));
    for (int i = 0; i < count; ++i) {
        UIListElementDrawState& element = draw.mElements.emplace_back();
        element.mDisplay = stepping && direction < 0 ? i - 1 : i;
        element.mData = state.Display2Data(element.mDisplay);
        if (element.mData == -1) continue;
        element.mValid = true;
        element.mShowing = state.Display2Showing(element.mDisplay);
        const float pos = SetElementPos(element.mPos, element.mDisplay - offset, gaps);
        const float gap = mFadeOffset ? 0 : provider.GapSize(element.mShowing, element.mData, selectedData);
        gaps += gap;
        if (element.mDisplay > 0 && element.mDisplay < places - 1) gapsInside += gap;
        if (element.mDisplay < state.SelectedDisplay()) gapsBeforeSelected += gap;
        element.mAlpha = fade.Alpha(pos, gaps);

        const bool selected = element.mShowing == selectedShowing;
        const UIListWidgetState own = !provider.IsActive(element.mData) ? kUIListWidgetInactive
                                      : selected                        ? kUIListWidgetHighlight
                                                                        : kUIListWidgetActive;
        element.mWidgetState = provider.ElementStateOverride(element.mShowing, element.mData, own);
        if (selected) draw.mSelectedState = element.mWidgetState;
        element.mComponentState =
            provider.ComponentStateOverride(element.mShowing, element.mData, componentState);
    }
    SetElementPos(draw.mFirstPos, 0, 0);
    SetElementPos(draw.mLastPos, places - 1, gapsInside);
    SetElementPos(draw.mSelectedPos, state.SelectedDisplay(), gapsBeforeSelected);
}

// ---- The editor's list

void UIListDir::StartScroll(const UIListState& state, int direction, bool moving) {
    StartScroll(state, mTestWidgets, direction, moving);
}
void UIListDir::CompleteScroll(const UIListState& state) { CompleteScroll(state, mTestWidgets); }

void UIListDir::RefreshTest() {
    mTestState.SetSelected(0, -1, true);
    FillElements(mTestState, mTestWidgets);
}

// ---- The record

void UIListDir::SyncFields(Record& record, int) {
    int count = TestNumDisplay();
    float seconds = TestScrollTime();
    record(mOrientation, mFadeOffset, mTestMode, count, mElementSpacing, seconds);
    record(mTestNumData, mTestListState, mTestGapSize, mTestDisableElements);
    if (record.Saving()) return;
    constexpr int kMostTestRows = 10000;
    mTestNumData = std::clamp(mTestNumData, 0, kMostTestRows);
    SetTestNumDisplay(count);
    SetTestScrollTime(seconds);
}

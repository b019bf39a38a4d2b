#include "ui/UIListSlot.h"

#include "core/Record.h"
#include "ui/UIList.h"

#include <algorithm>

const Messages<UIListSlot> UIListSlot::kMessages = {};
const Properties<UIListSlot> UIListSlot::kProperties = {{"slot_draw_type", &UIListSlot::mSlotDrawType}};

// ---- Elements

void UIListSlot::ClearElements() {
    mElements.clear();
    mNextElement = nullptr;
}

void UIListSlot::ResourceCopy(const UIListWidget* from) {
    UIListWidget::ResourceCopy(from);
    mMatchName = from->Name();
}

void UIListSlot::CreateElements(UIList* list, int count) {
    if (!RootTrans()) return;
    ClearElements();
    for (int i = 0; i < count; ++i) mElements.push_back(CreateElement(list));
    mNextElement = CreateElement(list);
}

void UIListSlot::Fill(const UIListProvider& provider, int element, int showing, int data) {
    if (!RootTrans() || element < 0 || element >= static_cast<int>(mElements.size())) return;
    if (mElements[element]) mElements[element]->Fill(provider, showing, data);
}

// The look fills the new element next.
void UIListSlot::StartScroll(int direction, bool moving) {
    if (!moving || !mNextElement) return;
    mElements.insert(direction < 0 ? mElements.begin() : mElements.end(), std::move(mNextElement));
}

void UIListSlot::CompleteScroll(const UIListState& state, int direction) {
    if (static_cast<int>(mElements.size()) <= state.NumDisplay()) return;
    const auto left = direction < 1 ? std::prev(mElements.end()) : mElements.begin();
    mNextElement = std::move(*left);
    mElements.erase(left);
}

void UIListSlot::Poll() {
    for (const auto& element : mElements)
        if (element) element->Poll();
}

// ---- Drawing

bool UIListSlot::IsRowDrawn(const UIListElementDrawState& row, const UIListWidgetDrawState& draw) const {
    const bool selected = row.mDisplay == draw.mSelectedDisplay;
    return mSlotDrawType == kSelectedRow ? selected : mSlotDrawType != kOtherRows || !selected;
}

void UIListSlot::Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
                      UIComponent::State, Box* box) {
    RndTransformable* const root = RootTrans();
    if (!root) return;
    const Transform place = root->WorldXfm();
    const UIListProvider& provider = *state.Provider();
    const std::size_t count = std::min(draw.mElements.size(), mElements.size());
    for (std::size_t i = 0; i < count; ++i) {
        const UIListElementDrawState& row = draw.mElements[i];
        if (!row.mValid || !mElements[i] || (!box && !IsRowDrawn(row, draw))) continue;
        UIColor* color = nullptr;
        if (!box) {
            const UIListWidgetState widgetState =
                provider.SlotElementStateOverride(row.mShowing, row.mData, this, row.mWidgetState);
            color = provider.SlotColorOverride(row.mShowing, row.mData, this,
                                               DisplayColor(widgetState, row.mComponentState));
            provider.PreDraw(row.mShowing, row.mData, this);
        }
        Transform at = place;
        if (ParentList()) ParentList()->AdjustTrans(at, row);
        CalcXfm(xfm, row.mPos, at);
        mElements[i]->Draw(at, row.mAlpha, color, box);
    }
}

// ---- The record

void UIListSlot::SyncFields(Record& record, int) { record(mSlotDrawType); }

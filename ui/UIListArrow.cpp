#include "ui/UIListArrow.h"

#include "core/Record.h"
#include "render/Mesh.h"

const Messages<UIListArrow> UIListArrow::kMessages = {};
const Properties<UIListArrow> UIListArrow::kProperties = {
    {"mesh", &UIListArrow::mMesh},
    {"scroll_anim", &UIListArrow::mScrollAnim},
    {"position", &UIListArrow::mPosition},
    {"show_only_scroll", &UIListArrow::mShowOnlyScroll},
    {"on_highlight", &UIListArrow::mOnHighlight},
};

UIListArrow::UIListArrow() = default;
UIListArrow::~UIListArrow() = default;

void UIListArrow::Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
                       UIComponent::State componentState, Box* box) {
    if (!mMesh) return;
    if (!box && mShowOnlyScroll) {
        const bool more =
            mPosition == kBack ? state.CanScrollBack(mOnHighlight) : state.CanScrollNext(mOnHighlight);
        if (!more) return;
    }
    const Vector3& end = mPosition == kBack ? draw.mFirstPos : draw.mLastPos;
    DrawMeshAt(mMesh, mOnHighlight ? draw.mSelectedPos : end, draw, xfm, componentState, box);
}

void UIListArrow::StartScroll(int direction, bool) {
    if (mScrollAnim && (mPosition == kBack ? direction < 0 : direction > 0))
        mScrollAnim->Animate(0, false, 0);
}

void UIListArrow::SyncFields(Record& record, int revision) {
    record(mMesh, mPosition, mShowOnlyScroll, mOnHighlight);
    if (revision > 0) record(mScrollAnim);
}

#include "ui/UIListWidget.h"

#include "core/Record.h"
#include "render/Mesh.h"
#include "render/Utl.h"
#include "ui/UIColor.h"

template <UIListWidgetState widgetState, UIComponent::State componentState>
bool UIListWidget::SyncColor(UIListWidget& widget, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(widget.mColors[ColorIndex(widgetState, componentState)], value, path, index, op);
}

const Messages<UIListWidget> UIListWidget::kMessages = {};
const Properties<UIListWidget> UIListWidget::kProperties = {
    {"draw_order", &UIListWidget::mDrawOrder},
    {"default_color", &UIListWidget::mDefaultColor},
    {"widget_draw_type", &UIListWidget::mDrawType},
    {"active_normal_color", SyncColor<kUIListWidgetActive, UIComponent::kNormal>},
    {"active_focused_color", SyncColor<kUIListWidgetActive, UIComponent::kFocused>},
    {"active_disabled_color", SyncColor<kUIListWidgetActive, UIComponent::kDisabled>},
    {"active_selecting_color", SyncColor<kUIListWidgetActive, UIComponent::kSelecting>},
    {"active_selected_color", SyncColor<kUIListWidgetActive, UIComponent::kSelected>},
    {"highlight_normal_color", SyncColor<kUIListWidgetHighlight, UIComponent::kNormal>},
    {"highlight_focused_color", SyncColor<kUIListWidgetHighlight, UIComponent::kFocused>},
    {"highlight_disabled_color", SyncColor<kUIListWidgetHighlight, UIComponent::kDisabled>},
    {"highlight_selecting_color", SyncColor<kUIListWidgetHighlight, UIComponent::kSelecting>},
    {"highlight_selected_color", SyncColor<kUIListWidgetHighlight, UIComponent::kSelected>},
    {"inactive_normal_color", SyncColor<kUIListWidgetInactive, UIComponent::kNormal>},
    {"inactive_focused_color", SyncColor<kUIListWidgetInactive, UIComponent::kFocused>},
    {"inactive_disabled_color", SyncColor<kUIListWidgetInactive, UIComponent::kDisabled>},
    {"inactive_selecting_color", SyncColor<kUIListWidgetInactive, UIComponent::kSelecting>},
    {"inactive_selected_color", SyncColor<kUIListWidgetInactive, UIComponent::kSelected>},
};

UIListWidget::UIListWidget() { mColors.resize(kNumColors); }
UIListWidget::~UIListWidget() = default;

// ---- Colours

int UIListWidget::ColorIndex(UIListWidgetState widgetState, UIComponent::State componentState) {
    return int(widgetState) * UIComponent::kNumStates + componentState;
}

UIColor* UIListWidget::DisplayColor(UIListWidgetState widgetState, UIComponent::State componentState) const {
    const int i = ColorIndex(widgetState, componentState);
    UIColor* const color = i >= 0 && i < kNumColors ? mColors[i].Ptr() : nullptr;
    return color ? color : mDefaultColor.Ptr();
}

void UIListWidget::SetColor(UIListWidgetState widgetState, UIComponent::State componentState,
                            UIColor* color) {
    const int i = ColorIndex(widgetState, componentState);
    if (i >= 0 && i < kNumColors) mColors[i] = color;
}

// ---- Drawing

void GrowToContain(Box& box, const Box& other) {
    box.GrowToContain(other.min, false);
    box.GrowToContain(other.max, false);
}

void GrowToContain(Box& box, RndMesh* mesh) {
    Box bounds;
    CalcBox(mesh, bounds);
    GrowToContain(box, bounds);
}

void UIListWidget::CalcXfm(const Transform& list, const Vector3& offset, Transform& xfm) {
    xfm.v.x += offset.x;
    xfm.v.z += offset.z;
    Multiply(xfm, list, xfm);
}

void UIListWidget::DrawMesh(RndMesh* mesh, UIListWidgetState widgetState, UIComponent::State componentState,
                            const Transform& xfm, Box* box) {
    mesh->SetWorldXfm(xfm);
    if (box) return GrowToContain(*box, mesh);
    const UIColor* const color = DisplayColor(widgetState, componentState);
    if (color && mesh->Mat()) mesh->Mat()->SetColor(color->GetColor());
    mesh->DrawShowing();
}

void UIListWidget::DrawMeshAt(RndMesh* mesh, const Vector3& offset, const UIListWidgetDrawState& draw,
                              const Transform& list, UIComponent::State componentState, Box* box) {
    const Transform own = mesh->WorldXfm();
    Transform xfm = own;
    CalcXfm(list, offset, xfm);
    DrawMesh(mesh, draw.mSelectedState, componentState, xfm, box);
    mesh->SetWorldXfm(own);
}

// ---- The record

void UIListWidget::SyncFields(Record& record, int revision) {
    record(mDrawOrder);
    if (revision < 1) {
        record.Skip<int>();
        record.Skip<int>();
    }
    record(mDefaultColor, mDrawType);
    for (ObjPtr<UIColor>& color : mColors) record(color);
}

#include "ui/UIListHighlight.h"

#include "core/Record.h"
#include "render/Mesh.h"

static constexpr int kRevision = 0;

const Messages<UIListHighlight> UIListHighlight::kMessages = {};
const Properties<UIListHighlight> UIListHighlight::kProperties = {{"mesh", &UIListHighlight::mMesh}};

UIListHighlight::UIListHighlight() = default;
UIListHighlight::~UIListHighlight() = default;

void UIListHighlight::Draw(const UIListWidgetDrawState& draw, const UIListState&, const Transform& xfm,
                           UIComponent::State componentState, Box* box) {
    if (mMesh) DrawMeshAt(mMesh, draw.mSelectedPos, draw, xfm, componentState, box);
}

void UIListHighlight::SyncRecord(Record& record) {
    record.Revision(kRevision);
    UIListWidget::SyncRecord(record);
    record(mMesh);
}

void UIListHighlight::Copy(const Yrn::Object* from, CopyType type) {
    UIListWidget::Copy(from, type);
    if (const auto* other = dynamic_cast<const UIListHighlight*>(from)) mMesh = other->mMesh;
}

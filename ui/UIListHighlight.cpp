#include "ui/UIListHighlight.h"

#include "core/Record.h"
#include "render/Mesh.h"

const Messages<UIListHighlight> UIListHighlight::kMessages = {};
const Properties<UIListHighlight> UIListHighlight::kProperties = {{"mesh", &UIListHighlight::mMesh}};

UIListHighlight::UIListHighlight() = default;
UIListHighlight::~UIListHighlight() = default;

void UIListHighlight::Draw(const UIListWidgetDrawState& draw, const UIListState&, const Transform& xfm,
                           UIComponent::State componentState, Box* box) {
    if (mMesh) DrawMeshAt(mMesh, draw.mSelectedPos, draw, xfm, componentState, box);
}

void UIListHighlight::SyncFields(Record& record, int) { record(mMesh); }

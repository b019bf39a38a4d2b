#pragma once
// A mesh at the selected row of a list.

#include "render/Mesh.h"
#include "ui/UIListWidget.h"

class UIListHighlight : public UIListWidget {
    OBJECT_CLASS(UIListHighlight, "UIListHighlight", UIListWidget);
    OBJECT_RECORD(UIListHighlight, 0, UIListWidget);

public:
    UIListHighlight();
    ~UIListHighlight() override;

    void Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
              UIComponent::State componentState, Box* box) override;

private:
    ObjPtr<RndMesh> mMesh{this};
};

#pragma once
// A mesh at the selected row of a list.

#include "render/Mesh.h"
#include "ui/UIListWidget.h"

class UIListHighlight : public UIListWidget {
    OBJECT_CLASS(UIListHighlight, "UIListHighlight", UIListWidget);

public:
    UIListHighlight();
    ~UIListHighlight() override;

    void Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
              UIComponent::State componentState, Box* box) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    ObjPtr<RndMesh> mMesh{this};
};

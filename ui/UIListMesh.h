#pragma once
// A mesh for every row of a list, with a material of the row's own.

#include "render/Mesh.h"
#include "ui/UIListSlot.h"

class UIListMesh : public UIListSlot {
    OBJECT_CLASS(UIListMesh, "UIListMesh", UIListSlot);
    OBJECT_RECORD(UIListMesh, 0, UIListSlot);

public:
    UIListMesh();
    ~UIListMesh() override;

    RndMat* DefaultMat() const;

    std::unique_ptr<UIListSlotElement> CreateElement(UIList* list) override;
    RndTransformable* RootTrans() override;
    void Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
              UIComponent::State componentState, Box* box) override;

private:
    friend class UIListMeshElement;

    ObjPtr<RndMesh> mMesh{this};
    ObjPtr<RndMat> mDefaultMat{this};
};

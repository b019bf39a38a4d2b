#include "ui/UIListMesh.h"

#include "core/Record.h"
#include "render/Mesh.h"
#include "ui/UIColor.h"

const Messages<UIListMesh> UIListMesh::kMessages = {};
const Properties<UIListMesh> UIListMesh::kProperties = {
    {"mesh", &UIListMesh::mMesh},
    {"default_mat", &UIListMesh::mDefaultMat},
};

UIListMesh::UIListMesh() = default;
UIListMesh::~UIListMesh() = default;

RndMat* UIListMesh::DefaultMat() const { return mDefaultMat; }
RndTransformable* UIListMesh::RootTrans() { return mMesh; }

// The rows share the pattern's mesh.
class UIListMeshElement : public UIListSlotElement {
public:
    explicit UIListMeshElement(UIListMesh* slot) : mSlot(slot), mMat(nullptr) {}

    void Fill(const UIListProvider& provider, int showing, int data) override {
        mMat = provider.Mat(showing, data, mSlot);
    }

    void Draw(const Transform& xfm, float alpha, UIColor* color, Box* box) override {
        RndMesh* const mesh = mSlot->mMesh;
        mesh->SetWorldXfm(xfm);
        if (box) return GrowToContain(*box, mesh);
        if (!mMat) return;
        mesh->SetMat(mMat);
        mMat->SetAlpha(alpha);
        if (color) mMat->SetColor(color->GetColor());
        mesh->DrawShowing();
    }

private:
    UIListMesh* mSlot;
    ObjPtr<RndMat> mMat;
};

std::unique_ptr<UIListSlotElement> UIListMesh::CreateElement(UIList*) {
    return std::make_unique<UIListMeshElement>(this);
}

void UIListMesh::Draw(const UIListWidgetDrawState& draw, const UIListState& state, const Transform& xfm,
                      UIComponent::State componentState, Box* box) {
    UIListSlot::Draw(draw, state, xfm, componentState, box);
    if (mMesh) mMesh->SetDirty(); // back to its own place
}

void UIListMesh::SyncFields(Record& record, int) { record(mMesh, mDefaultMat); }

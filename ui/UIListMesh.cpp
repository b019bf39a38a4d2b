#include "ui/UIListMesh.h"

#include "core/Record.h"
#include "render/Mesh.h"
#include "ui/UIColor.h"

static constexpr int kRevision = 0;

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

void UIListMesh::SyncRecord(Record& record) {
    record.Revision(kRevision);
    UIListSlot::SyncRecord(record);
    record(mMesh, mDefaultMat);
}

void UIListMesh::Copy(const Yrn::Object* from, CopyType type) {
    UIListSlot::Copy(from, type);
    const auto* other = dynamic_cast<const UIListMesh*>(from);
    if (!other) return;
    mMesh = other->mMesh;
    mDefaultMat = other->mDefaultMat;
}

#pragma once
// Shows a picture file on a mesh. It loads in the background; the mesh is hidden meanwhile, and the change is
// dressed with animations if there are any.

#include "core/FilePath.h"
#include "render/Mesh.h"
#include "ui/UIComponent.h"
#include "ui/UITransitionHandler.h"

class FileLoader;
class RndTex;

class UIPicture : public UIComponent, public UITransitionHandler {
    OBJECT_CLASS(UIPicture, "UIPicture", UITransitionHandler, UIComponent);

public:
    UIPicture();
    ~UIPicture() override;

    void SetTex(const FilePath& file); // none for an empty path
    // Whether the mesh's material takes the picture.
    void SetHookTex(bool hook);

    void Exit() override;
    void Poll() override;
    void FinishValueChange() override;

    void SetTypeDef(DataArray* def) override;
    void SyncRecord(Record& record) override;
    void LookLoaded() override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    bool IsEmptyValue() const override { return mTexFile.empty(); }
    void UpdateTexture(const FilePath& file);
    void FinishLoading();
    void CancelLoading();
    void HookupMesh();
    void HideMesh();
    const FilePath& TexFile() const { return mTexFile; }

    ObjPtr<RndMesh> mMesh{this};
    FilePath mTexFile;    // that was asked for
    FilePath mLoadedFile; // that the texture holds
    std::unique_ptr<RndTex> mTex;
    std::unique_ptr<FileLoader> mLoader;
    bool mHookTex = true;
};

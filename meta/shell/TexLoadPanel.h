#pragma once
// A panel that loads pictures beside its scene and gives each to a material of it: covers, icons, whatever a
// script or a derived panel asks for while it loads. It has loaded when all pictures are there.

#include "core/Loader.h"
#include "game/ContentMgr.h"
#include "render/Mat.h"
#include "render/Tex.h"
#include "ui/UIPanel.h"

#include <memory>
#include <vector>

// One such picture. Its material is one of the panel's scene, of the same name, or its own.
class DynamicTex {
public:
    DynamicTex(const char* path, const char* name, bool ownMaterial);

    bool IsLoaded() const { return !mLoader || mLoader->IsLoaded(); }
    void Attach(ObjectDir* scene); // once the picture is there
    RndMat* OwnMat() const { return mMat.get(); }
    Symbol Name() const { return mName.c_str(); }

private:
    String mName;
    std::unique_ptr<RndTex> mTex;
    std::unique_ptr<RndMat> mMat;
    std::unique_ptr<FileLoader> mLoader;
};

class TexLoadPanel : public UIPanel, public ContentMgr::Callback {
    OBJECT_CLASS(TexLoadPanel, "TexLoadPanel", UIPanel);

public:
    ~TexLoadPanel() override;

    DynamicTex* AddTex(const char* path, const char* name, bool ownMaterial);

    void Load() override;
    void Unload() override;
    bool IsLoaded() override;
    void FinishLoad() override;

protected:
    const DynamicTex* FindTex(Symbol name) const;
    void KeepTex(const std::vector<Symbol>& names); // and drops all others

private:
    void StopListening();

    std::vector<std::unique_ptr<DynamicTex>> mTextures;
    bool mRegistered = false; // with the content manager
};

#pragma once
// A line of text made of meshes. A scene supplies one for each character, "41.mesh" for "A", with a box
// beside it, "41_box.mesh", that says how wide the character is. The line is centred, may be squeezed to a
// width, and its letters may stand a little out of line.

#include "core/FilePath.h"
#include "core/ObjDirPtr.h"
#include "render/Dir.h"
#include "render/Mesh.h"

#include <memory>
#include <vector>

class Label3d : public RndTransformable, public RndDrawable {
    OBJECT_CLASS(Label3d, "Label3d", RndTransformable, RndDrawable);

public:
    Label3d();
    ~Label3d() override;

    void UpdateText(); // after a change

    void DrawShowing() override;
    void Highlight() override;
    void UpdateSphere() override {}
    bool MakeWorldSphere(Sphere& sphere, bool total) override;

    void PreLoad(BinStream& stream) override;
    void PostLoad(BinStream& stream) override;
    void Load(BinStream& stream) override;
    void Save(BinStream& stream) override;
    void SyncRecord(Record& record) override; // what stands behind its own settings
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    void SyncSettings(Record& record);
    void SetResource(const FilePath& file);
    const FilePath& Resource() const { return mResource; }
    std::string ShownText() const;
    float AddGlyph(unsigned char letter, float x); // answers the letter's width
    RndMesh* Clone(RndMesh* mesh, RndTransformable* parent);

    String mText;
    FilePath mResource;
    ObjDirPtr<RndDir> mResourceDir;
    float mMaxWidth = 0; // 0: no limit
    bool mAllCaps = false;
    bool mLocalize = true; // the text is a token
    float mJitterDepth = 0, mJitterHeight = 0;

    std::unique_ptr<RndTransformable> mTextRoot;
    std::vector<std::unique_ptr<RndMesh>> mGlyphs; // and what hangs on them
};

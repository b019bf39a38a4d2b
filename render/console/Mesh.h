#pragma once
// The console's mesh: vertices and faces as the graphics processor reads them. Whoever draws a mesh pays for
// one call a material pass; only a mesh that hangs on several bones is bent by the processor, once a frame.

#include "render/Mesh.h"
#include "render/console/DisplayList.h"
#include "render/console/Skin.h"

class WiiMat;

class WiiMesh : public RndMesh {
public:
    static Yrn::Object* NewObject() { return new WiiMesh; }

    void DrawShowing() override;
    void DrawFaces() override;

    // For whoever draws it many times: the buffers of whoever owns the geometry. Skinned vertices take the
    // place of its own.
    WiiMesh* Owner() const { return static_cast<WiiMesh*>(GeomOwner()); }
    bool HasGeometry() const { return mFaceCount > 0 && mVertCount > 0; }
    void SetVertexDesc() const;
    void SetVertexBuffers(const VPosNrm* skinned) const;

protected:
    void OnSync(int flags) override;
    void UpdatedWorldXfm() override { mSkinnedFrame = -1; } // it moved, and its bones with it

private:
    struct Look {
        uint8_t mColor[4];
        int16_t mCoord[2]; // in steps of 1/512
    };

    void CreateBuffers(int count);
    void ReleaseBuffers();
    void SyncVerts();
    void SyncFaces(bool keep);

    const VPosNrm* SetTransforms(Transform& model);
    const VPosNrm* Skin();
    void DrawFur(WiiMat& mat, const Transform& model, const Vector3& middle);

    GraphicsMemory mPositions, mLooks; // VPosNrm and Look, one each a vertex
    std::vector<uint16_t> mWeights;    // for each vertex one a bone, when there are several
    int mVertCount = 0;
    int mFaceCount = 0;
    DisplayList mList;

    VPosNrm* mSkinned = nullptr; // in the frame's own memory
    int mSkinnedFrame = -1;
};

#pragma once
// Fits a mesh to a body, once: weighted bones carry its vertices to where they belong on this figure. Clothes
// are made to fit that way when a character is put together. Bending a mesh from frame to frame is the
// mesh's own affair.

#include "render/Mesh.h"

// Who keeps the changed meshes hears of each before it changes, and synchronises it afterwards.
class SyncMeshCB {
public:
    virtual ~SyncMeshCB() = default;
    virtual void SyncMesh(RndMesh* mesh, int flags) = 0;
    virtual bool HasMesh(RndMesh* mesh) = 0;
};

class RndMeshDeform : public virtual Yrn::Object {
    OBJECT_CLASS(RndMeshDeform, "MeshDeform");

public:
    static constexpr int kMaxBones = 64;

    struct BoneDesc {
        ObjPtr<RndTransformable> bone;
        Transform offset;   // from the mesh's space into the bone's
        Transform worldXfm; // the bone's, or that of the first bone above it that is not an extra one

        explicit BoneDesc(Yrn::Object* owner) : bone(owner) {}
        void ExportWorldXfm(Transform& out) const;
    };

    // Hangs the mesh on the bones as they stand now: for each vertex there is a weight for each bone.
    void Fit(RndMesh* mesh, const std::vector<RndTransformable*>& bones, std::vector<float> weights);

    // Does nothing the second time, unless forced or the callback does not know the mesh yet.
    void Reskin(SyncMeshCB* callback, bool force);
    static void ReskinAll(ObjectDir* dir, SyncMeshCB* callback, bool force);
    void SetMutable();
    static void SetMutableAll(ObjectDir* dir);
    // Extra bones hang on those that the skeleton has: their names begin with "exo_".
    static bool IsExoBone(const RndTransformable* bone);

    const float* Weights(int vertex) const { return mWeights.data() + vertex * mBones.size(); }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;
    void Print() override;

private:
    std::vector<float> mWeights; // for each vertex one a bone
    int mNumVerts = 0;
    ObjOwnerPtr<RndMesh> mMesh{this};
    Transform mMeshInverse;
    ObjVector<BoneDesc> mBones{this};
    bool mDeformed = false;
};

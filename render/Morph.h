#pragma once
// Blends a mesh from others of the same build, its poses, each with a weight by keys. The first pose is the
// one at rest: it gets what the others leave.

#include "core/Keys.h"
#include "core/ObjPtrList.h"
#include "render/Anim.h"
#include "render/Mesh.h"

class RndMorph : public RndAnimatable {
    OBJECT_CLASS(RndMorph, "Morph", RndAnimatable);

public:
    static constexpr int kMaxPoses = 1024;

    struct Pose {
        explicit Pose(Yrn::Object* owner) : mMesh(owner) {}

        ObjPtr<RndMesh> mMesh;
        Keys<float, float> mWeightKeys;
    };

    void SetTarget(RndMesh* target) { mTarget = target; }
    int NumPoses() const { return static_cast<int>(mPoses.size()); }
    void SetNumPoses(int count);
    // Null and nothing for a pose that there isn't.
    RndMesh* PoseMesh(int pose) const;
    void SetPoseMesh(int pose, RndMesh* mesh);
    void SetPoseWeight(int pose, float frame, float weight);
    void SetIntensity(float intensity) { mIntensity = intensity; } // of all weights
    float InterpWeight(const Keys<float, float>& keys, float frame) const;

    void SetFrame(float frame, float blend) override;
    float EndFrame() override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Print() override;

private:
    bool HasPose(int pose) const { return pose >= 0 && pose < NumPoses(); }

    ObjVector<Pose> mPoses{this};
    ObjPtr<RndMesh> mTarget{this};
    bool mNormals = false; // only kept
    bool mSpline = false;  // weights ease in and out of their keys
    float mIntensity = 1;
};

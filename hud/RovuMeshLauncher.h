#pragma once
// Fires short effects on request: copies of a mesh that fly along an animation, and bursts of particles with
// settings of their own.

#include "core/Color.h"
#include "core/Geo.h"
#include "core/ObjPtrList.h"
#include "render/MultiMesh.h"
#include "render/Part.h"
#include "render/Poll.h"
#include "render/TransAnim.h"

class RovuMeshLauncher : public RndPollable {
    OBJECT_CLASS(RovuMeshLauncher, "RovuMeshLauncher", RndPollable);

public:
    // One more copy, which lives until the animation ends, in the space of `attach` if there is one.
    void Launch(RndTransAnim* anim, RndTransformable* attach);
    void LaunchParticles();

    void Poll() override;
    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

private:
    struct MeshInstance {
        explicit MeshInstance(Yrn::Object* owner) : anim(owner), attach(owner) {}
        Transform Xfm() const;

        ObjPtr<RndTransAnim> anim;
        ObjPtr<RndTransformable> attach;
        float frame = 0;
    };
    // Replaces the particle system's own setting when it is on.
    template <class T> struct Override {
        bool use = false;
        T value{};
    };
    using Scalar = Override<float>;
    using Tint = Override<Yrn::Color>;
    template <auto Setting, auto Part>
    static bool SyncSetting(RovuMeshLauncher& self, DataNode& value, DataArray* path, int index, PropOp op);
    template <auto Setting>
    static bool SyncAlpha(RovuMeshLauncher& self, DataNode& value, DataArray* path, int index, PropOp op);

    void UpdateFrames(float frames);
    void ConstructTransforms();
    void ApplyOverrides();

    ObjPtr<RndMultiMesh> mMultiMesh{this};
    ObjList<MeshInstance> mLaunched{this};

    ObjPtr<RndParticleSys> mPart{this};
    ObjPtr<RndTransformable> mEmitPoint{this};
    int mNumParts = 0;
    Scalar mLife, mSpeed, mSize, mDeltaSize;
    Tint mStartColor, mMidColor, mEndColor;
    bool mUseEmitDirection = false;
    Vector2 mPitch, mYaw; // from and to, in degrees
};

#pragma once
// A buffer of channels that is bound to the bones of its own directory: it begins with the pose in which they
// stand, and gives them the one that was mixed in it. A channel without a bone has a value and moves nothing.

#include "char/CharBones.h"
#include "core/ObjPtrList.h"
#include "render/Trans.h"

class CharBonesMeshes : public CharBonesAlloc {
    OBJECT_MIXIN(CharBonesMeshes, "CharBonesObject", CharBonesObject);

public:
    void PoseMeshes();
    void StuffMeshes(std::list<Yrn::Object*>& meshes) const; // appends the bones that it moves

protected:
    void ReallocateInternal() override;

private:
    template <class F> void ForBound(CharBones::Type first, CharBones::Type last, F function);
    void ReadPose();
    static bool SyncMeshes(CharBonesMeshes& self, DataNode& value, DataArray* path, int index, PropOp op);

    ObjVector<ObjPtr<RndTransformable>> mMeshes{this}; // one for each channel; null where there is no bone
};

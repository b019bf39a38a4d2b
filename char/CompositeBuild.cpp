// The build of a composite figure. A clip "deform" has five bodies; their mixture stretches the bones, and
// the meshes are fitted to it once.
#include "char/CompositeCharacter.h"

#include "char/CharBonesMeshes.h"
#include "char/CharClip.h"
#include "char/CharCollide.h"
#include "char/CharCuff.h"
#include "char/CharDeform.h"
#include "char/CharIKHand.h"
#include "char/CharIKScale.h"
#include "char/CharTwist.h"
#include "char/CharUtl.h"

#include <algorithm>

namespace {

float Build(float value) { return value >= 0 ? std::min(value, 1.0f) : value < 0 ? 0 : 0.5f; }

template <class T, class F> void ForAll(ObjectDir* dir, F function) {
    for (ObjDirItr<T> object(dir, true); object; ++object) (object->*function)();
}

} // namespace

// The average body, or the mixture.
void CompositeCharacter::PoseBuild(CharBonesMeshes& bones, CharClip& deform, bool rest) const {
    deform.ScaleDown(bones, 0);
    for (int frame = 0; frame < (rest ? 1 : CharDeform::kNumFrames); ++frame) {
        const float weight = rest ? 1 : CharDeform::Frame(frame, Build(mWeight), Build(mHeight));
        bones.ScaleAdd(&deform, weight, static_cast<float>(frame), 0);
    }
    bones.PoseMeshes();
}

// Whatever measures a body does so before and after.
void CompositeCharacter::Deform() {
    auto* const clips = TryFind<ObjectDir>("deform_clips");
    auto* const deform = clips ? clips->Find<CharClip>("deform") : nullptr;
    if (!deform) return;
    CharBonesMeshes bones;
    bones.SetName("tmp_bones", this); // where it finds them
    deform->StuffBones(bones);
    MeshCacheMgr cache;
    for (RndMesh* const mesh : mDeformedMeshes)
        cache.SyncMesh(mesh, RndMesh::kSyncPos | RndMesh::kSyncFaces | RndMesh::kSyncKeepPatches);

    PoseBuild(bones, *deform, true);
    CharCuff::DeformAll(this, &cache);
    mDeformedMeshes.clear();
    cache.StuffMeshes(mDeformedMeshes);
    ForAll<CharIKScale>(this, &CharIKScale::CaptureBefore);

    PoseBuild(bones, *deform, false);
    RndMeshDeform::ReskinAll(this, &cache, true);
    ForAll<CharIKScale>(this, &CharIKScale::CaptureAfter);
    ForAll<CharIKHand>(this, &CharIKHand::MeasureLengths);
    ForAll<CharForeTwist>(this, &CharForeTwist::MeasureLengthScale);
    ForAll<CharCollide>(this, &CharCollide::ComputeRadius);
}

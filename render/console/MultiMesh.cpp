#include "render/console/MultiMesh.h"

#include "platform/GX.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Env.h"
#include "render/console/Mat.h"
#include "render/console/Mesh.h"
#include "render/console/Stats.h"

// Only the first pass is drawn.
void WiiMultiMesh::SelectMat(WiiMat& mat) {
    const MatShaderOptions options = mat.ShaderOptions();
    if (Mesh()->TransConstraint() >= RndTransformable::kConstraintBillboardXYZ) {
        MatShaderOptions billboard = options;
        billboard.mFlags |= MatShaderOptions::kBillboard;
        mat.SetShaderOptions(billboard);
    }
    mat.Select();
    mat.SetShaderOptions(options);
}

// Billboards stand as the camera does, in the instance's size.
Transform WiiMultiMesh::Place(const Instance& instance, const Transform& camera) const {
    const RndTransformable::Constraint constraint = Mesh()->TransConstraint();
    if (constraint < RndTransformable::kConstraintBillboardXYZ) return instance.xfm;
    Transform place(camera.m, instance.xfm.v);
    if (constraint == RndTransformable::kConstraintBillboardXYZ) {
        const Yrn::Matrix3& m = instance.xfm.m;
        Scale({m.x.x, m.y.y, m.z.z}, place.m, place.m);
    }
    return place;
}

void WiiMultiMesh::DrawShowing() {
    if (Instances().empty() || !Mesh() || !RndCam::sCurrent) return;
    auto* const mesh = static_cast<WiiMesh*>(Mesh());
    const WiiMesh* const owner = mesh->Owner();
    if (!owner->HasGeometry()) return;
    owner->SetVertexDesc();
    owner->SetVertexBuffers(nullptr);
    WiiMat::SetCurrentModelTransform(nullptr);
    SelectMat(WiiMat::OrDefault(mesh->Mat()));

    const WiiEnviron* const env = WiiEnviron::Current();
    const bool fades = env && env->mFadeOut && env->mFadeStart != env->mFadeEnd;
    const Transform camera = RndCam::sCurrent->WorldXfm();
    for (const Instance& instance : Instances()) {
        Transform toView;
        Multiply(Place(instance, camera), WiiCam::CurrentView(), toView);
        Mtx matrix;
        MakeWiiMtx(toView, matrix);
        LoadModelView(matrix);
        if (fades) GXLoadTexMtxImm(matrix, WiiMat::kModelViewTexMtx, GX_MTX3x4);
        mesh->DrawFaces();
    }
    if (fades) WiiMat::Forget();
    TheNgStats->mMultiMeshes += int(Instances().size());
}

#include "render/MeshDeform.h"

#include "core/Debug.h"
#include "core/Dir.h"
#include "core/Record.h"
#include "platform/CLibrary.h"

#include <algorithm>
#include <cmath>

const Messages<RndMeshDeform> RndMeshDeform::kMessages = {
    {"num_bones", [](RndMeshDeform& deform) { return static_cast<int>(deform.mBones.size()); }},
};
const Properties<RndMeshDeform> RndMeshDeform::kProperties = {
    {"mesh", &RndMeshDeform::mMesh},
    {"num_verts", [](RndMeshDeform& deform) { return deform.mNumVerts; }},
};

bool RndMeshDeform::IsExoBone(const RndTransformable* bone) { return strnicmp(bone->Name(), "exo_", 4) == 0; }

void RndMeshDeform::BoneDesc::ExportWorldXfm(Transform& out) const {
    out.Reset();
    for (const RndTransformable* at = bone; at && IsExoBone(at); at = at->TransParent())
        Multiply(out, at->LocalXfm(), out);
    Multiply(out, worldXfm, out);
}

void RndMeshDeform::Fit(RndMesh* mesh, const std::vector<RndTransformable*>& bones,
                        std::vector<float> weights) {
    mMesh = mesh;
    mNumVerts = mesh->NumVerts();
    mWeights = std::move(weights);
    Invert(mesh->WorldXfm(), mMeshInverse);
    mBones.clear();
    mBones.resize(bones.size());
    for (size_t i = 0; i < bones.size(); ++i) {
        RndTransformable* above = bones[i];
        while (IsExoBone(above) && above->TransParent()) above = above->TransParent();
        BoneDesc& desc = mBones[i];
        desc.bone = bones[i];
        desc.worldXfm = above->WorldXfm();
        Transform toBone;
        desc.ExportWorldXfm(toBone);
        Invert(toBone, toBone);
        Multiply(mesh->WorldXfm(), toBone, desc.offset);
    }
}

void RndMeshDeform::SetMutable() {
    if (mMesh) mMesh->SetMutable(RndMesh::kSyncPos | RndMesh::kSyncNorm | RndMesh::kSyncFaces);
}

void RndMeshDeform::SetMutableAll(ObjectDir* dir) {
    for (ObjDirItr<RndMeshDeform> deform(dir, true); deform; ++deform) deform->SetMutable();
}

void RndMeshDeform::ReskinAll(ObjectDir* dir, SyncMeshCB* callback, bool force) {
    for (ObjDirItr<RndMeshDeform> deform(dir, true); deform; ++deform) deform->Reskin(callback, force);
}

// A normal turns with two tangents of its surface, so that scaling does not tilt it. The first leads towards
// the axis that the normal is least like.
static Vector3 CarryNormal(const Vector3& n, const Yrn::Matrix3& m) {
    const float x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
    const Vector3 axis = x <= y && x <= z ? Vector3(1, 0, 0)
                         : y < x && y < z ? Vector3(0, 1, 0)
                                          : Vector3(0, 0, 1);
    Vector3 tangent = axis + n * -Dot(n, axis);
    Vector3 cross = Cross(n, tangent);
    Multiply(tangent, m, tangent);
    Multiply(cross, m, cross);
    cross = Normalized(Cross(tangent, cross));
    return cross;
}

void RndMeshDeform::Reskin(SyncMeshCB* callback, bool force) {
    if (!mMesh || (!force && mDeformed && callback->HasMesh(mMesh))) return;
    mMesh->GeomOwner()->RestoreMeshData();
    if (mNumVerts && mNumVerts != mMesh->NumVerts()) return;
    callback->SyncMesh(mMesh, RndMesh::kSyncPos | RndMesh::kSyncNorm);
    mDeformed = true;

    std::vector<Transform> bones;
    for (const BoneDesc& desc : mBones) {
        if (!desc.bone || bones.size() == kMaxBones) break;
        Transform xfm;
        desc.ExportWorldXfm(xfm);
        Multiply(desc.offset, xfm, xfm);
        bones.push_back(xfm);
    }
    for (int v = 0; v < mNumVerts; ++v) {
        Transform blend{{{}, {}, {}}, {}};
        const float* const weights = Weights(v);
        for (size_t i = 0; i < bones.size(); ++i)
            if (weights[i] != 0) AddWeighted(blend, bones[i], weights[i]);
        Multiply(blend, mMeshInverse, blend);
        RndMesh::Vert& vertex = mMesh->Verts(v);
        Multiply(vertex.pos, blend, vertex.pos);
        vertex.norm = CarryNormal(vertex.norm, blend.m);
    }
}

void RndMeshDeform::Replace(Yrn::Object* from, Yrn::Object* to) {
    if (from == mMesh.Object()) mMesh = dynamic_cast<RndMesh*>(to);
}

void RndMeshDeform::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RndMeshDeform*>(from);
    if (!other) return;
    mNumVerts = other->mNumVerts;
    mMesh = other->mMesh;
    mMeshInverse = other->mMeshInverse;
    mBones = other->mBones;
    mWeights = other->mWeights;
}

static BinStream& operator<<(BinStream& stream, const RndMeshDeform::BoneDesc& desc) {
    return stream << desc.bone << desc.offset << desc.worldXfm;
}
static BinStream& operator>>(BinStream& stream, RndMeshDeform::BoneDesc& desc) {
    return stream >> desc.bone >> desc.offset >> desc.worldXfm;
}

void RndMeshDeform::SyncRecord(Record& record) {
    int revision = 0; // there has only been one
    record(revision);
    Yrn::Object::SyncRecord(record);
    int numBones = static_cast<int>(mBones.size());
    record(mMesh, mNumVerts, numBones);
    BinStream& stream = record.Stream();
    if (record.Loading()) {
        const int64_t weights = int64_t(mNumVerts) * numBones;
        if (mNumVerts < 0 || mNumVerts > RndMesh::kMaxVerts || numBones < 0 ||
            weights > stream.Remaining() / 4 || numBones > stream.Remaining() / 100) {
            mNumVerts = 0;
            mWeights.clear();
            return stream.SetFail();
        }
        mWeights.resize(weights);
        mBones.clear();
        mBones.resize(numBones);
    }
    for (float& weight : mWeights) record(weight);
    for (BoneDesc& desc : mBones) record(desc);
    record(mMeshInverse);
}

void RndMeshDeform::Print() {
    TheDebug << "num_verts " << mNumVerts << "\nmesh_inverse " << mMeshInverse << "\nskip_inverse "
             << (mMeshInverse == Transform()) << "\nmesh " << SafeName(mMesh) << "\n";
    for (size_t i = 0; i < mBones.size(); ++i) {
        const BoneDesc& desc = mBones[i];
        TheDebug << "bone" << static_cast<int>(i) << ":\n   " << SafeName(desc.bone) << "\n   " << desc.offset
                 << "\n   " << desc.worldXfm << "\n";
    }
    for (int v = 0; v < mNumVerts; ++v) {
        TheDebug << "weights" << v << ": ";
        for (size_t i = 0; i < mBones.size(); ++i) TheDebug << Weights(v)[i] << " ";
        TheDebug << "\n";
    }
}

#include "render/Morph.h"

#include "core/Debug.h"
#include "core/Record.h"
#include "render/OldKeys.h"

#include <algorithm>

namespace {

constexpr int kMorphRevision = 4;

constexpr Vector3 Scaled(const Vector3Unaligned& v, float s) { return {v.x * s, v.y * s, v.z * s}; }

} // namespace

const Messages<RndMorph> RndMorph::kMessages = {
    {"set_target", &RndMorph::SetTarget},      {"set_pose_weight", &RndMorph::SetPoseWeight},
    {"set_pose_mesh", &RndMorph::SetPoseMesh}, {"set_intensity", &RndMorph::SetIntensity},
    {"set_num_poses", &RndMorph::SetNumPoses}, {"pose_mesh", &RndMorph::PoseMesh},
};

const Properties<RndMorph> RndMorph::kProperties = {
    {"target", &RndMorph::mTarget},       {"num_poses", &RndMorph::NumPoses, &RndMorph::SetNumPoses},
    {"intensity", &RndMorph::mIntensity}, {"normals", &RndMorph::mNormals},
    {"spline", &RndMorph::mSpline},
};

// ---- Poses

void RndMorph::SetNumPoses(int count) { mPoses.resize(Clamp(0, kMaxPoses, count)); }
RndMesh* RndMorph::PoseMesh(int pose) const { return HasPose(pose) ? mPoses[pose].mMesh.Ptr() : nullptr; }
void RndMorph::SetPoseMesh(int pose, RndMesh* mesh) {
    if (HasPose(pose)) mPoses[pose].mMesh = mesh;
}
void RndMorph::SetPoseWeight(int pose, float frame, float weight) {
    if (!HasPose(pose)) return;
    Keys<float, float>& keys = mPoses[pose].mWeightKeys;
    const auto first = std::ranges::find(keys, frame, &Key<float>::frame);
    if (first != keys.end())
        first->value = weight;
    else
        keys.Add(weight, frame, false);
}

// ---- Playing

float RndMorph::InterpWeight(const Keys<float, float>& keys, float frame) const {
    const float *prev, *next;
    float t = 0;
    keys.AtFrame(frame, prev, next, t);
    if (!prev) return 0;
    return Interp(*prev, *next, mSpline ? t * t * (3 - 2 * t) : t);
}

void RndMorph::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget || mPoses.empty()) return;
    mTarget->GeomOwner()->RestoreMeshData();
    RndMesh::VertVector& verts = mTarget->Verts();
    bool written = blend != 1; // else the first pose that counts begins anew
    if (written)
        for (RndMesh::Vert& vert : verts) vert.pos = Scaled(vert.pos, 1 - blend);

    float rest = 1;
    for (int i = NumPoses() - 1; i >= 0; --i) {
        const Pose& pose = mPoses[i];
        if (!pose.mMesh) continue;
        const float weight = i == 0 ? rest : mIntensity * InterpWeight(pose.mWeightKeys, frame);
        rest -= weight;
        if (weight == 0) continue;
        const RndMesh::VertVector& shape = pose.mMesh->AllVerts();
        const int count = std::min(verts.size(), shape.size());
        for (int v = 0; v < count; ++v) {
            Vector3 position = Scaled(shape[v].pos, weight * blend);
            if (written) position += verts[v].pos;
            verts[v].pos = position;
        }
        written = true;
    }
    mTarget->GeomOwner()->Sync(RndMesh::kSyncPos);
}

float RndMorph::EndFrame() {
    float end = 0;
    for (const Pose& pose : mPoses) end = std::max(end, pose.mWeightKeys.LastFrame());
    return end;
}

// ---- Records and copies

void RndMorph::SyncRecord(Record& record) {
    const int revision = SyncAnimRevision(record, kMorphRevision);
    if (revision > 3) Yrn::Object::SyncRecord(record);
    RndAnimatable::SyncRecord(record);
    int count = NumPoses();
    record(count);
    if (count < 0 || count > kMaxPoses) return record.Stream().SetFail();
    SetNumPoses(count);
    for (Pose& pose : mPoses) {
        record(pose.mMesh);
        if (revision > 1)
            record(pose.mWeightKeys);
        else
            pose.mWeightKeys = ReadKeysWithTangents<float>(record.Stream(), 2);
    }
    record(mTarget);
    if (revision > 0) record(mNormals, mSpline);
    if (revision > 2) record(mIntensity);
}

void RndMorph::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndAnimatable::Copy(from, type);
    const auto* other = dynamic_cast<const RndMorph*>(from);
    if (!other) return;
    mPoses = other->mPoses;
    mTarget = other->mTarget;
    mNormals = other->mNormals;
    mSpline = other->mSpline;
    mIntensity = other->mIntensity;
}

void RndMorph::Print() {
    TheDebug << "   poses: (size:" << NumPoses() << ")";
    for (int i = 0; i < NumPoses(); ++i)
        TheDebug << "\n"
                 << i << "\tmesh:" << SafeName(mPoses[i].mMesh) << " weightKeys:" << mPoses[i].mWeightKeys;
    TheDebug << "\n   target: " << SafeName(mTarget) << "\n   normals: " << mNormals
             << "\n   spline: " << mSpline << "\n   intensity: " << mIntensity << "\n";
}

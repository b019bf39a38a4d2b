#include "char/CharBonesMeshes.h"

#include "char/CharUtl.h"
#include "core/Rot.h"
#include "core/Trig.h"

#include <cmath>

const Messages<CharBonesMeshes> CharBonesMeshes::kMessages = {};

const Properties<CharBonesMeshes> CharBonesMeshes::kProperties = {
    {"meshes", &CharBonesMeshes::SyncMeshes},
};

namespace {

// A turn about one axis, over the others' places in a circle.
void SetTurn(Yrn::Matrix3& m, CharBones::Type axis, float angle) {
    const float s = Sine(angle), c = Cosine(angle);
    if (axis == CharBones::kChannelRotX)
        m.Set(1, 0, 0, 0, c, s, 0, -s, c);
    else if (axis == CharBones::kChannelRotY)
        m.Set(c, 0, -s, 0, 1, 0, s, 0, c);
    else
        m.Set(c, s, 0, -s, c, 0, 0, 0, 1);
}

float GetTurn(const Yrn::Matrix3& m, CharBones::Type axis) {
    if (axis == CharBones::kChannelRotX) return GetXAngle(m);
    return axis == CharBones::kChannelRotY ? GetYAngle(m) : GetZAngle(m);
}

// A row that has shrunk to nothing stays as it is.
void SetLength(Vector3& row, float old, float length) {
    if (old != 0) row *= length / old;
}

} // namespace

// Calls back with each channel of these kinds: its kind, its value, and its bone or null.
template <class F> void CharBonesMeshes::ForBound(CharBones::Type first, CharBones::Type last, F function) {
    for (int type = first; type <= last; ++type) {
        std::byte* value = mData + mOffsets[type];
        for (int i = mStarts[type]; i < mStarts[type + 1];
             ++i, value += TypeSize(static_cast<CharBones::Type>(type)))
            function(static_cast<CharBones::Type>(type), value, mMeshes[i].Ptr());
    }
}

void CharBonesMeshes::ReallocateInternal() {
    CharBonesAlloc::ReallocateInternal();
    mMeshes.clear();
    mMeshes.resize(mBones.size());
    for (std::size_t i = 0; i < mBones.size(); ++i)
        if (Dir()) mMeshes[i] = CharUtlFindBone(mBones[i].name.Str(), Dir());
    if (mData) ReadPose();
}

void CharBonesMeshes::ReadPose() {
    static const Transform kNowhere;
    ForBound(kChannelPos, kChannelRotZ, [](CharBones::Type type, void* value, const RndTransformable* bone) {
        const Transform& place = bone ? bone->LocalXfm() : kNowhere;
        if (type == kChannelPos)
            *static_cast<Vector3*>(value) = place.v;
        else if (type == kChannelScale)
            MakeScale(place.m, *static_cast<Vector3*>(value));
        else if (type == kChannelQuat)
            static_cast<Yrn::Quat*>(value)->Set(place.m);
        else
            *static_cast<float*>(value) = GetTurn(place.m, type);
    });
}

// A rotation replaces all of a bone's matrix, so its scale comes after it.
void CharBonesMeshes::PoseMeshes() {
    if (!mData) return;
    ForBound(kChannelPos, kChannelPos, [](CharBones::Type, void* value, RndTransformable* bone) {
        if (bone) bone->SetLocalPos(*static_cast<Vector3*>(value));
    });
    ForBound(kChannelQuat, kChannelQuat, [](CharBones::Type, void* value, RndTransformable* bone) {
        Yrn::Quat& quat = *static_cast<Yrn::Quat*>(value);
        Normalize(quat, quat);
        if (bone) MakeRotMatrix(quat, bone->DirtyLocalXfm().m);
    });
    ForBound(kChannelRotX, kChannelRotZ, [](CharBones::Type type, void* value, RndTransformable* bone) {
        if (bone) SetTurn(bone->DirtyLocalXfm().m, type, *static_cast<float*>(value));
    });
    ForBound(kChannelScale, kChannelScale, [](CharBones::Type, void* value, RndTransformable* bone) {
        if (!bone) return;
        const Vector3& scale = *static_cast<Vector3*>(value);
        Yrn::Matrix3& m = bone->DirtyLocalXfm().m;
        Vector3 old;
        MakeScale(m, old);
        SetLength(m.x, old.x, scale.x);
        SetLength(m.y, old.y, scale.y);
        SetLength(m.z, old.z, scale.z);
    });
}

void CharBonesMeshes::StuffMeshes(std::list<Yrn::Object*>& meshes) const {
    for (const auto& mesh : mMeshes)
        if (mesh) meshes.push_back(mesh);
}

// Each channel has its place in the list, so none can be added or taken out.
bool CharBonesMeshes::SyncMeshes(CharBonesMeshes& self, DataNode& value, DataArray* path, int index,
                                 PropOp op) {
    const bool changesLength = op == kPropInsert || op == kPropRemove;
    return changesLength || PropSync(self.mMeshes, value, path, index, op);
}

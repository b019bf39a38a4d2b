#include "render/MeshAnim.h"

#include <algorithm>

namespace {

// Writes one field of the vertices that both keys around the frame have a value for. False without keys.
template <class T, class Field>
bool Play(const RndMeshAnim::VertKeys<T>& keys, float frame, float blend, RndMesh::VertVector& verts,
          Field RndMesh::Vert::*field) {
    const std::vector<T>*prev, *next;
    float fraction = 0;
    keys.AtFrame(frame, prev, next, fraction);
    if (!prev) return false;
    const int count =
        std::min({verts.size(), static_cast<int>(prev->size()), static_cast<int>(next->size())});
    for (int i = 0; i < count; ++i) {
        T value = (*prev)[i];
        if (fraction != 0) Interp((*prev)[i], (*next)[i], fraction, value);
        if (blend != 1) Interp(static_cast<T>(verts[i].*field), value, blend, value);
        verts[i].*field = value;
    }
    return true;
}

} // namespace

template <class T> static TextStream& operator<<(TextStream& stream, const std::vector<T>& values) {
    for (const T& value : values) stream << value << " ";
    return stream;
}

const Messages<RndMeshAnim> RndMeshAnim::kMessages = {};
const Properties<RndMeshAnim> RndMeshAnim::kProperties = {
    {"mesh", &RndMeshAnim::mTarget},
};

void RndMeshAnim::SetFrame(float frame, float blend) {
    RndAnimatable::SetFrame(frame, blend);
    if (!mTarget || !(mTarget->Mutable() & RndMesh::kSyncVerts)) return;
    mTarget->GeomOwner()->RestoreMeshData(); // it may have been made mutable after it was drawn
    RndMesh::VertVector& verts = mTarget->Verts();
    int changed = 0;
    if (Play(VertPointsKeys(), frame, blend, verts, &RndMesh::Vert::pos)) changed |= RndMesh::kSyncPos;
    if (Play(VertTexsKeys(), frame, blend, verts, &RndMesh::Vert::uv)) changed |= RndMesh::kSyncUV;
    if (Play(VertColorsKeys(), frame, blend, verts, &RndMesh::Vert::color)) changed |= RndMesh::kSyncColor;
    if (changed) mTarget->GeomOwner()->Sync(changed);
}

float RndMeshAnim::EndFrame() {
    return std::max({VertPointsKeys().LastFrame(), VertTexsKeys().LastFrame(), VertColorsKeys().LastFrame()});
}

void RndMeshAnim::SyncFields(Record& record, int) {
    record(mTarget, mVertPointsKeys, mVertTexsKeys, mVertColorsKeys);
    SyncKeysOwner(record);
}

void RndMeshAnim::Print() {
    TheDebug << "   mesh: " << SafeName(mTarget) << "\n   keysOwner: " << SafeName(KeysOwner())
             << "\n   vertPointsKeys: " << mVertPointsKeys << "\n   vertTexsKeys: " << mVertTexsKeys
             << "\n   vertColorsKeys: " << mVertColorsKeys << "\n";
}

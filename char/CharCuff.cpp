#include "char/CharCuff.h"

#include "char/OutfitLoader.h"
#include "core/Dir.h"
#include "core/Trig.h"
#include "render/Utl.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <set>

const Messages<CharCuff> CharCuff::kMessages = {};

template <int ring, auto Field>
bool CharCuff::SyncRing(CharCuff& cuff, DataNode& value, DataArray* path, int index, PropOp op) {
    return PropSync(cuff.mRings[ring].*Field, value, path, index, op);
}

const Properties<CharCuff> CharCuff::kProperties = {
    {"offset0", &CharCuff::SyncRing<0, &Ring::offset>},
    {"radius0", &CharCuff::SyncRing<0, &Ring::radius>},
    {"offset1", &CharCuff::SyncRing<1, &Ring::offset>},
    {"radius1", &CharCuff::SyncRing<1, &Ring::radius>},
    {"offset2", &CharCuff::SyncRing<2, &Ring::offset>},
    {"radius2", &CharCuff::SyncRing<2, &Ring::radius>},
    {"outer_radius", &CharCuff::mOuterRadius},
    {"open_end", &CharCuff::mOpenEnd},
    {"ignore", &CharCuff::mIgnore},
    {"bone", &CharCuff::mBone},
    {"eccentricity", &CharCuff::mEccentricity},
    {"category", &CharCuff::mCategory},
};

// ---- Which cuff works on which meshes

void CharCuff::DeformAll(ObjectDir* dir, SyncMeshCB* callback) {
    for (ObjDirItr<CharCuff> cuff(dir, false); cuff; ++cuff) cuff->Deform(callback);
}

bool CharCuff::YieldsTo(const CharCuff& other) const {
    if (other.mOuterRadius != mOuterRadius) return other.mOuterRadius > mOuterRadius;
    return std::strcmp(other.Name(), Name()) > 0;
}

// The cuff's bone and those below it, as far as they are bones all the way.
bool CharCuff::Claims(const RndTransformable* bone) const {
    for (; bone && std::strncmp(bone->Name(), "bone_", 5) == 0; bone = bone->TransParent())
        if (bone == mBone) return true;
    return false;
}

void CharCuff::Deform(SyncMeshCB* callback) {
    std::set<const Yrn::Object*> done;
    for (ObjDirItr<CharCuff> other(Dir(), false); other; ++other) {
        if (other == this || other->mBone != mBone) continue;
        if (YieldsTo(*other)) return;
        done.insert(other->mIgnore.begin(), other->mIgnore.end());
    }
    ObjDirItr<OutfitLoader> loader(Dir(), false);
    OutfitLoader::Category* const category = loader ? loader->FindCategory(mCategory) : nullptr;
    if (!category) return;
    for (Yrn::Object* const object : category->objects) {
        auto* const mesh = dynamic_cast<RndMesh*>(object);
        if (!mesh || done.contains(mesh)) continue;
        // A vertex hangs on the first four bones of its mesh.
        const int bones = std::min(mesh->NumBones(), RndMesh::kMaxBones);
        const auto claimed = [&](const RndBone& bone) { return Claims(bone.bone); };
        if (std::none_of(mesh->Bones().begin(), mesh->Bones().begin() + bones, claimed)) continue;
        done.insert(mesh);
        DeformMesh(*mesh, callback);
    }
}

// ---- Drawing vertices in

float CharCuff::Eccentricity(const Vector2& direction) const {
    const float squeezed = direction.y / mEccentricity;
    const float square = direction.x * direction.x + squeezed * squeezed;
    return square > 0 ? std::sqrt(LengthSquared(direction) / square) : 1;
}

// The tube in the space of a mesh.
class CharCuff::Tube {
public:
    Tube(const CharCuff& cuff, const Transform& place) : mCuff(cuff), mPlace(place) {}

    float Height(const Vector3& point) const { return Dot(Offset(point), mPlace.m.z); }

    Vector3 DrawIn(const Vector3& point) const {
        const auto& [start, middle, end] = mCuff.mRings;
        const float height = Height(point);
        if (height >= end.offset || (height < start.offset && mCuff.mOpenEnd)) return point;
        Vector3 axis = mPlace.v + mPlace.m.z * height;
        const Vector3 out = point - axis;
        const Vector2 direction(Dot(out, mPlace.m.x), Dot(out, mPlace.m.y));
        const float radius = Length(out) / mCuff.Eccentricity(direction);

        const bool before = height < start.offset;
        const float wanted = before                   ? start.radius
                             : height < middle.offset ? Between(start, middle, height)
                                                      : Between(middle, end, height);
        if (before) axis = mPlace.v + mPlace.m.z * start.offset; // onto the first ring
        if (!before && radius <= wanted) return point;
        if (radius > 0) axis += out * (wanted / radius);
        return axis;
    }

private:
    Vector3 Offset(const Vector3& point) const {
        const Vector3 offset = point - mPlace.v;
        return offset;
    }
    static float Between(const Ring& a, const Ring& b, float height) {
        const float length = b.offset - a.offset;
        return length > 0 ? Interp(a.radius, b.radius, (height - a.offset) / length) : b.radius;
    }

    const CharCuff& mCuff;
    const Transform& mPlace;
};

// Where the cuff is as the mesh was made. False when nothing tells.
bool CharCuff::PlaceIn(RndMesh& mesh, Transform& place) {
    place = LocalXfm();
    if (!TransParent() || TransParent() == dynamic_cast<RndTransformable*>(Dir())) return true;
    if (mesh.NumBones() == 0 || !mesh.Bones()[0].bone) return false;
    Transform toBone, toMesh;
    FastInvert(mesh.Bones()[0].bone->WorldXfm(), toBone);
    FastInvert(mesh.Bones()[0].offset, toMesh);
    Multiply(WorldXfm(), toBone, place);
    Multiply(place, toMesh, place);
    return true;
}

void CharCuff::DeformMesh(RndMesh& mesh, SyncMeshCB* callback) {
    constexpr float kAtStart = 0.01f;
    Transform place;
    if (!PlaceIn(mesh, place)) return;
    const Tube tube(*this, place);
    bool told = false;
    const auto announce = [&] { // before the first change
        if (!told)
            callback->SyncMesh(&mesh, RndMesh::kSyncPos | RndMesh::kSyncFaces | RndMesh::kSyncKeepPatches);
        told = true;
    };
    for (int i = 0; i < mesh.AllVerts().size(); ++i) {
        const Vector3 from = mesh.AllVerts()[i].pos, to = tube.DrawIn(from);
        if (to == from) continue;
        announce();
        mesh.Verts(i).pos = to;
    }
    if (mOpenEnd) return;
    // Faces that have collapsed onto the first ring go; the last one takes the place of each.
    const auto collapsed = [&](const RndMesh::Face& face) {
        return std::ranges::all_of(std::array{face.v1, face.v2, face.v3}, [&](int vertex) {
            return tube.Height(mesh.AllVerts()[vertex].pos) <= mRings[0].offset + kAtStart;
        });
    };
    for (std::size_t i = 0; i < mesh.AllFaces().size();) {
        if (!collapsed(mesh.AllFaces()[i])) {
            ++i;
            continue;
        }
        announce();
        mesh.Faces()[i] = mesh.Faces().back();
        mesh.Faces().pop_back();
    }
}

// ---- For tools: the rings, what joins them, and the size that counts

void CharCuff::Highlight() {
    constexpr int kSegments = 32;
    const Yrn::Color white(1, 1, 1);
    const Transform& world = WorldXfm();
    const auto point = [&](const Ring& ring, int segment) {
        const float angle = 2 * kPi * segment / kSegments;
        const Vector2 direction(std::cos(angle), std::sin(angle));
        const float out = ring.radius * Eccentricity(direction);
        Vector3 place;
        Multiply({direction.x * out, direction.y * out, ring.offset}, world, place);
        return place;
    };
    for (int i = 0; i < kSegments; ++i) {
        for (int ring = 0; ring < 3; ++ring) {
            const Ring outer{mRings[ring].offset, mOuterRadius};
            UtilDrawLine(point(mRings[ring], i), point(mRings[ring], i + 1), white);
            UtilDrawLine(point(outer, i), point(outer, i + 1), white);
            if (ring > 0) UtilDrawLine(point(mRings[ring - 1], i), point(mRings[ring], i), white);
        }
    }
}

void CharCuff::SyncFields(Record& record, int revision) {
    for (Ring& ring : mRings) record(ring.radius, ring.offset);
    if (record.Loading()) {
        mOuterRadius = mRings[1].radius + 0.5f;
        mOpenEnd = false;
        mEccentricity = 1;
        mCategory = Symbol();
    }
    if (revision > 1) record(mOuterRadius);
    if (revision > 2) record(mOpenEnd);
    if (revision > 3)
        record(mBone);
    else
        mBone = TransParent();
    if (revision > 4) record(mEccentricity);
    if (revision > 5) record(mCategory);
    if (revision > 7) record(mIgnore);
}

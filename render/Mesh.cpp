#include "render/Mesh.h"

#include "core/BSPTree.h"
#include "core/DataUtl.h"
#include "core/Debug.h"
#include "core/MakeString.h"
#include "core/MemMgr.h"
#include "render/Patches.h"
#include "render/Striper.h"
#include "render/Utl.h"

#include <algorithm>
#include <cstring>
#include <memory>

static_assert(sizeof(RndMesh::Vert) == 32);

// ---- The script face. Vertices and faces are the mesh's own, also where it draws another's.

const Messages<RndMesh> RndMesh::kMessages = {
    {"compare_edge_verts", [](RndMesh&) { return 0; }}, // for editors: looks and changes nothing
    {"get_face",
     [](RndMesh& mesh, Args args) {
         const auto i = static_cast<size_t>(args.Int(0));
         if (i >= mesh.OwnFaces().size()) return;
         const Face& face = mesh.OwnFaces()[i];
         args.Store(1, int(face.v1));
         args.Store(2, int(face.v2));
         args.Store(3, int(face.v3));
     }},
    {"set_face",
     [](RndMesh& mesh, Args args) {
         mesh.RestoreMeshData();
         const auto i = static_cast<size_t>(args.Int(0));
         const int v[3] = {args.Int(1), args.Int(2), args.Int(3)};
         const auto exists = [&](int vertex) { return vertex >= 0 && vertex < mesh.mVerts.size(); };
         if (i >= mesh.mFaces.size() || !std::all_of(v, v + 3, exists)) return;
         mesh.mFaces[i].Set(v[0], v[1], v[2]);
         mesh.Sync(kSyncFaces);
     }},
    {"get_vert_pos",
     [](RndMesh& mesh, Args args) {
         const int i = args.Int(0);
         if (i < 0 || i >= mesh.OwnVerts().size()) return;
         const Vert& vertex = mesh.OwnVerts()[i];
         args.Store(1, vertex.pos.x);
         args.Store(2, vertex.pos.y);
         args.Store(3, vertex.pos.z);
     }},
    {"set_vert_pos",
     [](RndMesh& mesh, Args args) {
         Vert* const vertex = mesh.VertToEdit(args);
         if (!vertex) return;
         vertex->pos = Vector3(args.Float(1), args.Float(2), args.Float(3));
         mesh.Sync(kSyncVerts);
     }},
    {"get_vert_uv",
     [](RndMesh& mesh, Args args) {
         const int i = args.Int(0);
         if (i < 0 || i >= mesh.OwnVerts().size()) return;
         args.Store(1, mesh.OwnVerts()[i].uv.x);
         args.Store(2, mesh.OwnVerts()[i].uv.y);
     }},
    {"set_vert_uv",
     [](RndMesh& mesh, Args args) {
         Vert* const vertex = mesh.VertToEdit(args);
         if (!vertex) return;
         vertex->uv.Set(args.Float(1), args.Float(2));
         mesh.Sync(kSyncVerts);
     }},
    {"num_bones", &RndMesh::NumBones},
    {"unitize_normals", [](RndMesh&) { return 0; }}, // they always are
    {"point_collide", &RndMesh::OnPointCollide},
    {"configure_mesh", &RndMesh::OnConfigureMesh},
};

const Properties<RndMesh> RndMesh::kProperties = {
    {"mat", &RndMesh::mMat},
    {"geom_owner", &RndMesh::mGeomOwner, &RndMesh::CheckGeomOwner},
    {"mutable", SyncMutable},
    {"num_verts", &RndMesh::NumVerts, &RndMesh::SetNumVerts},
    {"num_faces", &RndMesh::NumFaces, &RndMesh::SetNumFaces},
    {"volume", &RndMesh::GetVolume, &RndMesh::SetVolume},
    {"bones", &RndMesh::mBones},
    {"keep_mesh_data", [](RndMesh& mesh) { return mesh.mKeepMeshData; },
     [](RndMesh& mesh, const DataNode& value) { mesh.SetKeepMeshData(value.Int() > 0); }},
    {"exclude_from_self_shadow", [](RndMesh&) { return true; }},
};

// The whole mask, or one bit of it: {mesh set (mutable BIT_kMutableVerts) TRUE}.
bool RndMesh::SyncMutable(RndMesh& mesh, DataNode& value, DataArray* path, int index, PropOp op) {
    const int mask = mesh.Mutable(), bit = index < path->Size() ? DataBitMask(path->Node(index)) : ~0;
    if (op == kPropGet) value = bit == ~0 ? mask : int((mask & bit) != 0);
    if (op == kPropSet) mesh.SetMutable(bit == ~0 ? value.Int() : value.Int() ? mask | bit : mask & ~bit);
    return true;
}

bool PropSync(RndBone& bone, DataNode& value, DataArray* path, int index, PropOp op) {
    static const Properties<RndBone> sProperties = {
        {"bone", &RndBone::bone},
        {"offset", &RndBone::offset},
    };
    return sProperties.Sync(bone, value, path, index, op);
}

void RndMesh::CheckGeomOwner() {
    if (!mGeomOwner) mGeomOwner = this;
}

void RndMesh::Print() {
    TheDebug << "   mat: " << SafeName(mMat) << "\n   geomOwner: " << SafeName(mGeomOwner)
             << "\n   mutable: " << Mutable() << "\n   volume: " << GetVolume()
             << "\n   bones: TODO\n   geometry: TODO\n";
}

// ---- Vertices

void RndMesh::VertVector::resize(int count, bool fast) {
    if (count == mCount) return;
    Vert* verts = nullptr;
    if (count > 0) {
        const MemHeapScope heap(MemFindHeap(fast ? "fast" : "main"));
        verts = static_cast<Vert*>(MemAlloc(count * int(sizeof(Vert)), 32));
        const int kept = std::min(count, mCount);
        std::copy_n(mVerts, kept, verts);
        std::uninitialized_default_construct(verts + kept, verts + count);
    }
    MemFree(mVerts);
    mVerts = verts;
    mCount = count;
}

RndMesh::VertVector& RndMesh::VertVector::operator=(const VertVector& other) {
    if (this == &other) return *this;
    resize(other.mCount, true);
    std::copy(other.begin(), other.end(), mVerts);
    return *this;
}

void RndMesh::SetNumVerts(int count) {
    RndMesh* const owner = mGeomOwner;
    owner->RestoreMeshData();
    owner->mVerts.resize(Clamp(0, kMaxVerts, count), true);
    // Faces cannot stay on vertices that are gone.
    std::erase_if(owner->mFaces, [&](const Face& face) {
        return std::max({face.v1, face.v2, face.v3}) >= owner->mVerts.size();
    });
    owner->Sync(kSyncAll);
}

void RndMesh::SetNumFaces(int count) {
    RndMesh* const owner = mGeomOwner;
    owner->RestoreMeshData();
    owner->mFaces.resize(Clamp(0, kMaxFaces, count));
    owner->Sync(kSyncAll);
}

RndMesh::Vert* RndMesh::VertToEdit(Args args) {
    RestoreMeshData();
    const int i = args.Int(0);
    return i >= 0 && i < mVerts.size() ? &mVerts[i] : nullptr;
}

// A flat panel whose type says how far it reaches.
void RndMesh::OnConfigureMesh() {
    if (Type() != "configurable_mesh") {
        TheDebug.Notify(MakeString("Can't configure nonconfigurable mesh %s\n", Name()));
        return;
    }
    RestoreMeshData();
    if (mVerts.size() < 4) return;
    const auto measure = [this](const char* name) {
        const DataNode* const value = Property(name);
        return value ? value->Float() : 0;
    };
    const float left = measure("left"), right = measure("right"), height = measure("height");
    mVerts[0].pos = Vector3(left, 0, height);
    mVerts[1].pos = Vector3(left, 0, 0);
    mVerts[2].pos = Vector3(right, 0, 0);
    mVerts[3].pos = Vector3(right, 0, height);
    Sync(kSyncAll);
}

// ---- Changes

void RndMesh::Sync(int flags) {
    if (mKeepMeshData) flags |= kSyncKeepMeshData;
    // What was given back and not restored has not changed.
    const RndMesh* const owner = mGeomOwner;
    if (owner->mVerts.empty() && !owner->mGivenVerts.empty()) flags &= ~kSyncVerts;
    if (owner->mFaces.empty() && !owner->mGivenFaces.empty()) flags &= ~kSyncFaces;
    OnSync(flags);
}

void RndMesh::OnSync(int flags) {
    if (!OwnsGeometry() || !(flags & kSyncFaces) || flags & kSyncKeepPatches) return;
    mPatches = MakePatches(OwnVerts(), mFaces, flags & kSyncOrderedFaces);
}

void RndMesh::SetKeepMeshData(bool keep) {
    if (keep == mKeepMeshData) return;
    mKeepMeshData = keep;
    RestoreMeshData();
    Sync(kSyncAll);
}

void RndMesh::ReleaseVerts() {
    if (mVerts.empty()) return;
    mGivenVerts = std::move(mVerts);
    mVerts.resize(0, true);
}

void RndMesh::ReleaseFaces() {
    if (mFaces.empty()) return;
    mGivenFaces.clear();
    mGivenFaces.swap(mFaces);
}

void RndMesh::RestoreMeshData() {
    if (mVerts.empty()) mVerts.swap(mGivenVerts);
    if (mFaces.empty()) mFaces.swap(mGivenFaces);
    mGivenVerts.resize(0, true);
    mGivenFaces.clear();
}

// ---- Bones

Transform RndBone::Skin() const {
    Transform skin;
    if (bone) Multiply(offset, bone->WorldXfm(), skin);
    return skin;
}

void RndMesh::SetBone(int i, RndTransformable* bone, bool calcOffset) {
    mBones[i].bone = bone;
    if (!calcOffset || !bone) return;
    Transform toBone;
    Invert(bone->WorldXfm(), toBone);
    Multiply(WorldXfm(), toBone, mBones[i].offset);
}

void AddWeighted(Transform& sum, const Transform& xfm, float weight) {
    sum.m.x += xfm.m.x * weight;
    sum.m.y += xfm.m.y * weight;
    sum.m.z += xfm.m.z * weight;
    sum.v += xfm.v * weight;
}

// A normal stands square to its surface, whatever the scale.
static Vector3 TransformNormal(const Vector3& normal, const Yrn::Matrix3& m) {
    Yrn::Matrix3 inverse;
    FastInvert(m, inverse);
    return {Dot(normal, inverse.x), Dot(normal, inverse.y), Dot(normal, inverse.z)};
}

Vector3 RndMesh::SkinVertex(const Vert& vertex, Vector3* normal) {
    Transform blend = WorldXfm();
    if (!mBones.empty()) {
        blend = {{{}, {}, {}}, {}};
        for (int i = 0; i < std::min(NumBones(), kMaxBones); ++i) {
            const float weight = vertex.color.Weight(i);
            if (weight != 0 && mBones[i].bone) AddWeighted(blend, mBones[i].Skin(), weight);
        }
    }
    if (normal) *normal = TransformNormal(vertex.norm, blend.m);
    Vector3 position;
    Multiply(vertex.pos, blend, position);
    return position;
}

// ---- Strips

void RndMesh::CreateStrip(int firstFace, int numFaces, Striper& striper, STRIPERRESULT& result,
                          bool oneSided) {
    if (numFaces == 0) { // a stored patch may be empty, and then may begin behind the last face
        result = {};
        return;
    }
    striper.Init({&mFaces[firstFace].v1, numFaces, oneSided});
    striper.Compute(result);
    uint32_t end = 0;
    for (uint32_t& length : result.mStripLengths) length = end += length;
}

// ---- Collision

Box RndMesh::LocalBox() const {
    Box box;
    bool first = true;
    for (const Vert& vertex : OwnVerts()) {
        box.GrowToContain(vertex.pos, first);
        first = false;
    }
    return box;
}

void RndMesh::SetVolume(Volume volume) {
    RndMesh& owner = *mGeomOwner;
    owner.mVolume = volume;
    owner.mBspTree.reset();
    if (AllVerts().empty() || AllFaces().empty()) return;
    if (volume == kVolumeBox) owner.MakeBoxTree();
    if (volume == kVolumeBsp) owner.MakeSolidTree();
}

// Inside is what lies behind all six sides.
void RndMesh::MakeBoxTree() {
    const Box box = LocalBox();
    const Vector3 axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    BSPNode* inside = nullptr;
    for (int side = 5; side >= 0; --side) {
        auto* node = new BSPNode;
        Vector3 normal = axes[side % 3];
        if (side >= 3) normal = -normal;
        node->plane.Set(side < 3 ? box.max : box.min, normal);
        node->back = inside;
        inside = node;
    }
    mBspTree.reset(inside);
}

void RndMesh::MakeSolidTree() {
    std::list<BSPFace> faces;
    for (const Face& face : OwnFaces()) {
        const VertVector& verts = OwnVerts();
        faces.emplace_front().Set(verts[face.v1].pos, verts[face.v2].pos, verts[face.v3].pos);
    }
    BSPNode* tree = nullptr;
    const bool built = MakeBSPTree(tree, faces, 0);
    mBspTree.reset(tree);
    if (!built || !CheckBSPTree(tree, LocalBox())) mBspTree.reset();
    if (!mBspTree) mVolume = kVolumeNone;
}

// Every hit cuts the segment short, so the last one is the nearest.
bool RndMesh::CollideFaces(Segment segment, float& distance, Plane& plane) {
    const VertVector& verts = AllVerts();
    if (verts.empty()) return false;
    const auto place = [&](int i) -> Vector3 {
        return mBones.empty() ? Vector3(verts[i].pos) : SkinVertex(verts[i], nullptr);
    };
    bool hit = false;
    distance = 1;
    for (const Face& face : AllFaces()) {
        Triangle triangle;
        triangle.Set(place(face.v1), place(face.v2), place(face.v3));
        float t;
        if (!Intersect(segment, triangle, false, t)) continue;
        Interp(segment.start, segment.end, t, segment.end);
        distance *= t;
        plane.Set(triangle.origin, triangle.normal);
        hit = true;
    }
    return hit;
}

RndDrawable* RndMesh::CollideShowing(const Segment& segment, float& distance, Plane& plane) {
    Segment local = segment;
    if (mBones.empty()) {
        Transform toLocal;
        FastInvert(WorldXfm(), toLocal);
        Multiply(segment.start, toLocal, local.start);
        Multiply(segment.end, toLocal, local.end);
    }
    if (BspTree()) {
        if (!Intersect(local, BspTree(), distance, plane) || distance == 0) return nullptr;
    } else if (GetVolume() != kVolumeTriangles || !CollideFaces(local, distance, plane)) {
        return nullptr;
    }
    if (mBones.empty() || BspTree()) Multiply(plane, WorldXfm(), plane);
    return this;
}

// Whether a point of the world lies in the solid.
bool RndMesh::OnPointCollide(float x, float y, float z) {
    Vector3 local;
    Multiply(WorldXfm(), Vector3(x, y, z), local);
    return BspTree() && Intersect(local, BspTree());
}

int RndMesh::CollidePlane(const Face& face, const Plane& plane) const {
    const VertVector& verts = AllVerts();
    const int inFront =
        (verts[face.v1].pos <= plane) + (verts[face.v2].pos <= plane) + (verts[face.v3].pos <= plane);
    return inFront == 3 ? 1 : inFront == 0 ? -1 : 0;
}

int RndMesh::CollidePlane(const Plane& plane) {
    if (const int side = RndDrawable::CollidePlane(plane)) return side;
    if (GetVolume() != kVolumeTriangles) return 0;
    const std::vector<Face>& faces = AllFaces();
    if (faces.empty() || AllVerts().empty()) return -1;
    Transform toLocal;
    Plane local;
    FastInvert(WorldXfm(), toLocal);
    Multiply(plane, toLocal, local);
    const int side = CollidePlane(faces[0], local);
    const auto agrees = [&](const Face& face) { return CollidePlane(face, local) == side; };
    return side != 0 && std::ranges::all_of(faces, agrees) ? side : 0;
}

// ---- Drawing

void RndMesh::Mats(std::list<RndMat*>& mats, bool) {
    if (!mMat) return;
    mMat->SetShaderOptions(GetDefaultMatShaderOpts(this, mMat));
    mats.push_back(mMat);
}

// Bones may carry the vertices anywhere, so a mesh that has them is never skipped.
void RndMesh::UpdateSphere() {
    if (mBones.empty())
        FitSphere(WorldXfm());
    else
        mSphere.Zero();
}

bool RndMesh::MakeWorldSphere(Sphere& sphere, bool total) {
    if (!total) return PlaceSphere(WorldXfm(), sphere);
    Box box;
    CalcBox(this, box);
    Vector3 center;
    Interp(box.min, box.max, 0.5f, center);
    float farthest = 0;
    for (const Vert& vertex : AllVerts()) {
        Vector3 place;
        Multiply(vertex.pos, WorldXfm(), place);
        farthest = std::max(farthest, DistanceSquared(place, center));
    }
    sphere = {center, std::sqrt(farthest)};
    return true;
}

// ---- Copies

RndMesh::RndMesh() { mGeomOwner = this; }
RndMesh::~RndMesh() = default;

void RndMesh::Replace(Yrn::Object* from, Yrn::Object* to) {
    RndTransformable::Replace(from, to);
    if (from != mGeomOwner.Object()) return;
    auto* const mesh = dynamic_cast<RndMesh*>(to);
    if (!mesh)
        mGeomOwner = this;
    else // one that drew the same geometry is about to own its own
        mGeomOwner = mesh->mGeomOwner.Object() == from ? mesh : mesh->mGeomOwner.Ptr();
}

void RndMesh::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    RndTransformable::Copy(from, type);
    RndDrawable::Copy(from, type);
    const auto* other = dynamic_cast<const RndMesh*>(from);
    if (!other) return;
    mMat = other->mMat;
    mKeepMeshData = other->mKeepMeshData;
    mMutableFlags = other->mMutableFlags | (type == kCopyPartial ? mMutableFlags : 0);
    if (type == kCopyShared || (type == kCopyPartial && !other->OwnsGeometry())) {
        mGeomOwner = other->mGeomOwner;
        mBones = other->mBones;
    } else {
        CopyGeometry(other, type != kCopyPartial);
    }
    Sync(kSyncAll | kSyncKeepPatches);
}

void RndMesh::CopyGeometry(const RndMesh* from, bool setVolume) {
    RndMesh* const owner = from->mGeomOwner;
    mGeomOwner = this;
    if (owner != this) {
        mVerts = owner->AllVerts();
        mFaces = owner->AllFaces();
        mPatches = owner->mPatches;
        mGivenVerts.resize(0, true);
        mGivenFaces.clear();
    }
    if (setVolume) SetVolume(owner->mVolume);
    if (from != this) mBones = from->mBones;
}

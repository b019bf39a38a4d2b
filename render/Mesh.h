#pragma once
// A mesh: triangles over an array of compact vertices, a material, and up to four bones that bend it. Most of
// a scene is drawn with meshes; tracks, text and effects build theirs at run time. Several meshes can draw
// the same geometry: one owns it, the others name it.
//
// Whoever writes into the arrays calls Sync with flags that say what changed. The back end then copies them
// into buffers of its own (render/console/Mesh.h) and gives them back: from then on the arrays of a mesh that
// is neither mutable nor keeps its data read as empty.

#include "core/Geo.h"
#include "core/ObjPtrList.h"
#include "render/Draw.h"
#include "render/Mat.h"
#include "render/Trans.h"

#include <cstdint>
#include <memory>
#include <vector>

class Striper;
struct BSPNode;
struct STRIPERRESULT;

// A unit vector in steps of 1/64.
struct Normal3s8 {
    int8_t x = 0, y = 64, z = 0;

    constexpr Normal3s8() = default;
    constexpr Normal3s8(const Vector3& v) : x(Pack(v.x)), y(Pack(v.y)), z(Pack(v.z)) {}
    constexpr operator Vector3() const { return {x / 64.0f, y / 64.0f, z / 64.0f}; }
    constexpr bool operator==(const Normal3s8&) const = default;

private:
    static constexpr int8_t Pack(float f) { return static_cast<int8_t>(Clamp(-128, 127, Truncate(f * 64))); }
};

// Four channels in steps of 1/65536: a colour, or the weights of a vertex's bones.
struct Color4u16 {
    uint16_t r = 0xFFFF, g = 0xFFFF, b = 0xFFFF, a = 0xFFFF;

    constexpr Color4u16() = default;
    constexpr Color4u16(const Yrn::Color& c) : r(Pack(c.r)), g(Pack(c.g)), b(Pack(c.b)), a(Pack(c.a)) {}
    constexpr operator Yrn::Color() const { return {r / 65536.0f, g / 65536.0f, b / 65536.0f, a / 65536.0f}; }
    constexpr float Weight(int bone) const {
        return (bone == 0 ? r : bone == 1 ? g : bone == 2 ? b : a) / 65536.0f;
    }
    constexpr bool operator==(const Color4u16&) const = default;

private:
    static constexpr uint16_t Pack(float f) {
        return static_cast<uint16_t>(Clamp(0, 0xFFFF, Truncate(f * 65536)));
    }
};

// Moves the vertices that it has a weight for. The offset leads from the mesh's space into the bone's, as
// both stood when the mesh was bound.
struct RndBone {
    ObjPtr<RndTransformable> bone;
    Transform offset;

    explicit RndBone(Yrn::Object* owner) : bone(owner) {}
    // From the mesh's space into the world.
    Transform Skin() const;
};

// For blending the transforms of bones.
void AddWeighted(Transform& sum, const Transform& xfm, float weight);

class RndMesh : public RndDrawable, public RndTransformable {
    OBJECT_CLASS(RndMesh, "Mesh", RndDrawable, RndTransformable);

public:
    static constexpr int kMaxBones = 4;
    static constexpr int kMaxVerts = 0x10000;       // that a face can name
    static constexpr int kMaxFaces = 2 * kMaxVerts; // that can be asked for: those of a closed surface

    struct Vert {
        Vector3Unaligned pos;
        Normal3s8 norm;
        Vector2 uv;
        Color4u16 color; // on a mesh with bones the weights of bone 0 to 3
    };
    struct Face {
        uint16_t v1 = 0, v2 = 0, v3 = 0;

        constexpr Face() = default;
        constexpr Face(int a, int b, int c) { Set(a, b, c); }
        constexpr void Set(int a, int b, int c) {
            v1 = static_cast<uint16_t>(a), v2 = static_cast<uint16_t>(b), v3 = static_cast<uint16_t>(c);
        }
        constexpr bool operator==(const Face&) const = default;
    };

    // One block of exactly as many vertices as there are.
    class VertVector {
    public:
        VertVector() = default;
        VertVector(const VertVector& other) { *this = other; }
        VertVector(VertVector&& other) noexcept { swap(other); }
        ~VertVector() { resize(0, true); }
        VertVector& operator=(const VertVector& other);
        VertVector& operator=(VertVector&& other) noexcept { return swap(other), *this; }

        // New vertices are default ones. The block comes from the heap "fast", else from "main".
        void resize(int count, bool fast);
        void swap(VertVector& other) noexcept {
            std::swap(mVerts, other.mVerts), std::swap(mCount, other.mCount);
        }
        int size() const { return mCount; }
        bool empty() const { return mCount == 0; }
        Vert& operator[](int i) { return mVerts[i]; }
        const Vert& operator[](int i) const { return mVerts[i]; }
        Vert* begin() { return mVerts; }
        Vert* end() { return mVerts + mCount; }
        const Vert* begin() const { return mVerts; }
        const Vert* end() const { return mVerts + mCount; }

    private:
        Vert* mVerts = nullptr;
        int mCount = 0;
    };

    // What segments hit.
    enum Volume : int {
        kVolumeNone,
        kVolumeTriangles, // the faces, one by one
        kVolumeBsp,       // the solid that the faces enclose
        kVolumeBox,       // the vertices' bounding box
    };

    // What changed, or may change later.
    enum SyncFlags {
        kSyncPos = 0x1,
        kSyncNorm = 0x4,
        kSyncColor = 0x8,
        kSyncUV = 0x10,
        kSyncVerts = 0x1F,
        kSyncFaces = 0x20,
        kSyncAll = kSyncVerts | kSyncFaces,
        kSyncKeepPatches = 0x80,   // the patches fit the faces
        kSyncOrderedFaces = 0x100, // faces that stand together use vertices that do
        kSyncKeepMeshData = 0x200, // the arrays are not given back
    };

    RndMesh();
    ~RndMesh() override;

    // The geometry, which is that of its owner.
    VertVector& Verts() { return mGeomOwner->mVerts; }
    const VertVector& Verts() const { return mGeomOwner->mVerts; }
    Vert& Verts(int i) { return Verts()[i]; }
    const Vert& Verts(int i) const { return Verts()[i]; }
    std::vector<Face>& Faces() { return mGeomOwner->mFaces; }
    const std::vector<Face>& Faces() const { return mGeomOwner->mFaces; }
    Face& Faces(int i) { return Faces()[i]; }
    const Face& Faces(int i) const { return Faces()[i]; }
    int NumVerts() const { return Verts().size(); }
    int NumFaces() const { return static_cast<int>(Faces().size()); }
    void SetNumVerts(int count);
    void SetNumFaces(int count);
    void Sync(int flags);

    RndMesh* GeomOwner() const { return mGeomOwner; }
    bool OwnsGeometry() const { return mGeomOwner == this; }
    void SetGeomOwner(RndMesh* owner) { mGeomOwner = owner; }
    void CopyGeometry(const RndMesh* from, bool setVolume);

    // Parts that may change after the first sync; the back end keeps their arrays.
    int Mutable() const { return mGeomOwner->mMutableFlags; }
    void SetMutable(int syncFlags) { mGeomOwner->mMutableFlags = static_cast<uint16_t>(syncFlags); }
    bool KeepMeshData() const { return mKeepMeshData; }
    void SetKeepMeshData(bool keep);

    // For the back end, which has copied the owner's arrays: they read as empty now. A private copy stays. A
    // sync of an array that was given back changes nothing, and RestoreMeshData brings both back for an edit.
    void ReleaseVerts();
    void ReleaseFaces();
    void RestoreMeshData();
    // The owner's, given back or not, for those who only read.
    const VertVector& AllVerts() const { return mGeomOwner->OwnVerts(); }
    const std::vector<Face>& AllFaces() const { return mGeomOwner->OwnFaces(); }

    RndMat* Mat() const { return mMat; }
    void SetMat(RndMat* mat) { mMat = mat; }

    // Bones
    int NumBones() const { return static_cast<int>(mBones.size()); }
    const ObjVector<RndBone>& Bones() const { return mBones; }
    ObjVector<RndBone>& Bones() { return mBones; }
    // With `calcOffset` the vertices stay where they are now.
    void SetBone(int i, RndTransformable* bone, bool calcOffset);
    // The vertex's place in the world, and if wanted its normal there, which is not of length 1.
    Vector3 SkinVertex(const Vert& vertex, Vector3* normal);

    // Runs of faces that are stripped together: how many faces each has.
    const std::vector<uint8_t>& Patches() const { return mPatches; }
    void SetPatches(std::vector<uint8_t> patches) { mPatches = std::move(patches); }
    // Strips over a run of faces; the result's lengths are running totals.
    void CreateStrip(int firstFace, int numFaces, Striper& striper, STRIPERRESULT& result, bool oneSided);

    // Collision
    Volume GetVolume() const { return mGeomOwner->mVolume; }
    void SetVolume(Volume volume);
    const BSPNode* BspTree() const { return mGeomOwner->mBspTree.get(); }
    RndDrawable* CollideShowing(const Segment& segment, float& distance, Plane& plane) override;
    int CollidePlane(const Plane& plane) override;

    void Mats(std::list<RndMat*>& mats, bool forShaders) override;
    void UpdateSphere() override;
    bool MakeWorldSphere(Sphere& sphere, bool total) override;
    void Highlight() override { RndDrawable::Highlight(); }
    // The faces alone: the back end has set material and transforms.
    virtual void DrawFaces() {}

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;
    void Print() override;

protected:
    // Something changed. The back end calls this one first, which sorts the faces into patches.
    virtual void OnSync(int flags);
    // The vertices' part of the record.
    virtual void SaveVertices(BinStream& stream);
    virtual void LoadVertices(BinStream& stream, int revision);

    VertVector mVerts;
    std::vector<Face> mFaces;

private:
    const VertVector& OwnVerts() const { return mVerts.empty() ? mGivenVerts : mVerts; }
    const std::vector<Face>& OwnFaces() const { return mFaces.empty() ? mGivenFaces : mFaces; }

    Box LocalBox() const;
    void MakeBoxTree();
    void MakeSolidTree();
    bool CollideFaces(Segment segment, float& distance, Plane& plane);
    int CollidePlane(const Face& face, const Plane& plane) const;

    void SyncMaterial(Record& record, int revision);
    void LoadOldPlace(Record& record, int revision);
    void SyncShape(Record& record, int revision);
    void SyncFaceList(Record& record, int revision);
    void SyncBones(Record& record, int revision);
    void LoadOldBones(Record& record, int revision);
    bool CacheStrips(BinStream& stream) const;
    void SyncStrips(Record& record);

    Vert* VertToEdit(Args args);
    bool OnPointCollide(float x, float y, float z);
    void OnConfigureMesh();
    static bool SyncMutable(RndMesh& mesh, DataNode& value, DataArray* path, int index, PropOp op);
    void CheckGeomOwner();

    ObjPtr<RndMat> mMat{this};
    std::vector<uint8_t> mPatches;
    ObjOwnerPtr<RndMesh> mGeomOwner{this};
    ObjVector<RndBone> mBones{this};
    uint16_t mMutableFlags = 0;
    bool mKeepMeshData = false;
    Volume mVolume = kVolumeTriangles;
    std::unique_ptr<BSPNode> mBspTree;
    VertVector mGivenVerts; // what the back end gave back
    std::vector<Face> mGivenFaces;
};

bool PropSync(RndBone& bone, DataNode& value, DataArray* path, int index, PropOp op);
BinStream& operator<<(BinStream& stream, const RndBone& bone);
BinStream& operator>>(BinStream& stream, RndBone& bone);

// A mesh's record, through all its revisions. What stands under `if (revision < n)` is only ever read.
#include "render/Mesh.h"

#include "core/BSPTree.h"
#include "core/Record.h"
#include "render/Striper.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr int kMeshRevision = 37;

template <class... T> void SkipEach(Record& record) { (record.Skip<T>(), ...); }

// The machines that wanted positions and normals of four components.
bool FourComponents(BinStream& stream) {
    return stream.Cached() && (stream.GetPlatform() == kPlatformXBox || stream.GetPlatform() == kPlatformPS3);
}

void SyncVert(Record& record, RndMesh::Vert& vertex, int revision, bool fourComponents) {
    Vector3 position = vertex.pos, normal = vertex.norm;
    Yrn::Color color = vertex.color;
    float weights[2] = {};
    const bool ownWeights = revision < 23 && revision != 10;

    record(position);
    if (fourComponents) record.Skip<float>();
    if (ownWeights) record(weights[0], weights[1]);
    record(normal);
    if (fourComponents) record.Skip<float>();
    record(color, vertex.uv);
    if (ownWeights) color.Set(1 - weights[0] - weights[1], weights[0], weights[1], 0);
    if (revision < 11) SkipEach<float, float>(record);
    if (revision >= 29) {
        for (uint16_t bone = 0; bone < RndMesh::kMaxBones; ++bone) {
            uint16_t stored = bone;
            record(stored);
        }
    }
    if (revision >= 30) SkipEach<float, float, float, float>(record);
    if (record.Saving()) return;
    vertex.pos = position;
    vertex.norm = normal;
    vertex.color = color;
}

// As the console holds them, the highest byte first, whatever the stream's order.
template <class T> void WriteAsInMemory(BinStream& stream, const std::vector<T>& numbers) {
    for (const T number : numbers)
        for (int byte = sizeof(T) - 1; byte >= 0; --byte) stream << static_cast<uint8_t>(number >> 8 * byte);
}

} // namespace

static BinStream& operator<<(BinStream& stream, const RndMesh::Face& face) {
    return stream << face.v1 << face.v2 << face.v3;
}
static BinStream& operator>>(BinStream& stream, RndMesh::Face& face) {
    return stream >> face.v1 >> face.v2 >> face.v3;
}
BinStream& operator<<(BinStream& stream, const RndBone& bone) { return stream << bone.bone << bone.offset; }
BinStream& operator>>(BinStream& stream, RndBone& bone) { return stream >> bone.bone >> bone.offset; }

void RndMesh::SyncRecord(Record& record) {
    const int revision = record.Revision(kMeshRevision);
    if (revision >= 26) Yrn::Object::SyncRecord(record);
    RndTransformable::SyncRecord(record);
    RndDrawable::SyncRecord(record);
    if (revision < 15) SkipEach<int, std::vector<String>>(record);
    SyncMaterial(record, revision);
    LoadOldPlace(record, revision);
    SyncShape(record, revision);
    if (revision == 7) record.Skip<bool>();
    if (revision == 9 || revision == 10) record.Skip<int>();
    if (record.Saving())
        SaveVertices(record.Stream());
    else
        LoadVertices(record.Stream(), revision);
    SyncFaceList(record, revision);
    SyncBones(record, revision);
    if (CacheStrips(record.Stream())) SyncStrips(record);
    if (revision >= 1 && revision <= 3) record.Skip<std::vector<std::vector<uint16_t>>>();
    if (revision == 0) SkipEach<bool, int, int, int, int>(record);
    if (revision == 18 && OwnsGeometry()) SetVolume(mVolume);
    if (revision > 35) record(mKeepMeshData);
    bool excludeFromSelfShadow = true;
    if (revision > 36) record(excludeFromSelfShadow);
    if (record.Loading() && !record.Stream().Fail()) Sync(kSyncAll | kSyncKeepPatches);
}

// Old meshes said themselves how they meet the depth buffer. That became a setting of the material.
void RndMesh::SyncMaterial(Record& record, int revision) {
    RndMat::ZMode zMode = RndMat::kZModeNormal;
    if (revision < 20) {
        int test = 0, write = 0;
        record(test, write);
        if (test == 0 || write == 0)
            zMode = RndMat::kZModeDisable;
        else if (test == 1)
            zMode = RndMat::kZModeTransparent;
        else if (write == 7)
            zMode = RndMat::kZModeForce;
    }
    if (revision < 3) record.Skip<int>();
    record(mMat);
    if (revision == 27) {
        String name;
        record(name);
        if (!mMat && !name.empty() && Dir()) mMat = LookupOrCreateMat(name.c_str(), Dir());
    }
    record(mGeomOwner);
    CheckGeomOwner();
    if (revision < 20 && mMat && (zMode == RndMat::kZModeDisable || mMat->mZMode == RndMat::kZModeDisable))
        mMat->SetZMode(zMode);
}

// The parent, the sphere and other things that moved to the bases' records.
void RndMesh::LoadOldPlace(Record& record, int revision) {
    if (revision < 13) record.Skip<String>();
    if (revision < 15) {
        ObjPtr<RndTransformable> parent(this);
        record(parent);
        SetTransParent(parent, false);
        SetTransConstraint(kConstraintParentWorld, nullptr, false);
    }
    if (revision < 14) SkipEach<String, String>(record);
    if (revision < 3) SkipEach<int, int, int>(record);
    if (revision < 15) record(mSphere);
    if (revision >= 5 && revision <= 7) record.Skip<bool>();
    if (revision >= 6 && revision <= 20) SkipEach<String, int>(record);
}

void RndMesh::SyncShape(Record& record, int revision) {
    int mask = mMutableFlags, volume = mVolume;
    if (revision > 15) {
        record(mask);
    } else if (revision >= 12) {
        bool changes = false;
        record(changes);
        mask = changes ? kSyncVerts : 0;
    }
    if (revision > 17) record(volume);
    mMutableFlags = static_cast<uint16_t>(mask);
    mVolume = Volume(volume & 0xFF);
    if (mVolume > kVolumeBox) mVolume = kVolumeTriangles;
    if (revision <= 18) return;
    BSPNode* tree = mBspTree.release();
    record(tree);
    mBspTree.reset(tree);
}

void RndMesh::SaveVertices(BinStream& stream) {
    Record record(stream, Record::kSave);
    stream << OwnVerts().size() << false; // not packed
    for (Vert vertex : OwnVerts()) SyncVert(record, vertex, kMeshRevision, FourComponents(stream));
}

// Vertices in another machine's packed form are passed over: the mesh stays without.
void RndMesh::LoadVertices(BinStream& stream, int revision) {
    Record record(stream, Record::kLoad);
    int count = 0;
    bool packed = false;
    record(count);
    if (revision >= 35) record(packed);
    if (packed) {
        int size = 0, format = 0;
        record(size, format);
        if (size < 0 || count < 0 || int64_t(size) * count > stream.Remaining()) return stream.SetFail();
        return stream.Skip(size * count);
    }

    const bool fourComponents = FourComponents(stream);
    constexpr int kLeastSize = 12 * sizeof(float);
    if (count < 0 || count > kMaxVerts || count > stream.Remaining() / kLeastSize) return stream.SetFail();
    mGivenVerts.resize(0, true);
    mVerts.resize(count, true);
    for (Vert& vertex : mVerts) SyncVert(record, vertex, revision, fourComponents);
}

void RndMesh::SyncFaceList(Record& record, int revision) {
    std::vector<Face> faces = OwnFaces();
    if (revision >= 1) {
        record(faces);
    } else {
        faces.resize(record.Stream().ReadCount(18));
        for (Face& face : faces) {
            record(face);
            record.Skip<Vector3>();
        }
    }
    if (revision >= 5 && revision <= 23) record.Skip<std::vector<std::pair<uint16_t, uint16_t>>>();

    if (revision > 23 || (revision >= 17 && revision <= 21)) {
        record(mPatches);
    } else {
        mPatches.clear();
        for (int i = revision >= 22 ? record.Stream().ReadCount(12) : 0; i > 0; --i) {
            int count = 0;
            record(count);
            SkipEach<std::vector<uint16_t>, std::vector<uint32_t>>(record);
            mPatches.push_back(static_cast<uint8_t>(count));
        }
    }
    if (record.Saving()) return;

    const auto dangles = [&](const Face& face) {
        return std::max({face.v1, face.v2, face.v3}) >= mVerts.size();
    };
    const size_t patched = std::accumulate(mPatches.begin(), mPatches.end(), size_t(0));
    if (patched > faces.size() || (!mVerts.empty() && std::any_of(faces.begin(), faces.end(), dangles)))
        record.Stream().SetFail();
    if (record.Stream().Fail() || mVerts.empty()) {
        faces.clear();
        mPatches.clear();
    }
    mGivenFaces.clear();
    mFaces = std::move(faces);
}

void RndMesh::SyncBones(Record& record, int revision) {
    if (revision > 28)
        record(mBones);
    else if (revision >= 14)
        LoadOldBones(record, revision);
}

// There were always four, and in the oldest records the mesh itself or its parent was the first.
void RndMesh::LoadOldBones(Record& record, int revision) {
    ObjPtr<RndTransformable> first(this);
    record(first);
    mBones.clear();
    if (!first) return;
    mBones.resize(kMaxBones);
    if (revision > 22) {
        mBones[0].bone = first;
        record(mBones[1].bone, mBones[2].bone, mBones[3].bone);
        for (RndBone& bone : mBones) record(bone.offset);
    } else {
        mBones[0].bone = TransConstraint() == kConstraintParentWorld ? TransParent() : this;
        mBones[1].bone = first;
        record(mBones[2].bone, mBones[1].offset, mBones[2].offset);
    }
    if (revision == 23 || revision == 24) {
        for (Vert& vertex : mVerts) {
            Color4u16& w = vertex.color;
            const Color4u16 old = w;
            w.r = static_cast<uint16_t>(0xFFFF - old.r - old.g - old.b);
            w.g = old.r, w.b = old.g, w.a = old.b;
        }
    }
    const auto missing = [](const RndBone& bone) { return !bone.bone; };
    mBones.erase(std::find_if(mBones.begin(), mBones.end(), missing), mBones.end());
}

// One machine's built files held the strips as well.
bool RndMesh::CacheStrips(BinStream& stream) const {
    return stream.Cached() && stream.GetPlatform() == kPlatformPS2 && OwnsGeometry() && !OwnVerts().empty() &&
           !OwnFaces().empty();
}

void RndMesh::SyncStrips(Record& record) {
    BinStream& stream = record.Stream();
    Striper striper;
    int firstFace = 0;
    for (const int count : mPatches) {
        STRIPERRESULT strips;
        if (record.Saving()) {
            RestoreMeshData();
            CreateStrip(firstFace, count, striper, strips, false);
        }
        int numStrips = static_cast<int>(strips.mStripLengths.size()),
            numIndices = static_cast<int>(strips.mStripRuns.size());
        record(numStrips, numIndices);
        const int64_t bytes = int64_t(numStrips) * 4 + int64_t(numIndices) * 2;
        if (record.Loading() && (bytes < 0 || bytes > stream.Remaining())) return stream.SetFail();
        if (record.Loading()) stream.Skip(int(bytes));
        WriteAsInMemory(stream, strips.mStripLengths);
        WriteAsInMemory(stream, strips.mStripRuns);
        firstFace += count;
    }
}

// Meshes: shared geometry, arrays that the back end gives back, patches and strips, bones, collision,
// records.
#include "render/Mesh.h"

#include "core/BSPTree.h"
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "core/Record.h"
#include "render/Group.h"
#include "render/Patches.h"
#include "render/Striper.h"
#include "tests/render/AnimScene.h"

#include <algorithm>
#include <climits>
#include <numeric>

namespace {

// Stands for the back end: copies what it is told to and gives the arrays back.
class DrawnMesh : public RndMesh {
public:
    int mDrawnVerts = 0, mDrawnFaces = 0;

protected:
    void OnSync(int flags) override {
        RndMesh::OnSync(flags);
        const bool keep = flags & kSyncKeepMeshData;
        if (flags & kSyncVerts) {
            mDrawnVerts = mVerts.size();
            if (!keep && !(Mutable() & kSyncVerts)) ReleaseVerts();
        }
        if (flags & kSyncFaces) {
            mDrawnFaces = static_cast<int>(mFaces.size());
            if (!keep && !(Mutable() & kSyncFaces)) ReleaseFaces();
        }
    }
};

void MakeCube(RndMesh& mesh) {
    mesh.Verts().resize(8, true);
    for (int i = 0; i < 8; ++i) mesh.Verts(i).pos = Vector3(i & 1, i >> 1 & 1, i >> 2);
    const int sides[6][4] = {{0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7},
                             {2, 0, 4, 6}, {4, 5, 7, 6}, {0, 2, 3, 1}};
    mesh.Faces().clear();
    for (const auto& side : sides) {
        mesh.Faces().push_back({side[0], side[1], side[2]});
        mesh.Faces().push_back({side[0], side[2], side[3]});
    }
    mesh.Sync(RndMesh::kSyncAll);
}

using Meshes = AnimScene;

TEST_F(Meshes, OneMeshDrawsAnothersGeometry) {
    auto *owner = Add<RndMesh>("owner"), *mesh = Add<RndMesh>("mesh");
    MakeCube(*owner);
    mesh->SetProperty("geom_owner", owner);
    EXPECT_EQ(mesh->Property("num_faces")->Int(), 12);
    const DataArrayPtr bit(Symbol("mutable"), 32);
    mesh->SetProperty(bit, 1);
    EXPECT_EQ(owner->Mutable(), 32);
    EXPECT_EQ(mesh->Property(bit)->Int(), 1);
    delete owner;
    EXPECT_EQ(mesh->GeomOwner(), mesh);
    EXPECT_EQ(mesh->NumVerts(), 0);
}

TEST_F(Meshes, ArraysThatWereGivenBackAreNotLost) {
    auto* mesh = Add<DrawnMesh>("mesh");
    MakeCube(*mesh);
    EXPECT_EQ(mesh->NumVerts(), 0) << "given back";
    mesh->Sync(RndMesh::kSyncVerts); // an animation that found nothing to write
    EXPECT_EQ(mesh->mDrawnVerts, 8);

    DrawnMesh copy;
    copy.Copy(mesh, Yrn::Object::kCopyFull);
    EXPECT_EQ(copy.mDrawnVerts, 8);
    EXPECT_EQ(copy.mDrawnFaces, 12);

    mesh->SetNumFaces(6);
    EXPECT_EQ(mesh->mDrawnFaces, 6);
    EXPECT_EQ(mesh->mDrawnVerts, 8);
    mesh->SetKeepMeshData(true);
    EXPECT_EQ(mesh->NumVerts(), 8);
    mesh->SetNumVerts(0);
    EXPECT_EQ(mesh->mDrawnVerts, 0) << "emptied when asked to";
}

TEST_F(Meshes, GeometryGoesToWhoTakesItsOwnersPlace) {
    auto *owner = Add<RndMesh>("owner"), *heir = Add<RndMesh>("heir"), *mesh = Add<RndMesh>("mesh");
    heir->SetGeomOwner(owner);
    mesh->SetGeomOwner(owner);
    owner->ReplaceRefs(heir);
    EXPECT_EQ(heir->GeomOwner(), heir);
    EXPECT_EQ(mesh->GeomOwner(), heir);
}

TEST_F(Meshes, AnyNumberOfFacesCanBeAskedFor) {
    auto* mesh = Add<RndMesh>("mesh");
    const auto patched = [&] { return std::accumulate(mesh->Patches().begin(), mesh->Patches().end(), 0); };
    mesh->SetProperty("num_faces", INT_MAX); // before there are vertices
    EXPECT_EQ(mesh->NumFaces(), RndMesh::kMaxFaces);
    EXPECT_EQ(patched(), RndMesh::kMaxFaces);
    mesh->SetNumFaces(2100); // more than are regrouped at once
    mesh->SetNumVerts(3);
    EXPECT_EQ(patched(), 2100);
}

TEST(MeshPatches, AreSmallEnoughAndHoldEveryFace) {
    RndMesh::VertVector verts;
    verts.resize(203, true);
    std::vector<RndMesh::Face> faces = {{0, 1, 2}, {1, 2, 3}, {200, 201, 202}};
    EXPECT_EQ(MakePatches(verts, faces, true), (std::vector<uint8_t>{2, 1}));

    verts.resize(76, true);
    faces.assign(1, {0, 1, 2});
    EXPECT_EQ(MakePatches(verts, faces, false).size(), 1u);

    // A grid whose faces come in no order: patches are made of neighbours.
    constexpr int kSide = 20;
    verts.resize(kSide * kSide, true);
    for (int i = 0; i < verts.size(); ++i) verts[i].pos = Vector3(i % kSide, 0, i / kSide);
    faces.clear();
    for (int y = 0; y + 1 < kSide; ++y)
        for (int x = 0; x + 1 < kSide; ++x) {
            const int v = y * kSide + x;
            faces.push_back({v, v + 1, v + kSide});
            faces.push_back({v + 1, v + kSide + 1, v + kSide});
        }
    std::vector<RndMesh::Face> shuffled;
    for (size_t i = 0; i < faces.size(); ++i) shuffled.push_back(faces[i * 241 % faces.size()]);
    const std::vector<uint8_t> patches = MakePatches(verts, shuffled, false);
    EXPECT_EQ(std::accumulate(patches.begin(), patches.end(), size_t(0)), faces.size());
    EXPECT_LT(patches.size(), 12u);
    const auto less = [](const RndMesh::Face& a, const RndMesh::Face& b) {
        return std::tie(a.v1, a.v2, a.v3) < std::tie(b.v1, b.v2, b.v3);
    };
    std::sort(faces.begin(), faces.end(), less);
    std::sort(shuffled.begin(), shuffled.end(), less);
    EXPECT_EQ(shuffled, faces);
}

TEST_F(Meshes, StripsHoldEveryFaceTheRightWayRound) {
    auto* mesh = Add<RndMesh>("cube");
    MakeCube(*mesh);
    Striper striper;
    STRIPERRESULT strips;
    mesh->CreateStrip(0, mesh->NumFaces(), striper, strips, true);
    ASSERT_EQ(strips.mStripLengths.back(), strips.mStripRuns.size()) << "running totals";
    EXPECT_LT(strips.mStripRuns.size(), 24u) << "fewer indices than plain triangles";

    const auto turned = [](RndMesh::Face f) { // the lowest index first
        while (f.v1 > f.v2 || f.v1 > f.v3) f = {f.v2, f.v3, f.v1};
        return std::tuple(f.v1, f.v2, f.v3);
    };
    std::vector<std::tuple<uint16_t, uint16_t, uint16_t>> drawn, wanted;
    uint32_t begin = 0;
    for (const uint32_t end : strips.mStripLengths) {
        for (uint32_t i = begin; i + 2 < end; ++i) {
            const uint16_t* const v = &strips.mStripRuns[i];
            drawn.push_back(
                turned((i - begin) % 2 ? RndMesh::Face(v[1], v[0], v[2]) : RndMesh::Face(v[0], v[1], v[2])));
        }
        begin = end;
    }
    for (const RndMesh::Face& face : mesh->Faces()) wanted.push_back(turned(face));
    std::sort(drawn.begin(), drawn.end());
    std::sort(wanted.begin(), wanted.end());
    EXPECT_EQ(drawn, wanted);
}

TEST_F(Meshes, BonesCarryVertices) {
    auto* mesh = Add<RndMesh>("mesh");
    auto *a = Add<RndTransformable>("a"), *b = Add<RndTransformable>("b");
    mesh->Bones().resize(2);
    mesh->SetBone(0, a, true);
    mesh->SetBone(1, b, true);
    RndMesh::Vert vertex;
    vertex.pos = Vector3(1, 0, 0);
    vertex.color = Yrn::Color(0.5f, 0.5f, 0, 0);
    a->SetLocalPos({0, 0, 4});
    Vector3 normal;
    EXPECT_EQ(mesh->SkinVertex(vertex, &normal), Vector3(1, 0, 2));
    EXPECT_EQ(normal, Vector3(0, 1, 0));
}

TEST_F(Meshes, SegmentsHitTheNearestSurface) {
    auto* mesh = Add<DrawnMesh>("cube"); // without its arrays, as all that are loaded
    MakeCube(*mesh);
    mesh->SetLocalPos({0, 10, 0});
    const Segment through{{0.4f, 0, 0.3f}, {0.4f, 20, 0.3f}}, beside{{2, 0, 0.3f}, {2, 20, 0.3f}};
    const std::pair<RndMesh::Volume, bool> cases[] = {{RndMesh::kVolumeNone, false},
                                                      {RndMesh::kVolumeTriangles, true},
                                                      {RndMesh::kVolumeBsp, true},
                                                      {RndMesh::kVolumeBox, true}};
    for (const auto& [volume, hits] : cases) {
        mesh->SetVolume(volume);
        ASSERT_EQ(mesh->GetVolume(), volume);
        float distance = -1;
        Plane plane;
        EXPECT_EQ(mesh->Collide(through, distance, plane) != nullptr, hits) << volume;
        if (hits) {
            EXPECT_NEAR(distance, 0.5f, 1e-4f) << volume;
            EXPECT_NEAR(plane.Dot({0, 10, 0}), 0, 1e-4f) << volume;
        }
        EXPECT_EQ(mesh->Collide(beside, distance, plane), nullptr) << volume;
    }
    const Plane before({0, 5, 0}, {0, 1, 0}), across({0, 10.5f, 0}, {0, 1, 0});
    mesh->SetVolume(RndMesh::kVolumeTriangles);
    EXPECT_EQ(mesh->CollidePlane(before), 1);
    EXPECT_EQ(mesh->CollidePlane(across), 0);
}

TEST_F(Meshes, AGroupIsHitWhereItsMembersAre) {
    auto *far = Add<RndMesh>("far"), *near = Add<RndMesh>("near"), *hidden = Add<RndMesh>("hidden");
    auto* group = Add<RndGroup>("group");
    for (RndMesh* cube : {far, near, hidden}) {
        MakeCube(*cube);
        cube->SetVolume(RndMesh::kVolumeTriangles);
        group->AddObject(cube);
    }
    far->SetLocalPos({0, 15, 0});
    near->SetLocalPos({0, 10, 0});
    hidden->SetLocalPos({0, 5, 0});
    hidden->SetShowing(false);
    const Segment through{{0.4f, 0, 0.3f}, {0.4f, 20, 0.3f}};
    float distance = 0;
    Plane plane;
    EXPECT_EQ(group->Collide(through, distance, plane), near);
    EXPECT_NEAR(distance, 0.5f, 1e-4f);
    EXPECT_NEAR(plane.Dot({0, 10, 0}), 0, 1e-4f);

    std::list<RndCollision> hits;
    group->CollideList(through, hits);
    ASSERT_EQ(hits.size(), 2u);
    EXPECT_EQ(hits.front().mObject, far) << "as they stand in the group";
    EXPECT_NEAR(hits.front().mDistance, 0.75f, 1e-4f);
    EXPECT_EQ(hits.back().mObject, near);

    for (const auto& [y, side] : {std::pair(2, 1), {12, 0}, {18, -1}})
        EXPECT_EQ(group->CollidePlane(Plane(Vector3(0, y, 0), Vector3(0, 1, 0))), side) << y;
    group->SetShowing(false);
    hits.clear();
    group->CollideList(through, hits);
    EXPECT_TRUE(hits.empty());
}

TEST_F(Meshes, APointOfTheWorldLiesInASolid) {
    auto* mesh = Add<RndMesh>("cube");
    MakeCube(*mesh);
    mesh->SetLocalXfm({Yrn::Matrix3(0, 1, 0, -1, 0, 0, 0, 0, 1), {0, 10, 0}}); // to the left of x = 0
    const std::pair<const char*, int> kPoints[] = {
        {"-0.5 10.5 0.5", 1}, {"0.5 10.5 0.5", 0}, {"-0.5 9.5 0.5", 0}, {"-0.5 10.5 1.5", 0}};
    for (const auto& [point, inside] : kPoints) {
        for (const RndMesh::Volume volume : {RndMesh::kVolumeBox, RndMesh::kVolumeBsp}) {
            mesh->SetVolume(volume);
            EXPECT_EQ(Run(MakeString("{cube point_collide %s}", point)).Int(), inside) << point;
        }
        mesh->SetVolume(RndMesh::kVolumeTriangles);
        EXPECT_EQ(Run(MakeString("{cube point_collide %s}", point)).Int(), 0) << "no solid";
    }
}

TEST_F(Meshes, ScriptsMoveTheirCorners) {
    auto* mesh = Add<DrawnMesh>("cube"); // without its arrays
    MakeCube(*mesh);
    Run("{do {cube set_vert_pos 6 1 2 3} {cube get_vert_pos 6 $x $y $z}"
        " {cube set_vert_uv 6 0.5 0.25} {cube get_vert_uv 6 $u $v}"
        " {cube set_face 0 4 5 6} {cube set_face 1 4 5 8} {cube set_vert_pos 8 1 2 3}"
        " {cube get_face 0 $a $b $c} {cube get_face 99 $a $b $c}}"); // there is no 8
    EXPECT_EQ(mesh->AllVerts().size(), 8);
    EXPECT_EQ(Vector3(mesh->AllVerts()[6].pos), Vector3(1, 2, 3));
    EXPECT_EQ(DataVariable("y").Float(), 2);
    EXPECT_EQ(DataVariable("v").Float(), 0.25f);
    EXPECT_EQ(mesh->AllFaces()[0], RndMesh::Face(4, 5, 6));
    EXPECT_EQ(DataVariable("a").Int(), 4);
    EXPECT_EQ(DataVariable("c").Int(), 6);
    EXPECT_EQ(mesh->AllFaces()[1], RndMesh::Face(0, 5, 4));
}

TEST_F(Meshes, APanelReachesAsFarAsItsTypeSays) {
    auto* mesh = Add<DrawnMesh>("panel");
    mesh->SetNumVerts(4);
    Run("{panel configure_mesh}"); // is of no such type yet
    EXPECT_EQ(Vector3(mesh->AllVerts()[3].pos), Vector3());
    const DataArrayPtr type(DataReadString("(configurable_mesh)", ScriptTrust::kDisc));
    mesh->SetTypeDef(type->Array(0));
    Run("{do {panel set left -3} {panel set right 5} {panel set height 2} {panel configure_mesh}}");
    EXPECT_EQ(Vector3(mesh->AllVerts()[1].pos), Vector3(-3, 0, 0));
    EXPECT_EQ(Vector3(mesh->AllVerts()[3].pos), Vector3(5, 0, 2));
    mesh->SetTypeDef(nullptr);
}

TEST_F(Meshes, SpheresEncloseTheVertices) {
    auto* mesh = Add<RndMesh>("cube");
    MakeCube(*mesh);
    mesh->SetLocalPos({0, 10, 0});
    mesh->UpdateSphere();
    EXPECT_NEAR(mesh->GetSphere().radius, std::sqrt(0.75f), 1e-5f);
    EXPECT_NEAR(mesh->GetSphere().center.y, 0.5f, 1e-5f);
}

// ---- Records

TEST_F(Meshes, ARecordKeepsEverything) {
    auto *mesh = Add<DrawnMesh>("mesh"), *copy = Add<DrawnMesh>("copy");
    auto* bone = Add<RndTransformable>("bone");
    auto* mat = Add<RndMat>("mat");
    mesh->SetMat(mat);
    mesh->Bones().resize(1);
    mesh->SetBone(0, bone, false);
    mesh->Verts().resize(3, true);
    mesh->Verts(1).uv = {0.5f, 2};
    mesh->Verts(2).norm = Vector3(-1, 0, 0);
    mesh->Verts(2).color = Yrn::Color(1, 0.25f, 0, 0);
    mesh->Faces().push_back({0, 1, 2});
    mesh->Sync(RndMesh::kSyncAll);

    MemStream stream(kBigEndian);
    mesh->Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    copy->SetKeepMeshData(true);
    copy->Load(stream);
    ASSERT_FALSE(stream.Fail());
    EXPECT_TRUE(stream.Eof());
    EXPECT_EQ(copy->GeomOwner(), mesh);
    copy->CopyGeometry(mesh, true);
    ASSERT_EQ(copy->NumVerts(), 3);
    EXPECT_EQ(copy->Verts(1).uv, Vector2(0.5f, 2));
    EXPECT_EQ(copy->Verts(2).norm.x, -64);
    EXPECT_EQ(copy->Verts(2).color.r, 0xFFFF);
    EXPECT_EQ(copy->Verts(2).color.g, 0x4000);
    EXPECT_EQ(copy->Faces(0), RndMesh::Face(0, 1, 2));
    EXPECT_EQ(copy->Mat(), mat);
    EXPECT_EQ(copy->Bones()[0].bone, bone);
}

// Built files for one machine end with the strips of each patch.
TEST_F(Meshes, StripsForAnotherMachineArePassedOver) {
    struct BuiltFile : MemStream {
        BuiltFile() : MemStream(kLittleEndian) {}
        bool Cached() const override { return true; }
        Platform GetPlatform() const override { return kPlatformPS2; }
    } stream;
    auto* mesh = Add<RndMesh>("mesh");
    MakeCube(*mesh);
    mesh->Save(stream);
    stream << 77;
    MemStream plain(kLittleEndian);
    mesh->Save(plain);
    EXPECT_GT(stream.Size(), plain.Size() + 12 * 2);

    stream.Seek(0, BinStream::kSeekBegin);
    mesh = Add<RndMesh>("mesh"); // in the other's place
    mesh->Load(stream);
    int next = 0;
    stream >> next;
    EXPECT_EQ(next, 77);
    EXPECT_EQ(mesh->NumFaces(), 12);

    stream.Seek(plain.Size(), BinStream::kSeekBegin);
    stream << 1 << 0x40000000; // a strip of more corners than bytes are left
    stream.Seek(0, BinStream::kSeekBegin);
    mesh->Load(stream);
    EXPECT_TRUE(stream.Fail());
}

// A record as an older tool wrote it.
struct OldRecord {
    MemStream stream{kBigEndian};

    OldRecord(int revision, Yrn::Object& any) {
        stream << revision;
        Record record(stream, Record::kSave);
        if (revision >= 26) any.Yrn::Object::SyncRecord(record);
        RndMesh plain;
        plain.RndTransformable::SyncRecord(record);
        plain.RndDrawable::SyncRecord(record);
    }
    template <class... T> OldRecord& Put(const T&... values) {
        return (void)(stream << ... << values), *this;
    }
    void LoadInto(RndMesh& mesh) {
        stream.Seek(0, BinStream::kSeekBegin);
        mesh.Load(stream);
    }
};

TEST_F(Meshes, OldRecordsStillLoad) {
    auto* bone = Add<RndTransformable>("bone");
    auto* parent = Add<RndTransformable>("parent");
    const Transform xfm;
    const Vector3 position(1, 2, 3), up(0, 0, 1);
    const Vector2 uv(0.5f, 0.5f);
    const Yrn::Color color(1, 1, 1, 1);

    // 14: the parent stands in the record, vertices have two weights, and the mesh's parent is its first
    // bone.
    auto* mesh = Add<RndMesh>("old");
    OldRecord old(14, *mesh);
    old.Put(0, 0).Put(1, 1).Put("", "").Put("parent").Put(Sphere({0, 0, 0}, 9)); // names, z mode, mat, owner
    old.Put("", 0).Put(true);                                                    // 6 to 20; vertices change
    old.Put(1).Put(position, 0.25f, 0.5f, up, color, uv);
    old.Put(0).Put(0); // no faces, no pairs
    old.Put("bone").Put("").Put(xfm, xfm);
    old.LoadInto(*mesh);
    EXPECT_FALSE(old.stream.Fail());
    EXPECT_TRUE(old.stream.Eof());
    EXPECT_EQ(mesh->TransParent(), parent);
    EXPECT_EQ(mesh->Mutable(), RndMesh::kSyncVerts);
    EXPECT_EQ(mesh->GetSphere().radius, 9);
    ASSERT_EQ(mesh->NumVerts(), 1);
    EXPECT_EQ(Vector3(mesh->Verts(0).pos), position);
    EXPECT_EQ(mesh->Verts(0).color.g, 0x4000);
    EXPECT_EQ(mesh->Verts(0).color.b, 0x8000);
    ASSERT_EQ(mesh->NumBones(), 2);
    EXPECT_EQ(mesh->Bones()[0].bone, parent);
    EXPECT_EQ(mesh->Bones()[1].bone, bone);

    // 24: weights of bones 1 to 3 alone.
    mesh = Add<RndMesh>("newer");
    OldRecord newer(24, *mesh);
    newer.Put("", "", 0, 1, false); // mat, owner, mutable, volume, no tree
    newer.Put(1).Put(position, up, Yrn::Color(1000 / 65536.0f, 2000 / 65536.0f, 3000 / 65536.0f, 0), uv);
    newer.Put(0, 0).Put("bone", "", "", "").Put(xfm, xfm, xfm, xfm);
    newer.LoadInto(*mesh);
    EXPECT_FALSE(newer.stream.Fail());
    EXPECT_TRUE(newer.stream.Eof());
    const Color4u16& weights = mesh->Verts(0).color;
    EXPECT_EQ(std::vector({weights.r, weights.g, weights.b, weights.a}),
              (std::vector<uint16_t>{59535, 1000, 2000, 3000}));
    EXPECT_EQ(mesh->NumBones(), 1);
}

TEST_F(Meshes, DamagedRecordsFail) {
    struct Case {
        const char* what;
        int verts, packedSize, index, patch;
        bool sound;
    };
    const Case cases[] = {
        {"sound", 3, 0, 2, 1, true},
        {"a face without its vertex", 3, 0, 3, 1, false},
        {"a patch without its faces", 3, 0, 2, 2, false},
        {"packed for another machine", 1, 40, 2, 1, true},
        {"packed backwards", 1, -40, 2, 1, false},
        {"more vertices than bytes", 60000, 0, 2, 1, false},
    };
    for (const Case& c : cases) {
        RndMesh mesh;
        OldRecord record(37, mesh);
        record.Put("", "", 0, 1, false).Put(c.verts, c.packedSize != 0);
        if (c.packedSize) {
            record.Put(c.packedSize, 1);
            for (int i = 0; i < c.packedSize; ++i) record.Put(uint8_t(0xEE));
        } else {
            for (int i = 0; i < std::min(c.verts, 3); ++i) {
                record.Put(Vector3(), Vector3(), Yrn::Color(), Vector2());
                for (uint16_t bone = 0; bone < 4; ++bone) record.Put(bone);
                record.Put(Vector4());
            }
        }
        record.Put(1, uint16_t(0), uint16_t(1), uint16_t(c.index)).Put(1, uint8_t(c.patch));
        record.Put(0, false, true);
        record.LoadInto(mesh);
        EXPECT_EQ(!record.stream.Fail(), c.sound) << c.what;
        EXPECT_EQ(mesh.NumFaces(), c.sound && !c.packedSize) << c.what;
    }
}

} // namespace

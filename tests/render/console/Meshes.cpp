// Meshes as the graphics processor keeps them.
#include "tests/render/console/StageTest.h"

#include "render/MultiMesh.h"
#include "render/console/Skin.h"

namespace {

struct MeshTest : StageTest {
    MeshTest() {
        cam = AddCam();
        mat = Add<RndMat>("mat");
        mat->mUseEnviron = false;
    }
    bool Shows(RndDrawable* drawable, int x = kMiddleX, int y = kMiddleY) {
        const RndBitmap picture = Draw([&] {
            cam->Select();
            drawable->Draw();
        });
        return At(picture, x, y).r > 200;
    }

    RndCam* cam;
    RndMat* mat;
};

} // namespace

// Its arrays go when the buffers are made. What changes afterwards must not take the buffers along.
TEST_F(MeshTest, StayWhenTheirArraysAreReleased) {
    RndMesh* const mesh = AddSquare("mesh", 2, {}, mat);
    mesh->SetMutable(0);
    mesh->Sync(RndMesh::kSyncAll);
    EXPECT_EQ(mesh->NumVerts(), 0);
    EXPECT_TRUE(Shows(mesh));
    mesh->Sync(RndMesh::kSyncAll);
    EXPECT_TRUE(Shows(mesh));
    auto* copy = Add<RndMesh>("copy");
    copy->Copy(mesh, Yrn::Object::kCopyFull);
    delete mesh;
    EXPECT_TRUE(Shows(copy));
    copy->SetNumVerts(0);
    EXPECT_FALSE(Shows(copy));
}

TEST_F(MeshTest, DrawAnothersGeometryInTheirOwnPlace) {
    RndMesh* const owner = AddSquare("owner", 2, {0, 0, 50}, mat);
    RndMesh* const mesh = AddSquare("mesh", 2, {}, mat);
    mesh->SetGeomOwner(owner);
    mesh->Sync(RndMesh::kSyncAll);
    mesh->SetSphere({});
    EXPECT_TRUE(Shows(mesh));
}

// More corners than a primitive can count.
TEST_F(MeshTest, HaveAsManyFacesAsTheyLike) {
    RndMesh* const mesh = AddSquare("mesh", 2, {}, mat);
    constexpr int kFaces = 30000;
    mesh->SetNumFaces(kFaces);
    mesh->Faces(0).Set(0, 0, 0);
    mesh->Faces(1).Set(0, 0, 0);
    mesh->Faces(kFaces - 2).Set(0, 3, 2);
    mesh->Faces(kFaces - 1).Set(0, 2, 1);
    mesh->Sync(RndMesh::kSyncAll);
    EXPECT_TRUE(Shows(mesh));
}

TEST_F(MeshTest, BonesBendThem) {
    RndMesh* const mesh = AddSquare("mesh", 2, {}, mat);
    mesh->Bones().resize(2);
    RndTransformable* bones[2];
    for (int i = 0; i < 2; ++i) {
        bones[i] = Add<RndTransformable>(i ? "right" : "left");
        mesh->SetBone(i, bones[i], true);
    }
    for (int i = 0; i < 4; ++i) {
        const float right = mesh->Verts(i).uv.x;
        mesh->Verts(i).color = Yrn::Color(1 - right, right, 0, 0);
    }
    mesh->Sync(RndMesh::kSyncAll);
    EXPECT_FALSE(Shows(mesh, kMiddleX + 68));
    bones[1]->SetLocalPos({2, 0, 0}); // the right side moves along
    EXPECT_TRUE(Shows(mesh, kMiddleX + 68));
    EXPECT_TRUE(Shows(mesh, kMiddleX - 20));
}

TEST(Skin, WeighsTheBones) {
    Transform bones[4];
    for (int i = 0; i < 4; ++i) bones[i].v = Vector3(float(i + 1), 0, 0);
    const VPosNrm vertex = {{10, 0, 0}, {0, 64, 0, 0}};
    struct Case {
        int bones;
        float weights[4];
        float x;
    };
    // Of two bones the second's weight decides.
    for (const Case& c : {Case{2, {0.25f, 0.75f}, 11.75f}, Case{2, {0.5f, 0.25f}, 11.25f},
                          Case{3, {0.5f, 0.25f, 0.25f}, 11.75f}, Case{4, {0, 0, 0.5f, 0.5f}, 13.5f}}) {
        uint16_t weights[4];
        for (int i = 0; i < 4; ++i) weights[i] = uint16_t(c.weights[i] * 65536);
        VPosNrm out;
        SkinVertices(&vertex, 1, weights, bones, c.bones, &out);
        EXPECT_NEAR(out.mPosition[0], c.x, 1e-3f);
        EXPECT_NEAR(out.mNormal[1], 64, 1);
    }
}

TEST_F(MeshTest, InstancesStandWhereTheyAreTold) {
    RndMesh* const mesh = AddSquare("mesh", 1, {0, 0, 50}, mat);
    auto* multi = Add<RndMultiMesh>("multi");
    multi->SetMesh(mesh);
    for (const float x : {-4.f, 4.f}) multi->Instances().emplace_back(Transform({}, {x, 0, 0}));
    EXPECT_TRUE(Shows(multi, kMiddleX - 137));
    EXPECT_TRUE(Shows(multi, kMiddleX + 137));
    EXPECT_FALSE(Shows(multi));
}

// Each shell is a little larger, and none of them is lost when the camera is turned.
TEST_F(MeshTest, FurStandsOut) {
    auto* fur = Add<RndFur>("fur");
    fur->mLayers = 10;
    fur->mThickness = 50;
    mat->mFur = fur;
    RndMesh* const mesh = AddSquare("mesh", 2, {}, mat);
    Transform side({0, 1, 0, -1, 0, 0, 0, 0, 1}, {10, 0, 0});
    Transform turned({0, 1, 0, -1, 0, 0, 0, 0, 1}, {});
    EXPECT_TRUE(Shows(mesh, kMiddleX, kMiddleY - 55));
    mesh->SetLocalXfm(turned);
    cam->SetLocalXfm(side);
    EXPECT_TRUE(Shows(mesh, kMiddleX, kMiddleY - 55));
    fur->mLayers = 0;
    EXPECT_FALSE(Shows(mesh, kMiddleX, kMiddleY - 55));
}

TEST_F(MeshTest, FurGrowsFromWhereTheBonesHaveTakenIt) {
    auto* fur = Add<RndFur>("fur");
    fur->mThickness = 50;
    mat->mFur = fur;
    RndMesh* const mesh = AddSquare("mesh", 2, {}, mat);
    auto* bone = Add<RndTransformable>("bone");
    mesh->Bones().resize(2);
    for (const int i : {0, 1}) mesh->SetBone(i, bone, true);
    for (RndMesh::Vert& vertex : mesh->Verts()) vertex.color = Yrn::Color(0.5f, 0.5f, 0, 0);
    mesh->Sync(RndMesh::kSyncAll);
    mesh->UpdateSphere();
    bone->SetLocalPos({0, 0, 30});
    cam->SetLocalPos({0, -10, 30});
    EXPECT_TRUE(Shows(mesh, kMiddleX, kMiddleY + 55));
}

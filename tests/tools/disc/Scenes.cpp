// Scenes as text: what they can say, and that no mistake in them passes in silence.
#include "core/DirLoader.h"
#include "render/Anim.h"
#include "render/Group.h"
#include "render/Lit.h"
#include "render/Mesh.h"
#include "render/Rnd.h"
#include "tests/TempFolder.h"
#include "tests/render/AnimScene.h"
#include "tools/disc/Disc.h"
#include "tools/disc/Faults.h"

namespace {

class Scenes : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        ObjectDir::Init();
        renderer.PreInit();
        AddSceneWords();
        DirLoader::SetCacheMode(true);
    }
    std::vector<std::string> Build(const std::string& text) {
        folder.Write("a/b.scene", text);
        const FaultList faults("a/b.scene");
        kSceneBuilder.mBuild("a/b.scene");
        return faults.Lines();
    }

    TempFolder folder;
    Rnd renderer;
};

TEST_F(Scenes, SettingsReachTheObjects) {
    ASSERT_EQ(Build("(RndDir b) (Mesh ball (mat gold) (scale 2) (turn 0 0 90) (at 1 2 3))"
                    "(Mat gold (color \"FF0033\") (blend kBlendAdd)) (Light lamp (type kProjected))"
                    "(Cam cam (screen_rect 0.1 0.2 0.3 0.4))"),
              std::vector<std::string>());
    const std::unique_ptr<ObjectDir> scene(DirLoader::LoadObjects(FilePath("a/b.tolv")));
    ASSERT_TRUE(scene);
    RndMesh* const ball = scene->TryFind<RndMesh>("ball");
    ExpectNear(ball->LocalXfm().v, {1, 2, 3});
    ExpectNear(ball->LocalXfm().m.x, {0, 2, 0});
    EXPECT_EQ(ball->Mat()->GetColor(), Yrn::Color(1, 0, 0.2f));
    EXPECT_EQ(ball->Mat()->mBlend, RndMat::kBlendAdd);
    EXPECT_EQ(scene->TryFind<RndLight>("lamp")->GetType(), RndLight::kProjected);
    const DataArrayPtr width(Symbol("screen_rect"), Symbol("w"));
    EXPECT_EQ(scene->FindObject("cam")->Property(width)->Float(), 0.3f);
}

TEST_F(Scenes, FiguresHaveTheSameBonesOnBothSides) {
    ASSERT_EQ(Build("(RndDir b {bone chest (at 0 0 50) (frame up)}"
                    "   {bone R-hand chest (at 9 0 50) (frame right) (both)} {strand tail chest (path (0 0 "
                    "50) (0 0 45) (0 0 41))})"
                    "(Mesh R-arm {box (size 10 1 1) (at 5 0 50)} {skin (blend 2) chest R-hand} {other_side})"
                    "(Mesh R-glove {box (at 9 2 50)} {hang R-hand} {other_side})"),
              std::vector<std::string>());
    const std::unique_ptr<ObjectDir> scene(DirLoader::LoadObjects(FilePath("a/b.tolv")));
    const auto bone = [&](const char* name) { return scene->TryFind<RndTransformable>(name); };
    ExpectNear(bone("bone_L-hand.mesh")->WorldXfm().v, {-9, 0, 50});
    ExpectNear(bone("bone_L-hand.mesh")->WorldXfm().m.x, {-1, 0, 0});
    ExpectNear(bone("bone_tail2.mesh")->WorldXfm().m.y, {0, 0, -1});

    // A vertex goes with the bone that it is nearest to, and the left arm with the left hand.
    auto* const arm = scene->TryFind<RndMesh>("L-arm");
    bone("bone_L-hand.mesh")->SetLocalPos({0, 0, 30});
    for (const RndMesh::Vert& vertex : arm->Verts()) {
        const bool atHand = vertex.pos.x < -7;
        EXPECT_NEAR(arm->SkinVertex(vertex, nullptr).x, atHand ? -30 + vertex.pos.x + 9 : vertex.pos.x,
                    0.01f);
    }
    const RndMesh* const glove = scene->TryFind<RndMesh>("L-glove");
    EXPECT_EQ(glove->TransParent(), bone("bone_L-hand.mesh"));
}

std::vector<RndMesh*> MeshesOf(ObjectDir& scene, const char* group) {
    std::vector<RndMesh*> meshes;
    for (Yrn::Object* const object : scene.Find<RndGroup>(group)->Objects())
        meshes.push_back(dynamic_cast<RndMesh*>(object));
    return meshes;
}

// How far triangles' middles lie at most from an arm's skin, 2 from its bones: from the origin to the elbow
// and on to the hand.
float FarthestOff(RndMesh& skin, const Vector3& elbow, const Vector3& hand) {
    float farthest = 0;
    for (const RndMesh::Face& face : skin.Faces()) {
        Vector3 middle;
        for (const int corner : {face.v1, face.v2, face.v3})
            middle += skin.SkinVertex(skin.Verts(corner), nullptr) * (1 / 3.0f);
        const auto distance = [&](const Vector3& from, const Vector3& to) {
            const Vector3 way = to - from;
            const Vector3 offset = middle - from;
            const Vector3 foot = from + way * Clamp(0, 1, Dot(offset, way) / LengthSquared(way));
            return Distance(middle, foot);
        };
        farthest = std::max(farthest, std::abs(std::min(distance({}, elbow), distance(elbow, hand)) - 2));
    }
    return farthest;
}

TEST_F(Scenes, AnArmThatIsDrawnFromAfarStillBendsAtItsElbow) {
    ASSERT_EQ(
        Build("(RndDir b {bone shoulder (frame flat)} {bone elbow shoulder (at 20 0 0) (frame flat)})"
              "(Mat cloth)"
              "(Mesh arm (mat cloth) {loft (sides 24) (steps 8) (smooth 80) (rings (0 0 0 4) (20 0 0 4) "
              "(40 0 0 4))}"
              "   {skin (blend 4) shoulder elbow})"
              "(Trans last {with b {levels (near.grp) (far.grp 0.2 0)}})"),
        std::vector<std::string>());
    const std::unique_ptr<ObjectDir> scene(DirLoader::LoadObjects(FilePath("a/b.tolv")));
    RndMesh &near = *MeshesOf(*scene, "near.grp")[0], &far = *MeshesOf(*scene, "far.grp")[0];
    EXPECT_LT(far.NumFaces(), near.NumFaces() / 3);

    auto* const elbow = scene->Find<RndTransformable>("bone_elbow.mesh");
    elbow->SetLocalXfm({{0, 1, 0, -1, 0, 0, 0, 0, 1}, {20, 0, 0}});
    const Vector3 hand(20, 20, 0);
    EXPECT_LT(FarthestOff(far, elbow->WorldXfm().v, hand),
              FarthestOff(near, elbow->WorldXfm().v, hand) + 0.4f);
}

TEST_F(Scenes, FromAfarMeshesOfAllColoursAreDrawnAsOne) {
    ASSERT_EQ(Build("(RndDir b {bone head (frame flat)} {bone eye head (at 0 0 50) (frame flat)})"
                    "(Mat red (color \"FF0000\")) (Mat blue (color \"0000FF\") (specular_rgb \"FFFFFF\"))"
                    "(Mesh face (mat red) {sphere (size 9 9 9)} {hang head})"
                    "(Mesh eye (mat blue) {sphere (size 1 1 1) (at 0 0 50)} {hang eye})"
                    "(Mesh hair (mat red) {box (size 9 0.05 0.05) (at 0 0 90)} {hang head})"
                    "(Mesh inside (mat red) {box} {hang head}) (Group shadow {fill objects inside})"
                    "(Trans last {with b {levels (near.grp) (middle.grp 0.02 0) (far.grp 0.2 2)}})"),
              std::vector<std::string>());
    const std::unique_ptr<ObjectDir> scene(DirLoader::LoadObjects(FilePath("a/b.tolv")));
    EXPECT_EQ(MeshesOf(*scene, "near.grp").size(), 3u);
    EXPECT_EQ(MeshesOf(*scene, "middle.grp").size(), 2u); // the eye shines, and moves
    ASSERT_EQ(MeshesOf(*scene, "far.grp").size(), 1u);

    RndMesh& far = *MeshesOf(*scene, "far.grp")[0];
    EXPECT_EQ(far.TransParent(), scene->Find<RndTransformable>("bone_head.mesh"));
    RndBitmap colors;
    far.Mat()->DiffuseTex()->LockBitmap(colors, RndTex::kLockRead);
    for (const RndMesh::Vert& vertex : far.Verts()) {
        uint8_t red, green, blue, alpha;
        colors.PixelColor(int(vertex.uv.x * float(colors.Width())), int(vertex.uv.y * float(colors.Height())),
                          red, green, blue, alpha);
        EXPECT_EQ(std::pair(int(red), int(blue)), vertex.pos.z > 40 ? std::pair(0, 255) : std::pair(255, 0));
        EXPECT_LT(vertex.pos.z, 60); // a hair is too thin
    }
}

TEST_F(Scenes, RulesMoveVerticesAndTheirNormals) {
    ASSERT_EQ(Build("(RndDir b) (Mesh slope {plane (size 2 2 0)} {bend ($x $y $z) {+= $z $x}})"
                    "(MeshAnim rise {drive slope} {bend_keys 10 5 ($x $y $z $frame) {+= $z $frame}})"),
              std::vector<std::string>());
    const std::unique_ptr<ObjectDir> scene(DirLoader::LoadObjects(FilePath("a/b.tolv")));
    const RndMesh::Vert& vertex = scene->TryFind<RndMesh>("slope")->Verts(0);
    EXPECT_EQ(vertex.pos.z, vertex.pos.x);
    ExpectNear(vertex.norm, {-45 / 64.0f, 0, 45 / 64.0f});
    scene->TryFind<RndAnimatable>("rise")->SetFrame(7, 1);
    EXPECT_FLOAT_EQ(vertex.pos.z, vertex.pos.x + 7);
}

TEST_F(Scenes, MistakesAreNamedWithTheirLine) {
    const std::pair<const char*, const char*> kCases[] = {
        {"(Mash m)", "unknown class Mash"},
        {"(Mesh gold)", "two objects called gold"},
        {"(Mesh m (colour 1))", "m has no property colour"},
        {"(Mesh m {gold set shine 1})", "gold has no property shine"},
        {"(Mesh m ((local_xfm w) 1))", "no such part of local_xfm"},
        {"(Mesh m (local_xfm 1))", "has parts"},
        {"(Mesh m (mat silver))", "no object silver"},
        {"(Mesh m (trans_parent gold))", "cannot be the Mat gold"},
        {"(Mat m (blend kBlendSoftly))", "kBlendSoftly is none"},
        {"(Mat m (blend 2.0))", "whole number"},
        {"(Mat m (color \"FFGG00\"))", "no colour"},
        {"(Mesh m (type grand))", "no type grand"},
        {"(Mesh m {cube})", "no object or command cube"},
        {"(Mesh m {$this dance})", "doesn't handle dance"},
        {"(Mesh m {box (sice 1 1 1)})", "no sice"},
        {"(Mat m {box})", "belongs in a Mesh"},
        {"(Mesh m {draw_card 120})", "begins with 2 arguments"},
        {"(Mesh m {draw_shape (0 9) (9 0)})", "three corners"},
        {"(Environ e {$this add_light sun})", "no object sun"},
        {"(PropAnim a {keys float (gold shine) (0 1)})", "no such property"},
        {"(PropAnim a {keys color (gold color) ease (0 1 1 1)})", "step or are linear"},
        {"(PropAnim a {keys vector (gold color) (0 1 1 1)})", "belong together"},
        {"(RndDir d {$this override_proxy \"nowhere.tolv\"})", "nowhere"},
        {"(Mesh m (at 1 2 3)", "nothing closes this ("},
        {"(Mesh m (at 1 2 3)))\n(Mat m)", "this ) closes nothing"},
        {"(Mesh m {box (at 1 2 3})", "this } closes the ( of line 3"},
    };
    for (const auto& [entry, words] : kCases) {
        const std::vector<std::string> faults = Build(std::string("(RndDir b)\n(Mat gold)\n") + entry);
        ASSERT_FALSE(faults.empty()) << entry;
        EXPECT_TRUE(faults[0].starts_with("a/b.scene:3: ")) << faults[0];
        EXPECT_NE(faults[0].find(words), std::string::npos) << faults[0];
    }
}

} // namespace

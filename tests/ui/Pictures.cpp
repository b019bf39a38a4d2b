// Components that show other files: pictures, and whole scenes.
#include "tests/TempFolder.h"
#include "tests/ui/Interface.h"

#include "core/DirLoader.h"
#include "render/Mat.h"
#include "render/Tex.h"
#include "ui/UIPicture.h"
#include "ui/UIProxy.h"

namespace {

class Pictures : public Interface {
protected:
    void SetUp() override {
        Interface::SetUp();
        RndTex::RegisterLoaders();
        for (const int side : {8, 16}) {
            RndBitmap bitmap;
            bitmap.Create(side, side, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
            bitmap.SaveBmp((std::to_string(side) + ".bmp").c_str());
        }
        folder.Write("damaged.bmp", "BM and no more");
        mesh = Make<RndMesh>("mesh");
        mesh->SetMat(Make<RndMat>("mat"));
        picture = Make<UIPicture>("picture");
        Run("{picture set mesh mesh}");
    }

    // The side of the picture that shows after so many frames, or 0.
    int ShownAfter(int frames) {
        while (frames-- > 0) Frame(), picture->Poll();
        return mesh->Showing() ? mesh->Mat()->DiffuseTex()->Width() : 0;
    }

    TempFolder folder;
    RndMesh* mesh;
    UIPicture* picture;
};

TEST_F(Pictures, ShowOnceLoadedAndNothingInPlaceOfWhatIsNone) {
    const std::pair<const char*, int> kFiles[] = {{"8.bmp", 8},       {"", 0},      {"16.bmp", 16},
                                                  {"missing.bmp", 0}, {"8.bmp", 8}, {"damaged.bmp", 0}};
    for (const auto& [file, side] : kFiles) {
        picture->SetTex(FilePath(file));
        EXPECT_EQ(ShownAfter(0), 0) << file;
        EXPECT_EQ(ShownAfter(5), side) << file;
        EXPECT_FALSE(picture->ChangePending()) << file;
    }
}

class HalfASecond : public RndAnimatable {
    OBJECT_CLASS(HalfASecond, "HalfASecond", RndAnimatable);

public:
    HalfASecond() { SetRate(kRateUI); }
    float EndFrame() override { return 15; }
};
const Messages<HalfASecond> HalfASecond::kMessages = {};
const Properties<HalfASecond> HalfASecond::kProperties = {};

TEST_F(Pictures, ChangeBetweenTheirAnimations) {
    RndAnimatable *const in = Make<HalfASecond>("in"), *const out = Make<HalfASecond>("out");
    picture->SetInAnim(in);
    picture->SetOutAnim(out);
    picture->SetTex(FilePath("missing.bmp"));
    ShownAfter(5);
    EXPECT_FALSE(out->IsAnimating()) << "there is nothing to bring on";

    picture->SetTex(FilePath("8.bmp"));
    EXPECT_EQ(ShownAfter(5), 8);
    EXPECT_TRUE(out->IsAnimating());
    ShownAfter(40);

    picture->SetTex(FilePath("missing.bmp"));
    picture->SetTex(FilePath("16.bmp"));
    EXPECT_EQ(ShownAfter(20), 8) << "the old one is still going";
    EXPECT_EQ(ShownAfter(20), 16);

    picture->SetTex(FilePath("8.bmp")); // the new one is still coming, and turns round
    const float frame = out->GetFrame();
    EXPECT_EQ(ShownAfter(3), 16);
    EXPECT_LT(out->GetFrame(), frame);
    delete out;
    EXPECT_EQ(ShownAfter(2), 8);
}

class Proxies : public Interface {
protected:
    void SetUp() override {
        Interface::SetUp();
        TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
        Yrn::Object::Register<RndDir>();
        RndDir scene;
        scene.SetName("scene", &scene);
        auto* const mesh = new RndMesh;
        mesh->SetName("main.mesh", &scene);
        mesh->SetNumVerts(3);
        mesh->Verts(1).pos = Vector3(1, 0, 0);
        mesh->Verts(2).pos = Vector3(0, 0, 1);
        mesh->SetNumFaces(1);
        mesh->Faces(0).Set(0, 1, 2);
        scene.SyncObjects();
        DirLoader::SaveObjects("piece.tolv", &scene);
        scene.DeleteObjects();
    }
    static RndDir* SceneOf(UIProxy* proxy) {
        return dynamic_cast<RndDir*>(proxy->Send(Message("proxy_dir")).GetObj());
    }

    TempFolder folder;
};

TEST_F(Proxies, ShareTheirSceneUnlessTheirTypeSaysOtherwise) {
    RndDir* const shared = SceneOf(Make<UIProxy>("first", "(file 'piece.tolv')"));
    ASSERT_NE(shared, nullptr);
    EXPECT_EQ(SceneOf(Make<UIProxy>("second", "(file 'piece.tolv')")), shared);
    RndDir* const own = SceneOf(Make<UIProxy>("third", "(file 'piece.tolv') (share 0)"));
    EXPECT_TRUE(own && own != shared);

    UIProxy* const empty = Make<UIProxy>("empty", "(file 'piece.tolv' 0)");
    EXPECT_EQ(SceneOf(empty), nullptr);
    Run("{empty set_proxy_dir 'piece.tolv' 0}");
    for (int i = 0; i < 5; ++i) Frame(), empty->Poll();
    EXPECT_NE(SceneOf(empty), nullptr);
}

TEST_F(Proxies, CarryTheirSceneAlongWhenTheyMove) {
    UIProxy* const proxy = Make<UIProxy>(
        "proxy", "(file 'piece.tolv') (sync_on_move 1) (main_trans 'main.mesh') (sync_dir {++ $syncs})");
    Run("{set $syncs 0}");
    for (const float x : {0, 0, 5, 5}) {
        proxy->SetLocalPos({x, 0, 0});
        proxy->Poll();
        EXPECT_EQ(SceneOf(proxy)->Find<RndMesh>("main.mesh")->WorldXfm().v.x, x);
    }
    EXPECT_EQ(Run("$syncs").Int(), 2);
    EXPECT_EQ(SceneOf(proxy)->WorldXfm().v.x, 0);
    float distance = 0;
    Plane plane;
    EXPECT_EQ(proxy->Collide({{5.2f, -1, 0.2f}, {5.2f, 1, 0.2f}}, distance, plane), proxy);
    EXPECT_EQ(proxy->Collide({{0.2f, -1, 0.2f}, {0.2f, 1, 0.2f}}, distance, plane), nullptr);
}

} // namespace

// Scene objects that need the renderer: further passes, flares, texture renderers and post-processors.
#include "core/Msg.h"
#include "render/Flare.h"
#include "render/Graph.h"
#include "render/Part.h"
#include "render/PostProc.h"
#include "render/TexRenderer.h"
#include "render/Utl.h"
#include "tests/render/console/StageTest.h"

namespace {

class SceneTest : public StageTest {
protected:
    RndMat* AddFlatMat(const char* name, const Yrn::Color& color) {
        auto* mat = Add<RndMat>(name);
        mat->MakeWhite();
        mat->SetColor(color);
        return mat;
    }
    // Of a red square at the origin.
    RndTexRenderer* AddRenderer() {
        auto* tex = Add<RndTex>("tex");
        tex->SetBitmap(32, 32, 32, RndTex::kRendered, false, nullptr);
        auto* renderer = Add<RndTexRenderer>("renderer");
        renderer->SetOutputTexture(tex);
        renderer->SetDraw(AddSquare("square", 2, {}, AddFlatMat("red", {1, 0, 0})));
        return renderer;
    }

    RndCam* cam = AddCam();
};

TEST_F(SceneTest, PassesInACircleEnd) {
    RndMat *a = AddFlatMat("a", {0, 1, 0}), *b = AddFlatMat("b", {0, 1, 0});
    a->mNextPass = b;
    b->mNextPass = a;
    RndMesh* const square = AddSquare("square", 2, {}, a);
    const RndBitmap picture = Draw([&] {
        cam->Select();
        square->Draw();
        TheRnd->DrawRect({0, 0, 100, 100}, {1, 1, 1}, a, nullptr, nullptr);
    });
    ExpectColor(At(picture, kMiddleX, kMiddleY), 0, 255, 0);
    ExpectColor(At(picture, 50, 50), 0, 255, 0);
}

TEST_F(SceneTest, TexturesShareLimitedRoom) {
    const auto addLarge = [&](int number) {
        auto* tex = Add<RndTex>(std::to_string(number).c_str());
        tex->SetBitmap(2048, 2048, 32, RndTex::kRendered, false, nullptr);
        return tex;
    };
    RndTex* const first = addLarge(0);
    for (int i = 1; i < 16; ++i) addLarge(i);
    EXPECT_EQ(addLarge(16)->Width(), 0);
    delete first;
    EXPECT_EQ(addLarge(17)->Width(), 2048);
}

TEST_F(SceneTest, AFlareFadesInWithAnyMaterial) {
    RndMat* const mat = AddFlatMat("mat", {1, 1, 1});
    mat->SetZMode(RndMat::kZModeDisable);
    for (const bool prelit : {false, true}) {
        mat->mPrelit = prelit;
        auto* flare = Add<RndFlare>(prelit ? "prelit" : "plain");
        flare->SetMat(mat);
        flare->SetPointTest(false);
        flare->SetSteps(2);
        const RndBitmap picture = Draw([&] {
            cam->Select();
            for (const float y : {0.f, -20.f, 0.f}) { // behind the camera it goes out
                flare->SetLocalPos({0, y, 0});
                flare->Draw();
            }
        });
        ExpectColor(At(picture, kMiddleX, kMiddleY), 128, 128, 128);
        EXPECT_EQ(mat->GetColor().r, 1);
    }
}

TEST_F(SceneTest, AFlareStandsAtItsPlaceInAPartOfTheScreen) {
    auto* flare = Add<RndFlare>("flare");
    flare->SetMat(AddFlatMat("mat", {1, 1, 1}));
    flare->SetPointTest(false);
    cam->SetScreenRect({0.5f, 0, 0.5f, 1});
    const RndBitmap picture = Draw([&] {
        cam->Select();
        flare->Draw();
    });
    ExpectColor(At(picture, kMiddleX * 3 / 2, kMiddleY), 255, 255, 255);
}

// From where a particle is; a streak is as long as its way, whatever its size.
TEST_F(SceneTest, ParticlesStretchAlongTheirWay) {
    auto* const sparks = Add<RndParticleSys>("sparks");
    sparks->SetPool(1, RndParticleSys::kPlain);
    sparks->SetProperty("mat", DataNode(AddFlatMat("mat", {1, 1, 1})));
    sparks->mEmitRate = {0, 0};
    sparks->mStartSize = {1, 1};
    sparks->mSpeed = {0.5f, 0.5f};
    sparks->mPitch = {kPi / 2, kPi / 2}; // straight up
    sparks->SetProperty("velocity_align", 1);
    sparks->ExplicitParticles(1, true);
    struct Case {
        bool stretch, perspective, constantArea;
        float height, width;
    };
    for (const Case& each : {Case{false, false, false, 1, 1},
                             {true, false, false, 3, 1},
                             {true, false, true, 3, 0.33f},
                             {true, true, false, 4, 1},
                             {false, true, false, 1, 1}}) {
        sparks->SetProperty("stretch_with_velocity", each.stretch);
        sparks->SetProperty("stretch_scale", 2.0f);
        sparks->SetProperty("perspective", each.perspective);
        sparks->SetProperty("constant_area", each.constantArea);
        const RndBitmap picture = Draw([&] {
            cam->Select();
            sparks->Draw();
        });
        const auto lit = [&](float x, float z) {
            return At(picture, kMiddleX + int(34 * x), kMiddleY - int(46 * z)).g > 128;
        };
        SCOPED_TRACE(each.height);
        for (const float side : {-0.5f, 0.5f}) {
            EXPECT_TRUE(lit(side * (each.width - 0.15f), 0.5f));
            EXPECT_FALSE(lit(side * (each.width + 0.15f), 0.5f));
        }
        EXPECT_TRUE(lit(0, 0.1f));
        EXPECT_FALSE(lit(0, -0.1f));
        EXPECT_TRUE(lit(0, each.height - 0.1f));
        EXPECT_FALSE(lit(0, each.height + 0.1f));
    }
}

TEST_F(SceneTest, MarksStandInTheWorld) {
    const RndBitmap picture = Draw([&] {
        cam->Select();
        for (float radius = 0.01f; radius < 0.1f; radius += 0.01f)
            RndGraph::GetOneFrame()->AddSphere({2, 0, 0}, radius, {0, 1, 0}, 16);
        TheRnd->EndWorld();
        TheRnd->DefaultCam()->Select();
    });
    ExpectColor(At(picture, kMiddleX + 68, kMiddleY), 0, 255, 0);
    ExpectColor(At(picture, kMiddleX, kMiddleY), 0, 0, 0);
}

// Thin lines, looked for around points of the plane that the camera faces.
TEST_F(SceneTest, ShapesAreOutlinedWhereTheyAre) {
    static constexpr Yrn::Color kYellow(1, 1, 0);
    struct Case {
        const char* name;
        void (*draw)();
        std::vector<Vector2> drawn, clear;
    };
    const Case cases[] = {
        {"a turned box",
         [] {
             const Transform turned(Yrn::Matrix3(0, 0, 1, 0, 1, 0, -1, 0, 0), {1, 0, 0});
             UtilDrawBox(turned, Box({-1, 0, -2}, {1, 0.01f, 2}), kYellow, false);
         },
         {{-1, 0}, {3, 0.5f}, {0, 1}, {2, -1}},
         {{1, 0}, {1, 2}}},
        {"a sphere",
         [] {
             UtilDrawSphere({1, 0, 0}, 2, kYellow, 32);
         },
         {{3, 0}, {1, 2}, {2.41f, 1.41f}, {2, 0}},
         {{2, 1}, {-2, 0}}},
        {"a capsule",
         [] {
             const Transform stretched(Yrn::Matrix3(5, 0, 0, 0, 5, 0, 0, 0, 5), {}); // which changes nothing
             UtilDrawCigar(stretched, 1, -1, 3, kYellow, 32);
         },
         {{1, 1}, {1, -1}, {4, 0}, {-2, 0}},
         {{1, 0.5f}, {4.5f, 0}, {-2.5f, 0}}},
        {"axes",
         [] {
             UtilDrawAxes({{}, {-1, 0, 0}}, 2, {0, 0, 0});
         },
         {{0, 0}, {-1, 1}},
         {{-2, 0}, {-1, -1}, {2, 0}}},
        {"a sphere and a word, later",
         [] {
             RndGraph::GetOneFrame()->AddSphere({}, 2, kYellow, 32);
             RndGraph::GetOneFrame()->AddString("here", {kMiddleX, kMiddleY - 138}, kYellow);
             TheRnd->EndWorld();
         },
         {{2, 0}, {0, 2}, {0.3f, 2.8f}},
         {{1, 1}, {-1, 2.8f}}},
    };
    for (const Case& c : cases) {
        const RndBitmap picture = Draw([&] {
            cam->Select();
            c.draw();
        });
        const auto marked = [&](const Vector2& point) {
            const float width = float(picture.Width()), height = float(picture.Height());
            const int x = int(width / 2 + width / 608 * 34.2f * point.x),
                      y = int(height / 2 - height / 10 * point.y);
            for (int i = 0; i < 81; ++i) {
                const GXColor color = picture.Pixel(x + i % 9 - 4, y + i / 9 - 4);
                if (color.r + color.g + color.b > 100) return true;
            }
            return false;
        };
        for (const Vector2& at : c.drawn) EXPECT_TRUE(marked(at)) << c.name << ": " << at.x << " " << at.y;
        for (const Vector2& at : c.clear) EXPECT_FALSE(marked(at)) << c.name << ": " << at.x << " " << at.y;
    }
}

TEST_F(SceneTest, ATextureRendererPaintsItsWholeTextureBeforeTheObject) {
    struct Backed : RndTexRenderer {
        void DrawBefore() override { TheRnd->DrawRect({0, 0, 32, 32}, {0, 0, 1}, nullptr, nullptr, nullptr); }
    } backed;
    backed.Copy(AddRenderer(), Yrn::Object::kCopyPartial);
    RndMat* const shown = AddFlatMat("shown", {1, 1, 1});
    shown->SetDiffuseTex(backed.OutputTexture());
    const RndBitmap picture = Draw([&] {
        backed.Draw();
        TheRnd->DrawRect({200, 200, 100, 100}, {1, 1, 1}, shown, nullptr, nullptr);
    });
    ExpectColor(At(picture, 250, 250), 255, 0, 0);
    ExpectColor(At(picture, 296, 296), 0, 0, 255);
    ExpectColor(At(picture, 10, 10), 0, 0, 0);
}

TEST_F(SceneTest, ASurfaceIsLockedWithTheBitsThatItHas) {
    auto* tex = Add<RndTex>("tex");
    tex->SetBitmap(16, 16, 32, RndTex::kDeviceTexture, false, nullptr);
    RndBitmap view;
    tex->LockBitmap(view, RndTex::kLockWrite);
    EXPECT_EQ(view.Bpp(), 16);
    tex->UnlockBitmap();
}

TEST_F(SceneTest, ATextureShowsWhatItsShotSees) {
    struct Shot : RndCamShot {
        void PlaceCamera(RndCam& cam) override { cam.SetLocalPos({mX, -5, 0}); }
        float mX = 0;
    } shot;
    RndTexRenderer* const renderer = AddRenderer();
    RndMat* const shown = AddFlatMat("shown", {1, 1, 1});
    shown->SetDiffuseTex(renderer->OutputTexture());
    for (const float x : {0.f, 50.f}) {
        shot.mX = x;
        renderer->SetCamShot(&shot);
        const RndBitmap picture = Draw([&] {
            renderer->Draw();
            TheRnd->DrawRect({200, 200, 100, 100}, {1, 1, 1}, shown, nullptr, nullptr);
        });
        EXPECT_EQ(At(picture, 250, 250).r > 200, x == 0);
    }
}

TEST_F(SceneTest, ACameraLentToATextureGoesOnWithThePicture) {
    RndTexRenderer* const renderer = AddRenderer();
    renderer->SetProperty("camera", cam);
    const RndBitmap picture = Draw([&] {
        cam->Select();
        renderer->Draw();
        renderer->GetDraw()->Draw();
    });
    ExpectColor(At(picture, kMiddleX, kMiddleY), 255, 0, 0);
}

TEST_F(SceneTest, PostProcessorsHearOfAWorldThatTheyMiss) {
    struct Listener : PostProcessor {
        void BeginWorld() override { mLog += "begin "; }
        void EndWorld() override { mLog += "end "; }
        void SkipWorld() override { mLog += "skip "; }
        void DoPost() override { mLog += "post "; }
        std::string mLog;
    } listener;
    TheRnd->RegisterPostProcessor(&listener);
    for (int frame = 0; frame < 2; ++frame) {
        Draw([] {});
        TheRnd->Send(Message("toggle_all_postprocs"));
    }
    TheRnd->UnregisterPostProcessor(&listener);
    EXPECT_EQ(listener.mLog, "begin end post skip ");
}

} // namespace

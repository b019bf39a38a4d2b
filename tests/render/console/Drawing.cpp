// What materials, lights and cameras make of a mesh.
#include "tests/render/console/StageTest.h"

#include "core/MakeString.h"
#include "platform/GXState.h"
#include "render/Dir.h"
#include "render/Flare.h"
#include "render/ScreenMask.h"
#include "render/console/WarmUp.h"

// A square of (0.5, 0.25, 1) with half alpha over (0.4, 0.4, 0.4).
TEST_F(StageTest, MaterialsBlendWithThePicture) {
    struct Case {
        RndMat::Blend blend;
        int r, g, b;
    };
    constexpr Case kCases[] = {
        {RndMat::kBlendDest, 102, 102, 102},        {RndMat::kBlendSrc, 128, 64, 255},
        {RndMat::kBlendAdd, 230, 166, 255},         {RndMat::kBlendSrcAlpha, 115, 83, 179},
        {RndMat::kBlendSrcAlphaAdd, 166, 134, 230}, {RndMat::kBlendSubtract, 0, 38, 0},
        {RndMat::kBlendMultiply, 51, 26, 102},      {RndMat::kBlendPreMultAlpha, 115, 83, 179},
    };
    RndCam* const cam = AddCam();
    auto* mat = Add<RndMat>("mat");
    mat->mUseEnviron = false;
    mat->SetColor({0.5f, 0.25f, 1});
    mat->SetAlpha(0.5f);
    RndMesh* const square = AddSquare("square", 4, {}, mat);
    for (const Case& c : kCases) {
        SCOPED_TRACE(int(c.blend));
        mat->SetBlend(c.blend);
        const RndBitmap picture = Draw([&] {
            TheRnd->DrawRect({0, 0, 608, 456}, {0.4f, 0.4f, 0.4f}, nullptr, nullptr, nullptr);
            cam->Select();
            square->Draw();
        });
        ExpectColor(At(picture, kMiddleX, kMiddleY), c.r, c.g, c.b);
        ExpectColor(At(picture, 20, 20), 102, 102, 102);
    }
}

TEST_F(StageTest, TexturesStandUprightAndLightFallsOnThem) {
    RndCam* const cam = AddCam();
    auto* env = Add<RndEnviron>("env");
    auto* light = Add<RndLight>("light");
    light->SetLightType(RndLight::kDirectional); // along y, as the camera looks
    light->SetColor({1, 0.5f, 0.5f});
    env->AddLight(light);
    auto* tex = Add<RndTex>("tex");
    RndBitmap bitmap;
    bitmap.Create(16, 16, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int y = 0; y < 16; ++y)
        for (int x = 0; x < 16; ++x) bitmap.SetPixelColor(x, y, x < 8 ? 255 : 0, 255, y < 8 ? 255 : 0, 255);
    tex->SetBitmap(bitmap, "square_norm", false);
    auto* mat = Add<RndMat>("mat");
    mat->SetDiffuseTex(tex);
    RndMesh* const square = AddSquare("square", 4, {}, mat);
    const RndBitmap picture = Draw([&] {
        cam->Select();
        env->Select(nullptr);
        square->Draw();
    });
    ExpectColor(At(picture, kMiddleX - 45, kMiddleY - 45), 255, 128, 128);
    ExpectColor(At(picture, kMiddleX + 45, kMiddleY - 45), 0, 128, 128);
    ExpectColor(At(picture, kMiddleX - 45, kMiddleY + 45), 255, 128, 0);
}

// A picture of the surroundings: red to the left, green to the right, and darker below. What is looked up is
// where the surface turns, as seen from in front or from above.
TEST_F(StageTest, SurroundingsAreMirrored) {
    RndCam* const cam = AddCam();
    auto* tex = Add<RndTex>("tex");
    RndBitmap bitmap;
    bitmap.Create(32, 32, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 32; ++x) {
            const int bright = y < 16 ? 255 : 128;
            bitmap.SetPixelColor(x, y, x < 16 ? bright : 0, x < 16 ? 0 : bright, 0, 255);
        }
    tex->SetBitmap(bitmap, "room_norm", false);
    auto* mat = Add<RndMat>("mat");
    mat->mUseEnviron = false;
    mat->SetDiffuseTex(tex);
    RndMesh* const square = AddSquare("square", 4, {}, mat);
    struct Case {
        float right, up;
        int r, g;
    };
    constexpr Case kCases[] = {
        {-0.5f, 0.5f, 255, 0}, {0.5f, 0.5f, 0, 255}, {-0.5f, -0.5f, 128, 0}, {0.5f, -0.5f, 0, 128}};
    for (const bool above : {false, true}) {
        mat->SetTexGen(above ? RndMat::kTexGenEnviron : RndMat::kTexGenSphere);
        for (const Case& c : kCases) {
            SCOPED_TRACE(testing::Message() << above << " " << c.right << " " << c.up);
            for (RndMesh::Vert& vert : square->Verts())
                vert.norm = above ? Vector3(c.right, c.up, 0.7f) : Vector3(c.right, -0.7f, c.up);
            square->Sync(RndMesh::kSyncAll);
            const RndBitmap picture = Draw([&] {
                cam->Select();
                square->Draw();
            });
            ExpectColor(At(picture, kMiddleX, kMiddleY), c.r, c.g, 0);
        }
    }
}

// From x = -2 to 2, whatever it falls on: the left half is red, the right one green.
TEST_F(StageTest, AThrownPictureStaysWhereItIs) {
    RndCam* const cam = AddCam();
    auto* tex = Add<RndTex>("tex");
    RndBitmap bitmap;
    bitmap.Create(16, 16, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int y = 0; y < 16; ++y)
        for (int x = 0; x < 16; ++x)
            bitmap.SetPixelColor(x, y, x < 8 ? 255 : 0, x < 8 ? 0 : 255, y < 8 ? 255 : 0, 255);
    tex->SetBitmap(bitmap, "slide_norm", false);
    auto* mat = Add<RndMat>("mat");
    mat->mUseEnviron = false;
    mat->SetDiffuseTex(tex);
    mat->SetTexGen(RndMat::kTexGenProjected);
    mat->SetTexXfm({{4, 0, 0, 0, 4, 0, 0, 0, 4}, {-2, 0, 2}});
    RndMesh* const square = AddSquare("square", 3, {}, mat);
    for (const float x : {-0.4f, 0.0f, 0.4f}) {
        SCOPED_TRACE(x);
        square->SetLocalPos({x, 0, x});
        const RndBitmap picture = Draw([&] {
            cam->Select();
            square->Draw();
        });
        ExpectColor(At(picture, kMiddleX - 8, kMiddleY - 8), 255, 0, 255);
        ExpectColor(At(picture, kMiddleX + 8, kMiddleY - 8), 0, 255, 255);
        ExpectColor(At(picture, kMiddleX - 8, kMiddleY + 8), 255, 0, 0);
    }
}

// Orthographic cameras once drew what is far over what is near.
TEST_F(StageTest, NearThingsCoverFarOnes) {
    RndCam* const cam = AddCam();
    RndMat* mats[2];
    for (int i = 0; i < 2; ++i) {
        mats[i] = Add<RndMat>(i ? "blue" : "red");
        mats[i]->mUseEnviron = false;
        mats[i]->SetColor(i ? Yrn::Color(0, 0, 1) : Yrn::Color(1, 0, 0));
    }
    RndMesh* const near = AddSquare("near", 1, {}, mats[0]);
    RndMesh* const far = AddSquare("far", 1, {0, 3, 0}, mats[1]);
    for (const float fov : {0.6f, 0.f}) {
        SCOPED_TRACE(fov);
        cam->SetFrustum(1, 20, fov);
        const RndBitmap picture = Draw([&] {
            cam->Select();
            near->Draw();
            far->Draw();
        });
        ExpectColor(At(picture, kMiddleX, kMiddleY), 255, 0, 0);
    }
}

// In their own colour, whatever material was used last.
TEST_F(StageTest, LinesLieInTheWorld) {
    RndCam* const cam = AddCam();
    RndMesh* const square = AddSquare("square", 1, {3, 0, 0}, Add<RndMat>("mat"));
    const RndBitmap picture = Draw([&] {
        cam->Select();
        square->Draw();
        for (int i = -20; i < 20; ++i)
            TheRnd->DrawLine({-1, 0, i / 100.f}, {1, 0, i / 100.f}, {0, 1, 0}, true);
    });
    ExpectColor(At(picture, kMiddleX, kMiddleY), 0, 255, 0);
    ExpectColor(At(picture, kMiddleX + 50, kMiddleY), 0, 0, 0);
}

TEST_F(StageTest, ASceneThatIsWarmedUpNeedsNoNewShader) {
    auto* scene = Add<RndDir>("scene");
    auto* env = Add<RndEnviron>("env");
    for (const char* name : {"a", "b", "c", "d", "e"}) env->AddLight(Add<RndLight>(name));
    scene->SetProperty("environ", env);
    auto* mat = Yrn::Object::New<RndMat>();
    mat->SetName("mat", scene);
    mat->mIntensify = mat->mAlphaCut = true;
    RndMesh* const square = AddSquare("square", 2, {}, mat);
    RndCam* const cam = AddCam();
    const auto addFlat = [&](auto* object, const char* name) {
        auto* flat = Yrn::Object::New<RndMat>();
        flat->SetName(MakeString("%s.mat", name), scene);
        flat->MakeWhite();
        flat->mAlphaCut = true;
        object->SetName(name, scene);
        object->SetProperty("mat", flat);
        return object;
    };
    RndFlare* const flare = addFlat(Yrn::Object::New<RndFlare>(), "flare");
    RndScreenMask* const mask = addFlat(Yrn::Object::New<RndScreenMask>(), "mask");
    flare->SetPointTest(false);
    Draw([] {});

    const int cold = gx::ProgramCount();
    ExpectColor(At(Draw([&] { WarmUp(*scene); }), 304, 228), 0, 0, 0);
    const int warm = gx::ProgramCount();
    EXPECT_GT(warm, cold);
    Draw([&] {
        cam->Select();
        env->Select(nullptr);
        square->Draw();
        flare->Draw();
        mask->Draw();
    });
    EXPECT_EQ(gx::ProgramCount(), warm);
}

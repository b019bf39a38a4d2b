// Which lights shine, and what a material takes of its environment.
#include "tests/render/console/StageTest.h"

#include "core/MakeString.h"
#include "platform/GXTypes.h"
#include "render/Flare.h"
#include "render/console/Env.h"

namespace {

struct LightTest : StageTest {
    LightTest() {
        cam = AddCam();
        env = Add<RndEnviron>("env");
        mat = Add<RndMat>("mat");
        square = AddSquare("square", 4, {}, mat);
    }
    RndLight* AddLight(RndLight::Type type) {
        auto* light = Add<RndLight>(MakeString("%s_%d", env->Name(), env->Lights().size()));
        light->SetLightType(type);
        light->SetLocalPos({0, -5, 0});
        light->SetRange(1000);
        env->AddLight(light);
        return light;
    }
    GXColor Middle() {
        const RndBitmap picture = Draw([this] {
            cam->Select();
            env->Select(nullptr);
            square->Draw();
        });
        return At(picture, kMiddleX, kMiddleY);
    }

    RndCam* cam;
    RndEnviron* env;
    RndMat* mat;
    RndMesh* square;
};

} // namespace

TEST_F(LightTest, TheFirstThatFitShine) {
    struct Case {
        int points, directions, projected;
        bool shiny;
        unsigned diffuse, specular;
    };
    constexpr Case kCases[] = {
        {2, 3, 0, false, 0b11, 0},    // no directions beside points
        {0, 3, 0, false, 0b111, 0},   //
        {10, 0, 0, false, 0xFF, 0},   //
        {10, 0, 0, true, 0x0F, 0xF0}, // half of them for highlights
        {0, 1, 4, false, 0b1111, 0},  // three projected ones at most
        {0, 0, 0, false, 0, 0},       //
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        env = Add<RndEnviron>(MakeString("env%d", int(&c - kCases)));
        for (int i = 0; i < c.points; ++i) AddLight(RndLight::kPoint);
        for (int i = 0; i < c.directions; ++i) AddLight(RndLight::kDirectional);
        for (int i = 0; i < c.projected; ++i) AddLight(RndLight::kProjected);
        mat->mSpecularRGB = c.shiny ? Yrn::Color(1, 1, 1, 20) : Yrn::Color(0, 0, 0, 20);
        mat->MarkColor();
        Middle();
        auto* const wii = static_cast<WiiEnviron*>(env);
        wii->Select(nullptr); // the shiny one has asked for pairs
        EXPECT_EQ(wii->DiffuseLightMask(), c.diffuse);
        EXPECT_EQ(wii->SpecularLightMask(), c.specular);
    }
}

// The second light moves into the slot that the first had, and the other way round.
TEST_F(LightTest, AHiddenOneLeavesNoHighlight) {
    env->AmbientColor() = {0, 0, 0};
    mat->SetColor({0, 0, 0});
    mat->mSpecularRGB = {1, 1, 1, 2};
    RndLight *const red = AddLight(RndLight::kDirectional), *const green = AddLight(RndLight::kDirectional);
    red->SetColor({1, 0, 0});
    green->SetColor({0, 1, 0});
    Middle(); // asks for pairs
    red->SetShowing(false);
    ExpectColor(Middle(), 0, 64, 0);
    red->SetShowing(true);
    green->SetShowing(false);
    ExpectColor(Middle(), 64, 0, 0);
}

// It is brightest half-way between the light and the camera, for the mesh as a whole.
TEST_F(LightTest, APointsHighlightDependsOnWhereTheMeshStands) {
    env->AmbientColor() = {0, 0, 0};
    mat->SetColor({0, 0, 0});
    mat->mSpecularRGB = {1, 1, 1, 2};
    square->UpdateSphere();
    RndLight* const light = AddLight(RndLight::kPoint);
    light->SetColor({0, 0, 1});
    Middle(); // asks for pairs
    const auto square2 = [](float x) { return x * x; };
    for (const float x : {0.f, 5.f, -20.f}) {
        light->SetLocalPos({x, -5, 0});
        const float angle = std::atan(std::abs(x) / 5);
        ExpectColor(Middle(), 0, 0, int(64 * square2(std::cos(angle / 2))));
    }
    light->SetLocalPos({0, -5, 0});
    const auto setScale = [](float scale) {
        DataArrayPtr(DataNode(Symbol("set_global_specular_intensity_scale")), DataNode(scale))->Execute();
    };
    setScale(0.5f);
    ExpectColor(Middle(), 0, 0, 128);
    setScale(0.25f);
}

TEST_F(LightTest, AFurtherPassHasItsHighlights) {
    mat->SetColor({0, 0, 0});
    auto* gloss = Add<RndMat>("gloss");
    gloss->SetColor({0, 0, 0});
    gloss->SetZMode(RndMat::kZModeDecal);
    gloss->mSpecularRGB = {1, 1, 1, 2};
    mat->mNextPass = gloss;
    AddLight(RndLight::kDirectional)->SetColor({0, 0, 1});
    Middle(); // asks for pairs
    ExpectColor(Middle(), 0, 0, 64);
}

// The same material in two environments: the second must not keep the first one's light.
TEST_F(LightTest, ItFallsAnewInAnotherEnvironment) {
    auto* other = Add<RndEnviron>("other");
    env->AmbientColor() = {1, 0, 0};
    other->AmbientColor() = {0, 1, 0};
    RndMesh* const beside = AddSquare("beside", 2, {4, 0, 0}, mat);
    const RndBitmap picture = Draw([&] {
        cam->Select();
        env->Select(nullptr);
        square->Draw();
        other->Select(nullptr);
        beside->Draw();
    });
    ExpectColor(At(picture, kMiddleX, kMiddleY), 255, 0, 0);
    ExpectColor(At(picture, kMiddleX + 137, kMiddleY), 0, 255, 0);
}

TEST_F(LightTest, FogAndFadeGrowWithTheDistance) {
    mat->mUseEnviron = false;
    mat->SetBlend(RndMat::kBlendSrcAlpha);
    env->SetFogEnable(true);
    env->FogStart() = 5;
    env->FogEnd() = 15; // the square stands at 10
    env->FogColor() = {0, 0, 1};
    mat->mFog = true;
    mat->MarkColor();
    ExpectColor(Middle(), 128, 128, 255, 4);
    mat->mFog = false;
    mat->mFadeOut = env->mFadeOut = true;
    env->mFadeStart = 5;
    env->mFadeEnd = 15;
    mat->MarkColor();
    ExpectColor(Middle(), 128, 128, 128, 6);
    env->mFadeMax = 0.5f;
    ExpectColor(Middle(), 64, 64, 64, 6);
}

TEST_F(LightTest, ProjectedPicturesAreTinted) {
    auto* picture = Add<RndTex>("picture");
    RndBitmap white;
    white.Create(16, 16, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
    for (int i = 0; i < 256; ++i) white.SetPixelColor(i % 16, i / 16, 255, 255, 255, 255);
    picture->SetBitmap(white, "white_norm", false);
    RndLight* const light = AddLight(RndLight::kProjected);
    light->SetTexture(picture);
    light->SetColor({0, 1, 0});
    light->SetRange(10);
    light->SetBotRadius(5);
    env->AmbientColor() = {1, 0, 0};
    mat->mProjLights = true;
    mat->MarkColor();
    const GXColor color = Middle();
    EXPECT_EQ(color.b, 0);
    EXPECT_GT(color.r, 200);
    EXPECT_GT(color.g, 20);
}

TEST_F(LightTest, ACylinderOfLightLeavesTheOthersAlone) {
    env->AmbientColor() = {0.5f, 0, 0};
    RndLight* const light = AddLight(RndLight::kProjected);
    light->SetColor({0, 0, 0});
    light->SetTopRadius(light->BotRadius());
    AddLight(RndLight::kDirectional)->SetColor({0, 0.5f, 0});
    ExpectColor(Middle(), 128, 128, 0);
}

TEST_F(LightTest, FlaresShowWhenNothingStandsBeforeThem) {
    auto* flare = Add<RndFlare>("flare");
    flare->SetMat(mat);
    for (const float y : {-1.f, 1.f}) {
        flare->SetLocalPos({0, y, 0});
        for (int i = 0; i < 3; ++i)
            Draw([&] {
                cam->Select();
                square->Draw();
                flare->Draw();
            });
        EXPECT_EQ(flare->Visible(), y < 0);
    }
    // One that goes takes its question along.
    TheRnd->BeginDrawing();
    cam->Select();
    flare->Draw();
    delete flare;
    TheRnd->EndDrawing();
}

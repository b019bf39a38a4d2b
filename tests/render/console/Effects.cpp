// What screen effects make of a picture whose left half is red and whose right half is green.
#include "tests/render/console/StageTest.h"

#include "core/DataUtl.h"
#include "core/Msg.h"
#include "render/console/PostProc.h"

namespace {

constexpr int kLeft = 152, kMiddle = 304, kRight = 456, kCenterY = 228;
constexpr Yrn::Color kRed(1, 0, 0), kGreen(0, 1, 0);

struct EffectsTest : StageTest {
    EffectsTest() {
        effects = Add<RndPostProc>("effects");
        effects->Select();
    }
    void DrawHalves() {
        TheRnd->DrawRect({0, 0, 304, 456}, kRed, nullptr, nullptr, nullptr);
        TheRnd->DrawRect({304, 0, 304, 456}, kGreen, nullptr, nullptr, nullptr);
    }
    RndBitmap DrawPicture() {
        return Draw([this] { DrawHalves(); });
    }

    RndPostProc* effects;
};

} // namespace

TEST_F(EffectsTest, ChangeThePicture) {
    struct Case {
        const char* name;
        void (*set)(RndPostProc& effects);
        GXColor left, right;
    };
    constexpr Case kCases[] = {
        {"none", [](RndPostProc&) {}, {255, 0, 0, 0}, {0, 255, 0, 0}},
        {"mirror", [](RndPostProc& e) { e.mKaleidoscopeComplexity = 2; }, {0, 255, 0, 0}, {0, 255, 0, 0}},
        {"inverted",
         [](RndPostProc& e) {
             e.mColorXfm.mOutLo = {1, 1, 1};
             e.mColorXfm.mOutHi = {0, 0, 0};
             e.mColorXfm.AdjustColorXfm();
         },
         {0, 255, 255, 0},
         {255, 0, 255, 0}},
        // Grey 76 and 150 of 255, in steps of a quarter.
        {"posterized", [](RndPostProc& e) { e.mNumLevels = 4; }, {63, 63, 63, 0}, {127, 127, 127, 0}},
        {"too few levels",
         [](RndPostProc& e) {
             e.mNumLevels = 4;
             e.mMinIntensity = 0.2f;
         },
         {255, 0, 0, 0},
         {0, 255, 0, 0}},
        {"bloom", // 0.5 / 4 of the light, eight times as bright after two blurs
         [](RndPostProc& e) { e.mBloomIntensity = 0.5f; },
         {255, 0, 0, 0},
         {0, 255, 0, 0}},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        const RndPostProc defaults;
        effects->Copy(&defaults, Yrn::Object::kCopyFull);
        c.set(*effects);
        const RndBitmap picture = DrawPicture();
        ExpectColor(At(picture, kLeft, kCenterY), c.left.r, c.left.g, c.left.b);
        ExpectColor(At(picture, kRight, kCenterY), c.right.r, c.right.g, c.right.b);
    }
}

// One wedge of the picture is seen all around. With no angle it lies to the right of the upward line.
TEST_F(EffectsTest, AKaleidoscopeRepeatsOneWedge) {
    for (const bool flip : {false, true}) {
        for (const float angle : {0.f, 180.f}) {
            SCOPED_TRACE(testing::Message() << flip << " " << angle);
            effects->mKaleidoscopeComplexity = 3.5f; // four slices
            effects->mKaleidoscopeSize = 0.3f;
            effects->mKaleidoscopeAngle = angle;
            effects->mKaleidoscopeFlipUVs = flip;
            const RndBitmap picture = DrawPicture();
            for (const int x : {20, kLeft, kRight, 590})
                for (const int y : {20, kCenterY - 40, kCenterY + 40, 430})
                    ExpectColor(At(picture, x, y), angle ? 255 : 0, angle ? 0 : 255, 0);
        }
    }
}

// The map's green is how far it is moved sideways: at most by a twentieth of its width, whatever is asked
// for.
TEST_F(EffectsTest, RefractionMovesThePicture) {
    auto* map = Add<RndTex>("map");
    effects->mRefractMap = map;
    effects->mRefractDist = 0.5f;
    constexpr int kReach = 30;
    for (const auto& [green, edge] :
         {std::pair(255, kMiddle - kReach), {128, kMiddle}, {0, kMiddle + kReach}}) {
        SCOPED_TRACE(green);
        RndBitmap bitmap;
        bitmap.Create(8, 8, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
        for (int i = 0; i < 64; ++i) bitmap.SetPixelColor(i % 8, i / 8, 0, green, 128, 255);
        map->SetBitmap(bitmap, "map_norm", false);
        const RndBitmap picture = DrawPicture();
        ExpectColor(At(picture, edge - 5, kCenterY), 255, 0, 0);
        ExpectColor(At(picture, edge + 5, kCenterY), 0, 255, 0);
    }
}

TEST_F(EffectsTest, BloomSpillsOverEdges) {
    effects->mBloomIntensity = 1;
    const RndBitmap picture = DrawPicture();
    EXPECT_GT(At(picture, kMiddle - 15, kCenterY).g, 20);
    EXPECT_LT(At(picture, kLeft, kCenterY).g, 5);
}

TEST_F(EffectsTest, VignettesDarkenTheCorners) {
    effects->mVignetteIntensity = 2;
    const RndBitmap picture = DrawPicture();
    EXPECT_GT(At(picture, kMiddle - 10, kCenterY).r, 245);
    EXPECT_LT(At(picture, 5, 5).r, 60);
}

TEST_F(EffectsTest, MotionBlurKeepsTheLastPicture) {
    effects->mMotionBlurBlend = 0.5f;
    effects->mMotionBlurWeight = {1, 1, 1};
    DrawPicture(); // has none to look back at
    const RndBitmap picture = Draw([] {
        TheRnd->DrawRect({0, 0, 608, 456}, {0, 0, 1}, nullptr, nullptr, nullptr);
    });
    ExpectColor(At(picture, kLeft, kCenterY), 127, 0, 128);
}

// Its far depth tells where nothing was drawn.
TEST_F(EffectsTest, HallOfTimeShowsThePastBehindThePresent) {
    DrawPicture(); // nobody keeps it
    effects->mHallOfTimeRate = 1;
    DrawPicture(); // so this one has no past
    const RndBitmap picture = Draw([this] {
        RndCam* const cam = AddCam();
        auto* mat = Add<RndMat>("mat");
        mat->mUseEnviron = false;
        mat->SetColor({0, 0, 1});
        cam->Select();
        AddSquare("square", 3, {}, mat)->Draw();
    });
    ExpectColor(At(picture, kMiddle, kCenterY), 0, 0, 255);
    ExpectColor(At(picture, 60, kCenterY), 255, 0, 0);
}

// With a pass over the picture, with a change of the whole, and without either.
TEST_F(EffectsTest, WhatFollowsTheWorldLiesAboveItInTheCamerasPlace) {
    RndCam* const cam = AddCam();
    cam->SetScreenRect({0, 0, 0.5f, 1});
    auto* white = Add<RndMat>("white");
    auto* blue = Add<RndMat>("blue");
    white->mUseEnviron = blue->mUseEnviron = false;
    blue->SetColor({0, 0, 1});
    RndMesh* const world = AddSquare("world", 4, {}, white);
    RndMesh* const later = AddSquare("later", 2, {0, 5, 0}, blue);
    for (const auto& [rate, wedges] : {std::pair(1.f, 0.f), {0.f, 2.f}, {0.f, 0.f}}) {
        SCOPED_TRACE(testing::Message() << rate << " " << wedges);
        effects->mHallOfTimeRate = rate;
        effects->mKaleidoscopeComplexity = wedges;
        DrawPicture();
        const RndBitmap picture = Draw([&] {
            cam->Select();
            world->Draw();
            TheRnd->EndWorld();
            later->Draw();
        });
        ExpectColor(At(picture, kLeft, kCenterY), 0, 0, 255);
    }
}

TEST_F(EffectsTest, TheOverrideTakesTheirPlace) {
    const auto call = [](const char* name) { DataArrayPtr(DataNode(Symbol(name)))->Execute(); };
    effects->mKaleidoscopeComplexity = 2;
    call("pp_colorcorrect"); // nothing happens yet
    call("pp_override");
    call("pp_colorcorrect"); // the first preset: no colours
    RndBitmap picture = DrawPicture();
    const GXColor left = At(picture, kLeft, kCenterY);
    EXPECT_NEAR(left.r, left.g, 3);
    EXPECT_GT(left.r, 20);
    call("pp_override");
    picture = DrawPicture();
    ExpectColor(At(picture, kLeft, kCenterY), 0, 255, 0);
}

// Each list of presets shows something of its effect, and comes round to none.
TEST_F(EffectsTest, TheOverrideHasPresetsOfEveryEffect) {
    struct Display : Yrn::Object {
        DataNode Handle(DataArray* message, bool) override { return mText = message->Str(2), 0; }
        std::string mText;
    } display;
    display.SetName("cheat_display", sMain);
    static ObjectDir* sWorld;
    sWorld = &dir;
    WiiPostProc::SetWorldSource([] { return sWorld; });
    for (const char* name :
         {"noise_mono.tex", "noise_horizontal_stripes.tex", "posterize_black_red_2.tex",
          "posterize_black_red_8.tex", "posterize_black_white_8.tex", "underwater_distortion_norm.tex"}) {
        RndBitmap stripes;
        stripes.Create(32, 32, 0, 32, RndBitmap::kOrderRows, nullptr, nullptr);
        for (int i = 0; i < 1024; ++i) {
            const int grey = i / 64 % 2 ? 255 : 0;
            stripes.SetPixelColor(i % 32, i / 32, grey, grey, grey, 255);
        }
        Add<RndTex>(name)->SetBitmap(stripes, name, false);
    }
    const auto call = [](const char* name) { DataArrayPtr(DataNode(Symbol(name)))->Execute(); };
    // A bar has moved on since the last picture.
    const auto drawBar = [&] {
        RndBitmap picture;
        for (const float x : {100.f, 300.f})
            picture = Draw([x] {
                TheRnd->DrawRect({x, 0, 99, 456}, {0.9f, 0.6f, 0.5f}, nullptr, nullptr, nullptr);
            });
        std::string row;
        for (int i = 0; i < 608 * 4; ++i) {
            const GXColor color = At(picture, i % 608, 60 + 111 * (i / 608));
            row += {char(color.r), char(color.g), char(color.b)};
        }
        return row;
    };
    call("pp_override");
    EXPECT_EQ(display.mText, "PP OVERRIDE: Enabled");
    const std::string plain = drawBar();
    for (const char* list : {"pp_bloom", "pp_noise", "pp_colorcorrect", "pp_chromatic", "pp_gradient",
                             "pp_motionblur", "pp_lighttrails", "pp_kaleido", "pp_refraction"}) {
        SCOPED_TRACE(list);
        int changes = 0, presets = 0;
        do {
            call(list);
            ++presets;
            changes += drawBar() != plain;
        } while (!display.mText.ends_with("Disabled") && presets < 9);
        EXPECT_GE(presets, 3);
        EXPECT_EQ(changes, presets - 1);
        EXPECT_TRUE(drawBar() == plain);
    }
    call("pp_override");
    EXPECT_EQ(display.mText, "PP OVERRIDE: Disabled");
    WiiPostProc::SetWorldSource(nullptr);
}

TEST_F(EffectsTest, CanBeSwitchedOff) {
    effects->mKaleidoscopeComplexity = 2;
    const Message toggle("toggle_all_postprocs");
    TheRnd->Send(toggle);
    const RndBitmap picture = DrawPicture();
    TheRnd->Send(toggle);
    ExpectColor(At(picture, kLeft, kCenterY), 255, 0, 0);
}

// In a game one frame draws the world, and the next adds the characters and the effects, or leaves these to a
// third. What is on the screen is always whole.
TEST_F(EffectsTest, PicturesAreBuiltOverTwoFramesOrThree) {
    RndCam* const cam = AddCam();
    auto* mat = Add<RndMat>("mat");
    mat->mUseEnviron = false;
    mat->SetColor({0, 0, 1});
    RndMesh* const nearer = AddSquare("nearer", 2, {-3, 0, 0}, mat);
    RndMesh* const hidden = AddSquare("hidden", 2, {3, 1, 0}, mat);
    auto* wall = Add<RndMat>("wall");
    wall->mUseEnviron = false;
    wall->SetColor(kRed);
    RndMesh* const world = AddSquare("world", 9, {0, 0.5f, 0}, wall);
    RndBitmap picture;
    for (int frame = 0; frame < 14; ++frame) {
        if (frame % 7 == 0) {
            TheRnd->Send(Message("tri_frame", frame / 7));
            TheRnd->SetInGame(true);
        }
        picture = Draw([&] {
            cam->Select();
            if (TheRnd->ProcCmds() & kProcessWorld) world->Draw();
            if (TheRnd->ProcCmds() & kProcessChars) {
                nearer->Draw();
                hidden->Draw();
            }
        });
        SCOPED_TRACE(frame);
        ExpectColor(At(picture, kMiddle, kCenterY), 255, 0, 0);
        ExpectColor(At(picture, kMiddle - 103, kCenterY), 0, 0, 255);
        ExpectColor(At(picture, kMiddle + 93, kCenterY), 255, 0, 0); // the world's depth is there as well
    }
    TheRnd->Send(Message("tri_frame", 0));
    TheRnd->SetInGame(false);
}

TEST_F(EffectsTest, DepthOfFieldKeepsTheFocusSharp) {
    RndCam* const cam = AddCam();
    auto* mat = Add<RndMat>("mat");
    mat->mUseEnviron = false;
    RndMesh* const square = AddSquare("square", 4, {-4, 0, 0}, mat);
    // The last blur begins behind the camera.
    for (const auto& [focus, depth] : {std::pair(10.f, 0.3f), {4.f, 0.3f}, {10.f, 1.5f}}) {
        SCOPED_TRACE(testing::Message() << focus << " " << depth);
        TheDOFProc->Set(cam, focus, depth, 1, 0);
        const RndBitmap picture = Draw([&] {
            cam->Select();
            square->Draw();
        });
        // The square ends 2 units left of the middle, at 304 - 68 pixels.
        const int edge = At(picture, 234, kCenterY).r;
        if (focus == 10)
            EXPECT_GT(edge, 250);
        else
            EXPECT_LT(edge, 230);
    }
    TheDOFProc->UnSet();
}

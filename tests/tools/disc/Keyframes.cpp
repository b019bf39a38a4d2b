// Movement as scenes describe it, in the animators that it makes.
#include "char/ColorPalette.h"
#include "char/OutfitConfig.h"
#include "core/Trig.h"
#include "render/EventTrigger.h"
#include "render/LitAnim.h"
#include "render/MatAnim.h"
#include "render/MeshAnim.h"
#include "render/PropAnim.h"
#include "render/TransArray.h"
#include "tests/render/AnimScene.h"
#include "tools/disc/Disc.h"

namespace {

class Keyframes : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        AddKeyframes();
    }
    // A scene's commands for one object.
    template <class T> T* Make(const char* name, const char* script) {
        T* const object = Add<T>(name);
        const DataArrayPtr commands(DataReadString(script, ScriptTrust::kDisc));
        const DataThisScope scope(object);
        commands->ExecuteNodes(0);
        return object;
    }
};

TEST_F(Keyframes, AnimatorsTakeKeysByHand) {
    auto* thing = Add<RndTransformable>("thing");
    Make<RndTransAnim>("fly", "{drive thing} {keys trans (10 1 2 3) (0 0 0 0)} {keys rot (0 0 0 90)}"
                              "{play_style repeat_trans}")
        ->SetFrame(20, 1);
    ExpectNear(thing->LocalXfm().v, {2, 4, 6});
    ExpectNear(thing->LocalXfm().m.x, {0, 1, 0});

    auto* mat = Add<RndMat>("mat");
    auto* tex = Add<RndTex>("tex");
    auto* matAnim = Make<RndMatAnim>("glow", "{drive mat} {keys color (0 1.0 0.5 0)} {keys tex (0 tex)}"
                                             "{keys rot (0 0 0 90)}");
    matAnim->SetFrame(0, 1);
    EXPECT_EQ(mat->GetColor(), Yrn::Color(1, 0.5f, 0));
    EXPECT_EQ(mat->DiffuseTex(), tex);
    EXPECT_FLOAT_EQ(matAnim->RotKeys()[0].value.z, kPi / 2);

    auto* meshAnim = Make<RndMeshAnim>("wave", "{keys points (0 (1 2 3) (4 5 6))}");
    EXPECT_EQ(meshAnim->VertPointsKeys()[0].value[1], Vector3(4, 5, 6));
    EXPECT_EQ(Make<RndLightAnim>("light", "{keys color (5 255)}")->ColorKeys()[0].value, Yrn::Color(1, 0, 0));
    EXPECT_EQ(Make<RndTransArray>("array", "{keys radius (5 1) (3 2)}")->Ring().mRadiusKeys[0].frame, 3);
}

TEST_F(Keyframes, PropertyAnimationsTakeAnyProperty) {
    auto* light = Add<RndLight>("light");
    auto* anim = Make<RndPropAnim>("anim", "{keys float (light range) ease (0 0) (10 100)}"
                                           "{keys color (light color) (0 0 0 1.0)}"
                                           "{keys bool (light showing) (0 0) (5 1)}"
                                           "{keys vector (light position) (0 1 2 3)}"
                                           "{keys rotation (light rotation) (0 0 0 90)}");
    anim->SetFrame(2.5f, 1);
    EXPECT_FLOAT_EQ(light->Range(), 15.625f);
    EXPECT_EQ(light->GetColor(), Yrn::Color(0, 0, 1));
    EXPECT_FALSE(light->Showing());
    ExpectNear(light->LocalXfm().v, {1, 2, 3});
    ExpectNear(light->LocalXfm().m.x, {0, 1, 0});
}

TEST_F(Keyframes, ListsAreFilled) {
    auto* light = Add<RndLightAnim>("light");
    Make<EventTrigger>(
        "go", "{fill trigger_events start again} {fill anims ((anim light) (blend 0.5)) ((delay 2.0))}");
    EXPECT_EQ(Run("{go get (trigger_events 1)}").Sym(), Symbol("again"));
    EXPECT_EQ(Run("{go get (anims 0 anim)}").GetObj(), light);
    EXPECT_EQ(Run("{go get (anims 0 blend)}").Float(), 0.5f);
    EXPECT_EQ(Run("{go get (anims 1 delay)}").Float(), 2);

    Add<RndMat>("shirt.mat");
    Make<ColorPalette>("cloth", R"({fill colors "FF0000" "00FF00"})");
    Make<OutfitConfig>("shirt", "{fill colors ((color_index 1))}"
                                "{fill (colors 0 mats) ((mat shirt.mat) (primary_palette cloth))}");
    EXPECT_EQ(Run("{shirt.mat get color}").Int(), 0xFF00);
}

} // namespace

// Meshes that fly off, and bursts of particles.
#include "tests/hud/Hud.h"

#include "core/MakeString.h"
#include "core/Trig.h"
#include "hud/RovuMeshLauncher.h"

namespace {

class LauncherTest : public HudTest {
protected:
    void SetUp() override {
        HudTest::SetUp();
        mLauncher = Add<RovuMeshLauncher>("launcher");
    }
    void Set(const char* property, const DataNode& value) { mLauncher->SetProperty(Symbol(property), value); }
    void Set(const char* property, Yrn::Object* object) { Set(property, DataNode(object)); }

    RovuMeshLauncher* mLauncher;
};

TEST_F(LauncherTest, MeshesFlyUntilTheirAnimationEnds) {
    auto* const copies = Add<RndMultiMesh>("copies");
    auto* const path = Add<RndTransAnim>("path");
    auto* const smasher = Add<RndTransformable>("smasher");
    path->TransKeys().Add({0, 0, 0}, 0, true);
    path->TransKeys().Add({30, 0, 0}, 30, true);
    smasher->SetLocalPos({0, 5, 0});
    Set("multi_mesh", copies);
    const auto launch = [&](RndTransformable* from) {
        mLauncher->Send(Message("launch", DataNode(path), DataNode(from)));
    };
    const auto places = [&](float seconds) {
        PollAt(seconds);
        mLauncher->Poll();
        std::string text;
        for (const auto& copy : copies->Instances())
            text += MakeString("%.0f,%.0f ", copy.xfm.v.x, copy.xfm.v.y);
        return text;
    };
    launch(smasher);
    EXPECT_EQ(copies->Instances().size(), 1u) << "at once";
    EXPECT_EQ(places(0.5f), "15,5 ");
    launch(nullptr);
    EXPECT_EQ(places(0.9f), "27,5 12,0 ");
    EXPECT_EQ(places(1.2f), "21,0 ");
    delete path;
    EXPECT_EQ(places(1.3f), "");
}

TEST_F(LauncherTest, ABurstHasItsOwnSettingsAndPlace) {
    auto* const sparks = Add<RndParticleSys>("sparks");
    auto* const gem = Add<RndTransformable>("gem");
    sparks->SetPool(10, RndParticleSys::kPlain);
    sparks->SetLocalPos({1, 0, 0});
    sparks->mStartSize = {1, 2};
    sparks->mLife = {7, 8};
    gem->SetLocalPos({11, 0, 0});
    Set("part", sparks);
    Set("trans", gem);
    Set("num_parts", DataNode(3));
    Set("use_size", DataNode(1));
    Set("size", DataNode(4.0f));
    Set("life", DataNode(100.0f)); // not in use
    Set("use_end_color", DataNode(1));
    Set("end_alpha", DataNode(0.25f));
    Set("use_emit_direction", DataNode(1));
    Set("pitch_high", DataNode(90.0f));
    mLauncher->Send(Message("launch_particles"));

    ASSERT_EQ(sparks->NumParticles(), 3);
    for (const RndParticle* at = sparks->Particles(); at; at = at->next) {
        EXPECT_FLOAT_EQ(at->pos.x, 11);
        EXPECT_FLOAT_EQ(at->size, 4);
    }
    EXPECT_EQ(sparks->mBoxExtent1, Vector3()) << "the next ones begin where they did before";
    EXPECT_EQ(sparks->mLife, Vector2(7, 8));
    EXPECT_FLOAT_EQ(sparks->mEndColorHigh.a, 0.25f);
    EXPECT_FLOAT_EQ(sparks->mPitch.y, kPi / 2);
}

} // namespace

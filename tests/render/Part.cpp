// Particle systems: pools, the clock and what it owes, births, lives, and records.
#include "render/Part.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/MakeString.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "core/Record.h"
#include "core/Trig.h"
#include "tests/render/AnimScene.h"

namespace {

class Particles : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        const DataArrayPtr config(DataReadString("(math (sin_table_size 512))", ScriptTrust::kDisc));
        SetSystemConfig(config);
        TrigTableInit();
        SetSystemConfig(nullptr);
        Yrn::Object::Register<RndTransformable>();
        sys = Add("sys");
    }
    void TearDown() override {
        AnimScene::TearDown();
        TrigTableTerminate();
    }
    RndParticleSys* Add(const char* name) {
        auto* added = AnimScene::Add<RndParticleSys>(name);
        added->SetPool(100, RndParticleSys::kPlain);
        return added;
    }
    // Frames of the particles' clock, each polled and drawn.
    void Run(int frames, bool draw = true) {
        for (; frames > 0; --frames) {
            seconds += 1 / 30.0f;
            TheTaskMgr.SetSecondsAndBeat(seconds, 0, false);
            sys->Poll();
            if (draw) sys->DrawShowing();
        }
    }

    RndParticleSys* sys;
    float seconds = 0;
};

TEST_F(Particles, ComeFromASharedPool) {
    std::vector<RndParticleSys*> others;
    for (int i = 0; i < 11; ++i) {
        others.push_back(Add(("other" + std::to_string(i)).c_str()));
        others.back()->SetPool(1000, RndParticleSys::kFancy);
        EXPECT_EQ(others.back()->MaxParticles(), 250);
        others.back()->ExplicitParticles(250, true);
    }
    EXPECT_EQ(others.back()->NumParticles(), 60) << "2560 in all";
    sys->ExplicitParticles(1, true);
    EXPECT_EQ(sys->NumParticles(), 0);
    for (RndParticleSys* other : others) delete other;
    sys->ExplicitParticles(2, true);
    EXPECT_EQ(sys->NumParticles(), 2);

    // Those of a system that keeps its own never mix with the shared ones.
    sys->SetPreserveParticles(true);
    sys->SetPool(1000, RndParticleSys::kPlain);
    sys->ExplicitParticles(2000, true);
    EXPECT_EQ(sys->NumParticles(), 1000);
    sys->SetPreserveParticles(false);
    sys->FreeParticle(sys->AllocParticle());
    sys->SetPool(10, RndParticleSys::kPlain);
    EXPECT_EQ(sys->NumParticles(), 0);
}

TEST_F(Particles, AreBornAtTheirRate) {
    sys->mEmitRate = {0.5f, 0.5f};
    Run(4);
    EXPECT_EQ(sys->NumParticles(), 2) << "halves are carried over";
    sys->mEmitRate = {0, 0};
    sys->Offer(Message("launch_parts", 3));
    Run(1);
    EXPECT_EQ(sys->NumParticles(), 5);
    sys->mLife = {2, 2};
    sys->FreeAllParticles();
    sys->ExplicitParticles(4, true);
    Run(3);
    EXPECT_EQ(sys->NumParticles(), 0) << "they died";

    // A wave: few, many, few.
    sys->mLife = {1000, 1000};
    sys->SetPool(250, RndParticleSys::kPlain);
    sys->mMaxBurst = 1;
    sys->mDuration = {20, 20};
    sys->mPeakRate = {8, 8};
    sys->mTimeBetween = {1000, 1000};
    Run(3);
    EXPECT_LT(sys->NumParticles(), 4);
    Run(30);
    EXPECT_NEAR(sys->NumParticles(), 80, 2);
}

TEST_F(Particles, KeepTheirRateWhateverSamplesAndWavesAreAskedFor) {
    sys->SetSubSamples(30000);
    sys->mMaxBurst = 1 << 30; // every sample would begin a wave that never ends
    sys->mTimeBetween = sys->mPeakRate = {0, 0};
    sys->mDuration = {1e9f, 1e9f};
    sys->mEmitRate = {3, 3};
    Run(20);
    EXPECT_NEAR(sys->NumParticles(), 60, 1);
}

TEST_F(Particles, TimeStandsStillUnseen) {
    sys->mEmitRate = {1, 1};
    sys->SetPauseOffscreen(true);
    Run(10);
    ASSERT_EQ(sys->NumParticles(), 10);
    Run(90, false);
    EXPECT_EQ(sys->NumParticles(), 11) << "the first poll did not know yet";
    sys->DrawShowing();
    EXPECT_EQ(sys->NumParticles(), 15) << "four frames at most";
    sys->SetShowing(false);
    Run(50);
    sys->SetShowing(true);
    Run(1);
    EXPECT_EQ(sys->NumParticles(), 16) << "nothing is owed for the time it was hidden";
}

TEST_F(Particles, MayBeThereFromTheStart) {
    sys->mEmitRate = {2, 2};
    sys->mLife = {30, 30};
    sys->mPreSpawn = true;
    sys->Enter();
    Run(1);
    EXPECT_NEAR(sys->NumParticles(), 60, 2);
}

TEST_F(Particles, AreThereFromTheStartHoweverLateThatIs) {
    sys->mPreSpawn = true;
    sys->SetFrameDrive(true);
    sys->Enter();
    sys->SetFrame(1e12f, 1); // one frame more is the same number
    EXPECT_LE(sys->NumParticles(), 100);
}

TEST_F(Particles, FlyFallAndBounce) {
    sys->mEmitRate = {0, 0};
    sys->mSpeed = {2, 2};
    sys->mPitch = {kPi / 2, kPi / 2};
    sys->ExplicitParticles(1, true);
    const RndParticle& p = *sys->Particles();
    Run(3);
    EXPECT_NEAR(p.pos.z, 6, 0.1f);
    sys->mForceDir = {0, 0, -1};
    auto* floor = new RndTransformable;
    floor->SetName("floor", &dir);
    sys->mBounce = floor;
    float lowest = 0;
    for (int i = 0; i < 40; ++i) {
        Run(1);
        lowest = std::min(lowest, p.pos.z);
    }
    EXPECT_GT(lowest, -20) << "it fell and came back";
}

TEST_F(Particles, FancyOnesGrowAndShrink) {
    sys->SetPool(10, RndParticleSys::kFancy);
    sys->mEmitRate = {0, 0};
    sys->mLife = {100, 100};
    sys->mStartSize = {4, 4};
    sys->mDeltaSize = {2, 2};
    sys->mGrowRatio = 0.25f;
    sys->mShrinkRatio = 0.75f;
    sys->mMidColorRatio = 0.5f;
    sys->mMidColorLow = sys->mMidColorHigh = {0, 0, 0, 1};
    sys->ExplicitParticles(1, true);
    const RndParticle& p = *sys->Particles();
    EXPECT_EQ(p.size, 0);
    const std::tuple<int, float, float> course[] = {{25, 4, 0.5f}, {25, 5, 0}, {25, 6, 0.5f}, {24, 0, 1}};
    for (const auto& [frames, size, red] : course) {
        Run(frames);
        EXPECT_NEAR(p.size, size, 0.1f);
        EXPECT_NEAR(p.color.r, red, 0.05f);
    }
}

TEST_F(Particles, FollowTheirParentAsFarAsTheyAreTold) {
    auto* parent = new RndTransformable;
    parent->SetName("parent", &dir);
    sys->mEmitRate = {0, 0};
    sys->mSpeed = {0, 0};
    const std::pair<float, float> cases[] = {{0, 0}, {0.5f, 5}, {1, 10}};
    for (const auto& [motion, expected] : cases) {
        parent->SetLocalPos({0, 0, 0});
        sys->SetRelativeMotion(motion, parent);
        sys->FreeAllParticles();
        sys->ExplicitParticles(1, true);
        parent->SetLocalPos({10, 0, 0});
        Run(1);
        Vector3 world;
        Multiply(sys->Particles()->pos, sys->RelativeXfm(), world);
        EXPECT_NEAR(world.x, expected, 1e-4f) << motion;
    }
}

TEST_F(Particles, HaveASettingForEverything) {
    sys->SetProperty(DataArrayPtr(Symbol("pitch"), Symbol("x")), 90);
    EXPECT_NEAR(sys->mPitch.x, kPi / 2, 1e-5f);
    sys->SetProperty("start_alpha_low", 0.25f);
    EXPECT_EQ(sys->mStartColorLow.a, 0.25f);
    sys->SetProperty("grow_ratio", 2);
    EXPECT_EQ(sys->mGrowRatio, 0) << "beyond the shrinking";
    sys->mEmitRate = {2, 3};
    EXPECT_EQ(sys->Offer(Message("add_emit_rate", -2.5f)).Int(), 0);
    EXPECT_EQ(sys->Offer(Message("add_emit_rate", -5)).Int(), 1);
}

TEST_F(Particles, ScriptsSetSeveralThingsInOneMessage) {
    AnimScene::Add<RndMesh>("ball");
    const struct {
        const char *message, *property;
        float value;
    } cases[] = {
        {"set_start_color (1 0 0 0.4) (0 1 0 0.5)", "start_alpha_high", 0.5f},
        {"set_end_color (1 0 0 0.4) (0 1 0 0.5)", "end_alpha_low", 0.4f},
        {"set_end_color_int 0xFF 0xFF00 0.25 0.75", "end_color_high", 0xFF00},
        {"set_end_color_int 0xFF 0xFF00 0.25 0.75", "end_alpha_high", 0.75f},
        {"set_burst_interval 5 6 7", "time_between y", 7},
        {"set_burst_peak 1 2", "peak_rate y", 2},
        {"set_burst_length 3 4", "duration x", 3},
        {"set_rotate 1 8 9", "rpm x", 8},
        {"set_swing_arm 1 2 3 4", "end_offset x", 3},
        {"set_alignment 1 0 1 0.5", "stretch_with_velocity", 0},
        {"set_alignment 1 0 1 0.5", "stretch_scale", 0.5f},
        {"set_pos 1 2 3 4 5 6", "box_extent_2 y", 5},
        {"set shrink_ratio 0.5", "shrink_ratio", 0.5f},
        {"set grow_ratio 0.6", "grow_ratio", 0}, // beyond the shrinking
        {"set grow_ratio 0.4", "grow_ratio", 0.4f},
        {"set shrink_ratio 0.3", "shrink_ratio", 0.5f},
    };
    for (const auto& c : cases) {
        AnimScene::Run(MakeString("{sys %s}", c.message));
        EXPECT_FLOAT_EQ(AnimScene::Run(MakeString("{sys get (%s)}", c.property)).Float(), c.value)
            << c.message << ": " << c.property;
    }
    // Born on a mesh, they go where it goes, until they have none.
    AnimScene::Run("{sys set_mesh ball}");
    EXPECT_STREQ(sys->TransParent()->Name(), "ball");
    AnimScene::Run("{sys set_mesh ''}");
    EXPECT_EQ(sys->TransParent(), nullptr);
}

TEST_F(Particles, RecordsKeepThemWhereTheyStand) {
    sys->SetPreserveParticles(true);
    sys->SetPool(5, RndParticleSys::kFancy);
    sys->mBoxExtent1 = sys->mBoxExtent2 = {1, 2, 3};
    sys->mRPM = {4, 5};
    sys->ExplicitParticles(2, true);
    MemStream stream(kBigEndian);
    sys->Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    RndParticleSys* const copy = Add("copy");
    copy->Load(stream);
    EXPECT_TRUE(!stream.Fail() && stream.Eof());
    ASSERT_EQ(copy->NumParticles(), 2);
    EXPECT_EQ(copy->Particles()->pos, Vector3(1, 2, 3));
    EXPECT_EQ(copy->mRPM, Vector2(4, 5));
    EXPECT_EQ(copy->GetType(), RndParticleSys::kFancy);
    EXPECT_EQ(copy->Property("account_for_triplebuffer")->Int(), 1);

    RndParticleSys* const another = Add("another");
    another->Copy(copy, Yrn::Object::kCopyFull);
    EXPECT_EQ(another->NumParticles(), 2);
}

TEST_F(Particles, OldRecordsHaveAFloorOfTheirOwn) {
    MemStream stream(kBigEndian);
    Record record(stream, Record::kSave);
    stream << 15;
    sys->RndAnimatable::SyncRecord(record);
    sys->RndTransformable::SyncRecord(record);
    sys->RndDrawable::SyncRecord(record);
    const Vector2 range(7, 8);
    const Yrn::Color white(1, 1, 1, 1);
    stream << range << Vector3() << Vector3() << range << range << range << range << range;
    stream << white << white << white << white << true << Plane(0, 0, 2, -6) << Vector3() << "";
    stream << 50 << range << range << false << "" << true << false;
    stream.Seek(0, BinStream::kSeekBegin);
    sys->Load(stream);
    EXPECT_TRUE(!stream.Fail() && stream.Eof());
    EXPECT_EQ(sys->mLife, range);
    EXPECT_EQ(sys->MaxParticles(), 50);
    EXPECT_EQ(sys->Property("frame_drive")->Int(), 1);
    EXPECT_EQ(sys->Property("relative_motion")->Float(), 1);
    ASSERT_TRUE(sys->mBounce);
    EXPECT_STREQ(sys->mBounce->Name(), "sys_bounce.trans");
    EXPECT_NEAR(sys->mBounce->WorldXfm().v.z, 3, 1e-5f);
    EXPECT_EQ(sys->mBounce->WorldXfm().m.z, Vector3(0, 0, 1));
}

} // namespace

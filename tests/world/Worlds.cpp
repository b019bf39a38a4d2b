// Which world is shown, when it is polled, and what a variant of a venue changes.
#include "tests/world/WorldScene.h"

#include "render/Mesh.h"

using Worlds = WorldScene;

TEST_F(Worlds, AWorldOutranksAVenue) {
    EXPECT_EQ(TheWorld, world.get());
    const auto typed = [](const char* type) {
        const DataArrayPtr def(DataReadString(type, ScriptTrust::kDisc));
        auto other = std::make_unique<WorldDir>();
        other->SetTypeDef(def->Array(0));
        other->SetName("other", other.get());
        other->SyncObjects();
        return other;
    };
    const auto venue = typed("(venue)");
    EXPECT_EQ(TheWorld, venue.get());
    const auto secondVenue = typed("(venue)");
    EXPECT_EQ(TheWorld, venue.get());
    auto outer = typed("(world)");
    EXPECT_EQ(TheWorld, outer.get());
    const auto third = typed("(venue)");
    EXPECT_EQ(TheWorld, outer.get());
    EXPECT_EQ(DataVariable("world").GetObj(), outer.get());
    outer.reset();
    EXPECT_EQ(TheWorld, nullptr);
    EXPECT_EQ(DataVariable("world").GetObj(), nullptr);
}

TEST_F(Worlds, PolledFramesSeeTheTimeOfTheSkippedOnes) {
    class Clocked : public RndPollable {
    public:
        void Poll() override { steps.push_back(TheTaskMgr.DeltaSeconds()); }
        std::vector<float> steps;
    };
    class SplitRnd : public Rnd {
    public:
        using Rnd::mProcCmds;
    };
    SplitRnd renderer;
    TheRnd = &renderer;
    auto* const clocked = AddTo<Clocked>("clocked");
    world->SyncObjects();
    world->Enter();
    float time = 1;
    for (const int commands : {1, 6, 1, 6}) {
        renderer.mProcCmds = commands;
        FrameAt(time);
        EXPECT_EQ(TheTaskMgr.DeltaSeconds(), time == 1 ? 1 : 0.5f);
        time += 0.5f;
    }
    EXPECT_EQ(clocked->steps, (std::vector<float>{1, 0.5f, 1}));
    TheRnd = nullptr;
}

TEST_F(Worlds, VariantsHideReplaceAndDisable) {
    auto *const wall = AddTo<RndMesh>("wall.mesh"), *const floor = AddTo<RndMesh>("floor.mesh");
    auto* const brick = AddTo<RndMat>("brick.mat");
    auto* const shot = AddTo<CamShot>("far.shot");
    floor->SetMat(brick);
    const auto insert = [&](const char* list, Yrn::Object* object) {
        world->InsertProperty(DataArrayPtr(Symbol(list), 0), DataNode(object));
    };
    insert("hide_overrides", wall);
    insert("camshot_overrides", shot);
    EXPECT_FALSE(wall->Showing());
    EXPECT_FALSE(shot->Enabled());

    // Stored as it is without them, and changed again where it is loaded, though its objects' records come
    // later.
    MemStream stream;
    const auto store = [&] {
        world->PreSave(stream);
        world->Save(stream);
        EXPECT_TRUE(wall->Showing());
        EXPECT_TRUE(shot->Enabled());
        world->PostSave(stream);
    };
    store();
    EXPECT_FALSE(wall->Showing());
    stream.Seek(0, BinStream::kSeekBegin);
    world->Load(stream);
    EXPECT_FALSE(stream.Fail());
    EXPECT_TRUE(stream.Eof());
    EXPECT_TRUE(wall->Showing());
    world->SyncObjects();
    EXPECT_FALSE(wall->Showing());
    EXPECT_FALSE(shot->Enabled());

    world->RemoveProperty(DataArrayPtr(Symbol("camshot_overrides"), 0));
    EXPECT_TRUE(shot->Enabled());
}

TEST_F(Worlds, RecordAShotsBlur) {
    TheTaskMgr.SetSecondsAndBeat(10, 20, false);
    Run("{$world start_blur 1 2 0}");
    EXPECT_EQ(world->Blur().mUnits, kTaskSeconds);
    EXPECT_EQ(world->Blur().mEnd, 11);
    EXPECT_EQ(world->Blur().mLength, 2);
    EXPECT_EQ(world->Blur().mAlpha, 1);
}

// Which world is shown, when it is polled, and what a variant of a venue changes.
#include "core/DirLoader.h"
#include "core/FileUtil.h"
#include "core/MakeString.h"
#include "render/Group.h"
#include "tests/TempFolder.h"
#include "tests/world/WorldScene.h"
#include "world/Instance.h"
#include "world/World.h"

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

// Where the renderer shares its work out, a world within another one is drawn in two frames: the second goes
// on where the first ran out of time.
TEST_F(Worlds, WithinOthersAreDrawnInPortions) {
    class Piece : public RndDrawable {
    public:
        explicit Piece(std::string& seen) : mSeen(seen) {}
        bool DrawShowingBudget(float) override {
            mSeen += Name();
            return --mPortions <= 0;
        }
        std::string& mSeen;
        int mPortions = 1;
    };
    class SplitRnd : public Rnd {
    public:
        using Rnd::mProcCmds;
    };
    SplitRnd renderer;
    TheRnd = &renderer;
    std::string seen;
    Piece* pieces[3];
    for (int i = 0; i < 3; ++i) {
        pieces[i] = new Piece(seen);
        pieces[i]->SetName(MakeString("%d", i), world.get());
    }
    world->SyncObjects();
    struct Case {
        int commands;
        float milliseconds;
        int portions; // of the middle one
        bool done;
        const char* seen;
    };
    const Case kCases[] = {
        {1, 1e6f, 1, true, "012"}, {6, 0, 1, true, ""},      // nothing is left
        {1, 0, 1, false, ""},      {6, 0, 1, true, "012"},   // everything is
        {1, 1e6f, 2, false, "01"}, {6, 0, 1, true, "12"},    // and here the middle one went half way
        {1, 1e6f, 2, false, "01"}, {1, 1e6f, 1, true, "012"} // a new frame begins anew
    };
    for (const Case& each : kCases) {
        SCOPED_TRACE(&each - kCases);
        seen.clear();
        renderer.mProcCmds = each.commands;
        pieces[1]->mPortions = each.portions;
        EXPECT_EQ(world->DrawShowingBudget(each.milliseconds), each.done);
        EXPECT_EQ(seen, each.seen);
    }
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

// A world's record names what stands in it, and grew over the years.
TEST_F(Worlds, OfEveryRevisionAreRead) {
    Yrn::Object::Register<WorldDir>();
    PanelDir scene;
    scene.SetName("scene", &scene);
    auto* const eye = new RndCam;
    eye->SetName("eye.cam", &scene);
    scene.SetCam(eye);
    struct Case {
        DataArrayPtr property;
        int since;
        const char* value;
    };
    const auto in = [](const char* list, const char* part) {
        return DataArrayPtr(Symbol(list), 0, Symbol(part));
    };
    const Case kCases[] = {
        {DataArrayPtr(Symbol("hide_overrides"), 0), 12, "wall.mesh"},
        {in("bitmap_overrides", "original"), 12, "old.tex"},
        {in("bitmap_overrides", "replacement"), 12, "new.tex"},
        {in("mat_overrides", "mesh"), 14, "wall.mesh"},
        {in("preset_overrides", "preset"), 15, "dusk.pset"},
        {DataArrayPtr(Symbol("camshot_overrides"), 0), 16, "far.shot"},
        {DataArrayPtr(Symbol("ps3_per_pixel_shows"), 0), 17, "wall.mesh"},
        {DataArrayPtr(Symbol("spotlight_drawer")), 18, "haze.draw"},
    };
    for (int revision = 0; revision <= 18; ++revision) {
        SCOPED_TRACE(revision);
        MemStream stream(kBigEndian);
        Record record(stream, Record::kSave);
        RndTransformable place;
        place.SetLocalPos({7, 0, 0});
        stream << revision;
        if (revision > 0 && revision < 5) stream << "old.cam";
        if (revision > 1) stream << 0.25f << 0.5f;
        if (revision > 9) stream << "hud.tolv";
        if (revision > 2 && revision < 8) stream << 1 << "nobody.tolv";
        if (revision == 8) stream << 0;
        if (revision > 3)
            scene.Save(stream);
        else
            RndDir().Save(stream);
        if (revision == 5) stream << "eye.cam";
        if (revision > 2 && revision < 8) {
            stream << "nobody";
            place.SyncRecord(record);
            stream << true << 1.0f << "";
        }
        if (revision > 10)
            stream << place.LocalXfm();
        else if (revision > 6)
            place.SyncRecord(record);
        if (revision > 11) stream << 1 << "wall.mesh";
        if (revision == 12) // which makes the texture, once
            stream << 2 << "old.tex"
                   << "pictures/new.tex"
                   << "old.tex"
                   << "pictures/new.tex";
        if (revision > 12)
            stream << 1 << "old.tex"
                   << "new.tex";
        if (revision > 13)
            stream << 1 << "wall.mesh"
                   << "brick.mat";
        if (revision > 14)
            stream << 1 << "dusk.pset"
                   << "";
        if (revision > 15)
            stream << 2 << "far.shot"
                   << "gone.shot";
        if (revision > 16) stream << 0 << 1 << "wall.mesh";
        if (revision > 17) stream << "haze.draw";

        WorldDir read;
        read.SetName("read", &read);
        const auto add = [&](Yrn::Object* object, const char* name) { object->SetName(name, &read); };
        auto* const cam = new RndCam;
        auto* const wall = new RndMesh;
        add(cam, "eye.cam"), add(wall, "wall.mesh"), add(new RndMat, "brick.mat"), add(new RndTex, "old.tex");
        if (revision != 12) add(new RndTex, "new.tex");
        add(new LightPreset, "dusk.pset"), add(new CamShot, "far.shot");
        add(new SpotlightDrawer, "haze.draw");
        stream.Seek(0, BinStream::kSeekBegin);
        read.Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof());
        for (const Case& each : kCases) {
            const DataNode* const value = read.TryProperty(each.property);
            EXPECT_TRUE(revision < each.since ? !value || !value->GetObj() : value && *value == each.value)
                << each.value;
        }
        read.SyncObjects();
        EXPECT_EQ(read.Cam(), revision > 3 ? cam : nullptr);
        EXPECT_EQ(cam->LocalXfm().v.x, revision > 6 ? 7 : 0);
        EXPECT_EQ(wall->Showing(), revision < 12);
    }
}

// Each instance of a prop has parts of its own, but for one group that they share.
TEST_F(Worlds, PropsAreCopiedFromTheirFile) {
    const TempFolder folder;
    WorldInit();
    TheLoadMgr.Init();
    TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    for (const auto registerClass : {&Yrn::Object::Register<RndDir>, &Yrn::Object::Register<RndGroup>,
                                     &Yrn::Object::Register<RndTransformable>})
        registerClass();
    DirLoader::SetCacheMode(false);
    RndDir prop;
    prop.SetName("prop", &prop);
    const auto part = [&]<class T>(T* object, const char* name) {
        object->SetName(name, &prop);
        return object;
    };
    auto *const lamp = part(new RndMesh, "lamp.mesh"), *const bulb = part(new RndMesh, "bulb.mesh");
    bulb->SetTransParent(lamp, false);
    auto* const pole = part(new RndMesh, "pole.mesh");
    pole->SetNumVerts(3);
    pole->Verts(1).pos = Vector3(0, 0, 9);
    pole->Verts(2).pos = Vector3(9, 0, 0);
    pole->SetNumFaces(1);
    pole->Faces(0) = {0, 1, 2};
    pole->SetVolume(RndMesh::kVolumeTriangles);
    auto* const shared = part(new RndGroup, "shared.grp");
    shared->AddObject(pole);
    pole->SetTransParent(shared, false);
    ASSERT_TRUE(DirLoader::SaveObjects("prop.tolv", &prop));
    prop.DeleteObjects();

    ObjectDir scene;
    scene.SetName("scene", &scene);
    const auto expectParts = [](ObjectDir& dir, const char* name) {
        auto* const instance = dir.Find<WorldInstance>(name);
        ASSERT_TRUE(instance);
        EXPECT_STREQ(FileGetName(instance->Property("instance_file")->Str()), "prop.tolv");
        auto* const own = instance->Find<RndMesh>("bulb.mesh");
        ASSERT_TRUE(own);
        EXPECT_EQ(own->TransParent(), instance->FindObject("lamp.mesh")) << "its own lamp";
        EXPECT_EQ(instance->FindObject("pole.mesh"), nullptr);
    };
    for (const char* const name : {"left", "right"}) {
        auto* const instance = new WorldInstance;
        instance->SetName(name, &scene);
        instance->SetProperty("instance_file", "prop.tolv");
        expectParts(scene, name);
    }
    EXPECT_NE(scene.Find<WorldInstance>("left")->FindObject("lamp.mesh"),
              scene.Find<WorldInstance>("right")->FindObject("lamp.mesh"));
    // The shared part is hit where each one stands.
    scene.Find<WorldInstance>("right")->SetLocalPos({100, 0, 0});
    for (const auto& [name, x] : {std::pair("left", 2.0f), {"right", 102.0f}, {"left", 2.0f}}) {
        auto* const instance = scene.Find<WorldInstance>(name);
        float distance = 0;
        Plane plane;
        EXPECT_EQ(instance->Collide({{x, -5, 2}, {x, 5, 2}}, distance, plane), instance);
        EXPECT_FLOAT_EQ(distance, 0.5f);
        EXPECT_FALSE(instance->Collide({{104 - x, -5, 2}, {104 - x, 5, 2}}, distance, plane));
    }

    ASSERT_TRUE(DirLoader::SaveObjects("scene.tolv", &scene));
    expectParts(scene, "left"); // it is whole again
    ObjectDir* const read = DirLoader::LoadObjects(FilePath("scene.tolv"));
    ASSERT_TRUE(read);
    expectParts(*read, "right");
    delete read;
    scene.DeleteObjects();
    DirLoader::SetCacheMode(true);
    WorldTerminate();
}

TEST_F(Worlds, RecordAShotsBlur) {
    TheTaskMgr.SetSecondsAndBeat(10, 20, false);
    Run("{$world start_blur 1 2 0}");
    EXPECT_EQ(world->Blur().mUnits, kTaskSeconds);
    EXPECT_EQ(world->Blur().mEnd, 11);
    EXPECT_EQ(world->Blur().mLength, 2);
    EXPECT_EQ(world->Blur().mAlpha, 1);
}

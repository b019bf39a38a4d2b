// The scenes that menus stand on: the backdrop and its views, the map of towns, the band that waits for a
// song.
#include "char/CharDriver.h"
#include "core/DirLoader.h"
#include "core/MakeString.h"
#include "meta/shell/BackgroundDir.h"
#include "meta/shell/LoadingPanelDir.h"
#include "meta/shell/WorldMapDir.h"
#include "synth/Synth.h"
#include "tests/TempFolder.h"
#include "tests/char/Band.h"

namespace {

class Scenes : public Band {
protected:
    template <class T> T* Make(ObjectDir& scene, const char* name) {
        T* const object = new T;
        object->SetName(name, &scene);
        return object;
    }
    template <class T> std::unique_ptr<T> Scene(const char* name) {
        auto scene = std::make_unique<T>();
        scene->SetName(name, scene.get());
        return scene;
    }
    template <class T> std::unique_ptr<T> ThroughRecord(T& scene) {
        MemStream stream(kBigEndian);
        scene.Save(stream);
        stream.Seek(0, BinStream::kSeekBegin);
        auto copy = std::make_unique<T>();
        copy->SetName(scene.Name(), copy.get());
        copy->Load(stream);
        EXPECT_FALSE(stream.Fail());
        EXPECT_TRUE(stream.Eof()) << "a record is read to its end";
        return copy;
    }
};

struct Steps : RndAnimatable {
    void SetFrame(float frame, float) override { mFrame = frame; }
    float EndFrame() override { return 30; }
};

// ---- The backdrop

class Street : public Scenes {
protected:
    void SetUp() override {
        Scenes::SetUp();
        TheSynth = new Synth;
        street = Scene<BackgroundDir>("street");
        for (const char* view : {"gate", "square", "quay"}) Make<PanelDir>(*street, view);
        steps = Make<Steps>(*street, "steps");
        idle = Make<Steps>(*street, "idle");
        AddTrigger("gate_to_square.trg", *steps);
        AddTrigger("square.trg", *idle);
    }
    void TearDown() override {
        street.reset();
        delete TheSynth;
        TheSynth = nullptr;
        Scenes::TearDown();
    }
    void AddTrigger(const char* name, Steps& steps) {
        auto* const trigger = Make<UITrigger>(*street, name);
        trigger->InsertProperty(DataArrayPtr(Symbol("anims"), 0), 0);
        trigger->SetProperty(DataArrayPtr(Symbol("anims"), 0, Symbol("anim")), &steps);
        trigger->Enter();
    }
    void Go(const char* view, bool snap = false) { street->ChangeView(street->Find<PanelDir>(view), snap); }
    void After(float seconds) {
        now += seconds;
        TheTaskMgr.SetUISeconds(now, false);
        TheTaskMgr.Poll();
        street->Poll();
    }

    std::unique_ptr<BackgroundDir> street;
    Steps *steps, *idle;
    float now = 0;
};

TEST_F(Street, IsWalkedFromViewToViewAndThenIdles) {
    Go("gate", true);
    After(0.1f);
    EXPECT_NEAR(steps->GetFrame(), 0, 0.1f);
    Go("square");
    After(0.5f);
    EXPECT_NEAR(steps->GetFrame(), 15, 0.1f);
    EXPECT_EQ(idle->GetFrame(), 0);
    After(0.6f);
    After(0.5f);
    EXPECT_NEAR(idle->GetFrame(), 15, 1) << "the way has ended, and the view's own trigger plays";

    // Without a way there it is shown at once.
    Go("gate", true);
    Go("quay");
    EXPECT_EQ(street->CurrentView(), Symbol("quay"));
    Go("nowhere");
    EXPECT_EQ(street->CurrentView(), Symbol("quay"));
}

TEST_F(Street, KnowsWhichViewsAreNeighbours) {
    for (const char* shot : {"gate_to_square.shot", "square_to_gate.shot", "odd.shot", "quay_to_moon.shot"})
        Make<CamShot>(*street, shot);
    const auto neighbours = [&](const char* view) {
        const DataNode answer = street->Send(
            Message("adjacent_views", DataNode(static_cast<Yrn::Object*>(street->Find<PanelDir>(view)))));
        const DataArray* const views = answer.Array();
        std::string names;
        for (int i = 0; i < views->Size(); ++i) {
            const Yrn::Object* const each = views->GetObj(i);
            names += each ? each->Name() : "-";
            names += " ";
        }
        return names;
    };
    EXPECT_EQ(neighbours("gate"), "square square - "); // the last is the one that the author has picked
    EXPECT_EQ(neighbours("quay"), "- ");

    const auto hidden = [&] { return !street->Find<PanelDir>("quay")->Showing(); };
    const Message hide("hide_non_adjacent_views",
                       DataNode(static_cast<Yrn::Object*>(street->Find<PanelDir>("gate"))));
    street->Send(hide);
    EXPECT_FALSE(hidden());
    street->SetProperty("isolate_view", DataNode(1));
    street->Send(hide);
    EXPECT_TRUE(hidden());
    EXPECT_TRUE(street->Find<PanelDir>("square")->Showing());
    EXPECT_TRUE(ThroughRecord(*street)->Property("isolate_view")->Int());
}

TEST_F(Street, ItsAuthorAimsShotsAtTheViews) {
    const auto place = [&](const char* view, float x) {
        auto* const panel = street->Find<PanelDir>(view);
        panel->SetLocalPos({x, 0, 0});
        return DataNode(static_cast<Yrn::Object*>(panel));
    };
    const DataNode gate = place("gate", 10), square = place("square", 20);
    auto *const way = Make<CamShot>(*street, "gate_to_square.shot"), *const outside = Make<CamShot>(
                                                                         *street, "quay_to_moon.shot");
    const auto ends = [](CamShot& shot) {
        std::string places;
        for (const CamShotFrame& key : shot.Keyframes()) places += MakeString("%g ", key.mWorldOffset.v.x);
        return places;
    };
    street->Send(Message("snap_camshot", DataNode(static_cast<Yrn::Object*>(way))));
    EXPECT_EQ(ends(*way), "10 20 ");
    EXPECT_GT(way->EndFrame(), 0) << "it takes its time from one to the other";
    place("square", 30);
    street->Send(Message("snap_shots_to_view", square));
    EXPECT_EQ(ends(*way), "10 30 ");
    EXPECT_EQ(ends(*outside), "");

    street->Send(Message("place_in_view", DataNode(steps), gate)); // which has no place
    auto* const bench = Make<RndTransformable>(*street, "bench");
    street->Send(Message("place_in_view", DataNode(static_cast<Yrn::Object*>(bench)), gate));
    ExpectNear(bench->WorldXfm().v, {10, 0, 0});

    street->Find<PanelDir>("gate")->SetProxyFile(FilePath("gate.tolv"), true);
    street->Send(Message("clear_proxies"));
    EXPECT_TRUE(street->Find<PanelDir>("gate")->ProxyFile().empty());
    street->Send(Message("show_all_views"));
    for (const char* const message : {"snap_camshot", "snap_shots_to_view", "place_in_view", "adjacent_views",
                                      "hide_non_adjacent_views", "change_view_dir"})
        street->Send(Message(message, DataNode(static_cast<Yrn::Object*>(nullptr)), DataNode(0)));
}

// ---- The map

class Map : public Scenes {
protected:
    void SetUp() override {
        Scenes::SetUp();
        WorldMapDir::Init();
        map = Scene<WorldMapDir>("map");
        globe = Make<RndTransformable>(*map, "world_all.trans");
        Make<RndMesh>(*map, "new_world_ocean.mesh")->SetSphere({{0, 0, 0}, 10});
        auto* const cam = Make<RndCam>(*map, "map.cam");
        cam->SetLocalPos({0, -100, 0});
        map->SetCam(cam);
        AddTown("east", {10, 0, 0});
        AddTown("west", {-10, 0, 0});
        AddTown("far", {0, 10, 0});
    }
    void TearDown() override {
        map->Exit();
        map.reset();
        WorldMapDir::Terminate();
        Scenes::TearDown();
    }
    void AddTown(const char* name, const Vector3& place) {
        auto* const marker = Make<RndTransformable>(*map, MakeString("marker_%s.mesh", name));
        marker->SetLocalPos(place);
        marker->DirtyLocalXfm().m.x = {0, 0, 1}; // all lie on the equator
        marker->SetTransParent(globe, false);
        auto* const mesh = Make<RndMesh>(*map, MakeString("%s.grp", name));
        mesh->SetSphere({{0, 0, 0}, 1});
        mesh->SetTransParent(marker, false);
        const DataNode towns = map->Send(Message("get_town_list"));
        towns.Array()->Append(DataNode(Symbol(name)));
    }
    void Select(const char* town) {
        map->Send(Message("sync", DataNode(Symbol(town)), DataNode(Symbol()), DataNode(0)));
    }
    void PollForSeconds(int seconds) {
        for (int frame = 1; frame <= 30 * seconds; ++frame) {
            TheTaskMgr.SetUISeconds(frame / 30.0f, false);
            TheTaskMgr.Poll();
            map->Poll();
        }
    }
    void ExpectInFront(const char* town) {
        ExpectNear(map->Find<RndTransformable>(MakeString("marker_%s.mesh", town))->WorldXfm().v,
                   {0, -10, 0});
    }

    std::unique_ptr<WorldMapDir> map;
    RndTransformable* globe;
};

TEST_F(Map, TurnsToTheTownAndHidesWhatIsBehind) {
    map->Enter();
    Select("east");
    ExpectInFront("east"); // at once
    map->DrawShowing();
    EXPECT_TRUE(map->Find<RndMesh>("east.grp")->Showing());
    EXPECT_FALSE(map->Find<RndMesh>("west.grp")->Showing()) << "it lies behind the globe";
    map->Poll();
    Select("west");
    ExpectInFront("east");
    PollForSeconds(7);
    ExpectInFront("west");
    Select("nowhere");
    map->Poll();
    ExpectInFront("west");
    EXPECT_TRUE(ThroughRecord(*map)->Property("do_culling")->Int());
}

TEST_F(Map, EndsWhatPlayedForATown) {
    auto* const lamps = Make<Steps>(*map, "lamps");
    Make<RndGroup>(*map, "east_anims.grp")->AddObject(lamps);
    map->Enter();
    Select("east");
    map->Poll();
    Select("west");
    PollForSeconds(7);
    EXPECT_EQ(lamps->GetFrame(), 30) << "also when that has only begun";
}

// ---- Waiting for a song

TEST_F(Scenes, WhoWaitsForASongTakesAPoseAndGetsTheOwnClipsBack) {
    const auto scene = Scene<LoadingPanelDir>("loading");
    auto* const own = Add<CharClipSet>("own");
    const auto stand = [&](const char* name) {
        auto* const figure = Make<CompositeCharacter>(*scene, name);
        auto* const driver = Make<CharDriver>(*figure, "main.drv");
        driver->SetClips(own);
        return driver;
    };
    const auto pose = [&](const char* name) { AddClip("clip", 1, 0, 0)->SetName(name, scene.get()); };
    scene->SetProperty("h2h_char_type", DataNode("bass"));
    CharDriver* const bass = stand("bass");
    CharDriver* const rival = stand("bass1");
    CharDriver* const idle = stand("vocals"); // has no pose
    pose("bass_pose");
    pose("h2h_pose_1");
    auto* const poses = Add<CharClipSet>("poses");
    scene->SetProperty("clip_set", DataNode(static_cast<Yrn::Object*>(poses)));

    scene->Enter();
    EXPECT_STREQ(bass->FirstClip()->Name(), "bass_pose");
    EXPECT_STREQ(rival->FirstClip()->Name(), "h2h_pose_1");
    EXPECT_EQ(bass->GetClips(), poses);
    EXPECT_EQ(idle->GetClips(), own);
    scene->Exit();
    EXPECT_EQ(bass->GetClips(), own);
    EXPECT_EQ(rival->GetClips(), own);

    EXPECT_STREQ(ThroughRecord(*scene)->Property("h2h_char_type")->Str(), "bass");
}

// The scene's author takes the poses from a file of clips, and looks at one as bare bones.
TEST_F(Scenes, PosesComeFromAFileOfClips) {
    const TempFolder folder;
    TheLoadMgr.Init();
    TheLoadMgr.RegisterFactory("tolv", DirLoader::New);
    Yrn::Object::Register<CharClipSet>();
    Yrn::Object::Register<CharClipSamples>();
    DirLoader::SetCacheMode(false);
    CharClipSet set;
    set.SetName("poses", &set);
    for (const auto& [frame, x] : {std::pair("frame_0", 1.0f), {"frame_1", 2.0f}, {"frame_3", 4.0f}})
        AddClip("clip", 1, x, x)->SetName(frame, &set);
    ASSERT_TRUE(DirLoader::SaveObjects("poses.tolv", &set));

    const auto scene = Scene<LoadingPanelDir>("loading");
    auto* const guitarist = Make<CompositeCharacter>(*scene, "guitar");
    auto* const driver = Make<CharDriver>(*guitarist, "main.drv");
    auto *const pelvis = Make<RndTransformable>(*scene, "bone_pelvis.mesh"), *const hip =
                                                                                 Make<RndTransformable>(
                                                                                     *scene, "bone_hip.mesh");
    auto* const arm = Make<RndMesh>(*scene, "arm.mesh");
    AddClip("clip", 1, 9, 9)->SetName("bass_pose", scene.get());
    arm->SetShowing(false);
    scene->Enter();
    EXPECT_FALSE(driver->FirstClip());
    for (int times = 0; times < 2; ++times) { // the second takes the place of the first
        scene->SetProperty("clip_file_path", "poses.tolv");
        scene->Send(Message("import_clip"));
        EXPECT_TRUE(scene->TryFind<CharClip>("vocal_pose"));
        EXPECT_TRUE(scene->TryFind<CharClip>("drum_pose"));
        EXPECT_FALSE(scene->TryFind<CharClip>("bass_pose")) << "the file has none";
        ASSERT_TRUE(driver->FirstClip());
        EXPECT_STREQ(driver->FirstClip()->Name(), "guitar_pose");
    }
    scene->SetProperty("edit_char", static_cast<Yrn::Object*>(guitarist));
    EXPECT_EQ(pelvis->TransParent(), guitarist);
    EXPECT_FLOAT_EQ(hip->LocalXfm().v.x, 2);
    EXPECT_TRUE(arm->Showing());
    EXPECT_FALSE(guitarist->Showing());

    scene->SetProperty("clip_file_path", "");
    scene->Send(Message("import_clip"));
    EXPECT_FALSE(scene->Property("clip_set")->GetObj());
    EXPECT_FALSE(scene->TryFind<CharClip>("guitar_pose"));
    scene->Send(Message("restore_clips"));
    scene->Exit();
    DirLoader::SetCacheMode(true);
}

} // namespace

// Camera shots: which keyframes count when, what they make of the camera, and who runs them.
#include "tests/world/WorldScene.h"

#include "render/Mesh.h"
#include "system/Joypad.h"
#include "world/FreeCamera.h"

namespace {

// A keyframe in a line: held and blended for so many frames, from a place on the x axis.
struct Key {
    float duration, blend, x;
};

class CameraShots : public WorldScene {
protected:
    CamShot* AddShot(const char* name, std::initializer_list<Key> keys, const char* category = "") {
        auto* const shot = AddTo<CamShot>(name);
        for (const Key& key : keys) {
            shot->Keyframes().push_back();
            CamShotFrame& frame = shot->Keyframes().back();
            frame.mDuration = key.duration;
            frame.mBlend = key.blend;
            frame.mWorldOffset.v.x = key.x;
        }
        shot->CacheFrames();
        shot->SetProperty("category", Symbol(category));
        return shot;
    }
    float CameraAt(CamShot* shot, float frame) {
        shot->SetFrame(frame, 1);
        return cam->LocalXfm().v.x;
    }
    RndTransformable* AddAt(const Vector3& place) {
        auto* const mark = AddTo<RndMesh>("mark");
        mark->SetLocalPos(place);
        return mark;
    }
    Vector2 OnScreen(const Vector3& place) {
        Vector2 screen;
        cam->WorldToScreen(place, screen);
        return screen;
    }
};

} // namespace

TEST_F(CameraShots, HoldEachKeyframeAndBlendIntoTheNext) {
    CamShot* const shot = AddShot("a", {{10, 20, 0}, {0, 0, 100}});
    EXPECT_EQ(shot->EndFrame(), 30);
    for (const auto& [frame, x] :
         {std::pair(-5, 0), {0, 0}, {10, 0}, {15, 25}, {20, 50}, {30, 100}, {99, 100}})
        EXPECT_NEAR(CameraAt(shot, frame), x, 1e-3f) << frame;
    // Eased, it still starts, halves and ends where it did.
    shot->Keyframes()[0].mBlendEase = 3;
    for (const auto& [frame, x] : {std::pair(10, 0), {20, 50}, {30, 100}})
        EXPECT_NEAR(CameraAt(shot, frame), x, 1e-3f);
    EXPECT_LT(CameraAt(shot, 13), 15);
}

// As a big screen does, which shows a shot beside the one that runs.
TEST_F(CameraShots, PlaceAnotherCameraAndLeaveTheWorlds) {
    CamShot *const running = AddShot("a", {{10, 0, 3}}), *const shown = AddShot("b", {{10, 0, 7}});
    running->StartAnim();
    EXPECT_EQ(CameraAt(running, 1), 3);
    auto* const screen = AddTo<RndCam>("screen.cam");
    shown->PlaceCamera(*screen);
    EXPECT_EQ(screen->LocalXfm().v.x, 7);
    EXPECT_EQ(cam->LocalXfm().v.x, 3);
    EXPECT_EQ(CamShot::sCurrent, running);
    EXPECT_EQ(shown->GetCam(), cam);
    running->EndAnim();
}

TEST_F(CameraShots, LoopBackToTheirLoopKeyframe) {
    CamShot* const shot = AddShot("a", {{10, 0, 0}, {10, 0, 100}, {10, 5, 200}});
    shot->SetProperty("looping", 1);
    shot->SetProperty("loop_keyframe", 1);
    for (const auto& [frame, x] : {std::pair(5, 0), {15, 100}, {25, 200}, {33, 140}, {40, 100}, {58, 140}})
        EXPECT_NEAR(CameraAt(shot, frame), x, 1e-3f) << frame;
    // Nothing lies between a last keyframe without length and itself.
    shot->Keyframes()[2].mDuration = shot->Keyframes()[2].mBlend = 0;
    shot->CacheFrames();
    shot->SetProperty("loop_keyframe", 2);
    EXPECT_EQ(CameraAt(shot, 1000), 200);
}

TEST_F(CameraShots, ShowTargetsWhereTheyShouldBeOnTheScreen) {
    auto* const singer = AddTo<RndTransformable>("singer");
    singer->SetLocalPos({3, 40, 5});
    CamShot* const shot = AddShot("a", {{10, 20, 0}, {0, 0, 30}});
    for (CamShotFrame& frame : shot->Keyframes()) {
        frame.mTargets.push_back();
        frame.mTargets[0].SetEntity(singer);
        frame.mScreenOffset = {0.5f, 0.25f};
    }
    for (const float frame : {0, 14, 20, 27, 40}) {
        shot->SetFrame(frame, 1);
        const Vector2 seen = OnScreen(singer->WorldXfm().v);
        EXPECT_NEAR(seen.x, 0.75f, 0.02f) << frame;
        EXPECT_NEAR(seen.y, 0.375f, 0.02f) << frame;
    }
}

TEST_F(CameraShots, RideOnTheirParentAndStayAboveTheirTarget) {
    auto* const drummer = AddTo<RndTransformable>("drummer");
    drummer->SetLocalPos({10, 20, 30});
    CamShot* const shot = AddShot("a", {{10, 0, 2}});
    CamShotFrame& frame = shot->Keyframes()[0];
    frame.mParent.SetEntity(drummer);
    shot->SetFrame(0, 1);
    ExpectNear(cam->LocalXfm().v, {12, 20, 30});

    frame.mTargets.push_back();
    frame.mTargets[0].SetEntity(drummer);
    shot->SetProperty("clamp_height", 4.0f);
    shot->SetFrame(0, 1);
    EXPECT_NEAR(cam->LocalXfm().v.z, 34, 1e-3f);
}

TEST_F(CameraShots, KeepTheirViewWhenTheirTargetsChange) {
    auto* const singer = AddTo<RndTransformable>("singer");
    singer->SetLocalPos({3, 40, 5});
    CamShot* const shot = AddShot("a", {{10, 0, 2}});
    shot->SetFrame(0, 1);
    const Vector2 before = OnScreen({3, 40, 5});
    const DataNode zero(0);
    DataArrayPtr path(Symbol("keyframes"), zero, Symbol("targets"), zero);
    shot->InsertProperty(path, DataNode(static_cast<Yrn::Object*>(nullptr)));
    shot->SetProperty(DataArrayPtr(DataReadString("keyframes 0 targets 0 entity", ScriptTrust::kDisc)),
                      static_cast<Yrn::Object*>(singer));
    shot->SetFrame(0, 1);
    const Vector2 after = OnScreen({3, 40, 5});
    EXPECT_NEAR(before.x, after.x, 0.01f);
    EXPECT_NEAR(before.y, after.y, 0.01f);
}

TEST_F(CameraShots, ShakeWithinTheirReach) {
    CamShot* const shot = AddShot("a", {{1000, 0, 50}});
    CamShotFrame& frame = shot->Keyframes()[0];
    frame.mShakeNoiseFreq = 1;
    frame.mShakeNoiseAmp = 4;
    shot->StartAnim();
    float furthest = 0;
    for (int i = 1; i < 600; ++i) {
        FrameAt(i / 60.0f);
        const float before = cam->LocalXfm().v.x;
        furthest = std::max(furthest, std::abs(CameraAt(shot, i / 2.0f) - 50));
        EXPECT_TRUE(i == 1 || std::abs(cam->LocalXfm().v.x - before) < 2) << "it swings and never jumps";
    }
    EXPECT_GT(furthest, 0.5f);
    EXPECT_LT(furthest, 8);
    shot->EndAnim();
}

TEST_F(CameraShots, FollowTheirPathBesideIt) {
    auto* const path = AddTo<RndTransAnim>("path");
    path->TransKeys().Add({0, 0, 0}, 0, true);
    path->TransKeys().Add({100, 0, 0}, 20, true);
    CamShot* const shot = AddShot("a", {{10, 0, 2}, {10, 0, 50}});
    shot->SetProperty("path", static_cast<Yrn::Object*>(path));
    for (const auto& [frame, x] : {std::pair(0.0f, 2.0f), {5, 27}, {15, 77}, {20, 102}})
        EXPECT_NEAR(CameraAt(shot, frame), x, 0.01f) << frame;
    auto* const lift = AddTo<RndTransformable>("lift");
    lift->SetLocalPos({1000, 0, 0});
    shot->SetProperty("relative_to", static_cast<Yrn::Object*>(lift));
    EXPECT_NEAR(CameraAt(shot, 5), 1027, 0.01f);
}

// What animates a shot must be as long as its path; a property animation is made so.
TEST_F(CameraShots, TakeAnimationsOfTheirPathsLength) {
    auto* const path = AddTo<RndTransAnim>("path");
    path->TransKeys().Add({}, 0, true);
    path->TransKeys().Add({}, 20, true);
    CamShot* const shot = AddShot("a", {{20, 0, 0}});
    auto* const zoom = AddTo<RndCamAnim>("zoom");
    auto* const sway = AddTo<RndPropAnim>("sway");
    const auto takes = [&](const char* property, Yrn::Object* anim) {
        shot->SetProperty(property, anim);
        return shot->Property(property)->GetObj() == anim;
    };
    EXPECT_FALSE(takes("prop_anim", sway)) << "there is no path";
    shot->SetProperty("path", static_cast<Yrn::Object*>(path));
    EXPECT_FALSE(takes("cam_anim", zoom)) << "it has no length";
    EXPECT_TRUE(takes("prop_anim", sway));
    EXPECT_EQ(sway->StartFrame(), 0);
    EXPECT_EQ(sway->EndFrame(), 20);
}

TEST_F(CameraShots, HideAndShowThingsOnlyWhileTheyRun) {
    auto *const wall = AddTo<RndMesh>("wall"), *const hidden = AddTo<RndMesh>("hidden"),
                *const door = AddTo<RndMesh>("door");
    hidden->SetShowing(false);
    door->SetShowing(false);
    CamShot* const shot = AddShot("a", {{10, 0, 0}});
    for (RndMesh* const mesh : {wall, hidden})
        shot->InsertProperty(DataArrayPtr(Symbol("hide_list"), 0), DataNode(mesh));
    shot->InsertProperty(DataArrayPtr(Symbol("show_list"), 0), DataNode(door));
    shot->StartAnim();
    EXPECT_FALSE(wall->Showing());
    EXPECT_TRUE(door->Showing());
    delete shot; // of a song that ends
    EXPECT_TRUE(wall->Showing());
    EXPECT_FALSE(hidden->Showing());
    EXPECT_FALSE(door->Showing());
    EXPECT_EQ(CamShot::sCurrent, nullptr);
}

TEST_F(CameraShots, TellTheirScriptsWhatHappens) {
    CamShot* const shot = AddShot("a", {{30, 0, 0}});
    Type(shot, R"((test (start_shot {set $log (start)}) (shot_started {push_back $log started})
                   (shot_over {push_back $log over}) (stop_shot {push_back $log stop})))");
    world->GetCameraManager().StartCameraShot(shot);
    for (const float time : {1.0f, 1.5f, 2.5f, 3.0f}) FrameAt(time);
    world->GetCameraManager().Enter();
    EXPECT_STREQ(DataVariable("log").LiteralArray()->Str(0), "start");
    const DataArray& log = *DataVariable("log").LiteralArray();
    ASSERT_EQ(log.Size(), 4);
    EXPECT_STREQ(log.Str(1), "started");
    EXPECT_STREQ(log.Str(2), "over");
    EXPECT_STREQ(log.Str(3), "stop");
    DataVariable("log") = 0;
}

TEST_F(CameraShots, SplitAKeyframeOfAShotThatKeepsItsOwnTime) {
    CamShot* const shot = AddShot("a", {{20, 10, 0}, {5, 0, 100}});
    shot->SplitKeyframe(12, 4, 6);
    EXPECT_EQ(shot->Keyframes().size(), 2u);
    shot->SetProperty("persistent", 1);
    shot->SplitKeyframe(12, 4, 6);
    ASSERT_EQ(shot->Keyframes().size(), 3u);
    EXPECT_EQ(shot->Keyframes()[0].mDuration, 8);
    EXPECT_EQ(shot->Keyframes()[0].mBlend, 4);
    EXPECT_EQ(shot->Keyframes()[1].mDuration, 12);
    EXPECT_EQ(shot->Keyframes()[1].mBlend, 6);
    EXPECT_EQ(shot->EndFrame(), 35);
}

TEST_F(CameraShots, SurviveTheirRecord) {
    auto* const singer = Add<RndTransformable>("singer");
    CamShot* const shot = Add<CamShot>("shot");
    shot->Keyframes().resize(2);
    CamShotFrame& frame = shot->Keyframes()[1];
    frame.mDuration = 12;
    frame.SetFieldOfView(70);
    frame.mTargets.push_back();
    frame.mTargets[0].SetEntity(singer);
    frame.mParentFirstFrame = true;
    frame.mWorldOffset.v = {1, 2, 3};
    shot->SetProperty("category", Symbol("far"));
    shot->SetProperty("flags", 6);
    CamShot* const copy = Reloaded(shot, "copy");
    ASSERT_EQ(copy->Keyframes().size(), 2u);
    const CamShotFrame& read = copy->Keyframes()[1];
    EXPECT_EQ(read.mTargets[0].Resolve(), singer);
    EXPECT_NEAR(read.FieldOfView(), 70, 1e-3f);
    EXPECT_TRUE(read.mParentFirstFrame);
    EXPECT_EQ(read.mWorldOffset.v, Vector3(1, 2, 3));
    EXPECT_EQ(copy->EndFrame(), 12);
    EXPECT_EQ(copy->Category(), Symbol("far"));
    EXPECT_EQ(copy->Flags(), 6);
}

TEST_F(CameraShots, ReadRecordsFromBeforeThereWereKeyframes) {
    for (const float duration : {0.0f, 60.0f}) {
        MemStream stream(kBigEndian);
        stream << 12;
        WriteObjectRecord(stream);
        WriteAnimRecord(stream);
        stream << 1.0f << 0.5f << Transform({}, {1, 0, 0}) << Transform({}, {2, 0, 0}) << Vector2()
               << Vector2();
        stream << 0.0f << duration << 1.0f << 500.0f << false << 0.25f << 0.0f << 0.0f << 0.5f << -1.0f;
        stream << 0 << 49 << ""
               << "" << true;                                     // targets, parent
        stream << "" << 0.0f << "far" << 0 << 0 << -1 << 0 << ""; // path to crowd
        CamShot* const shot = Loaded<CamShot>(stream, "old");
        ASSERT_EQ(shot->Keyframes().size(), duration > 0 ? 2u : 1u);
        EXPECT_EQ(shot->Keyframes().back().mWorldOffset.v.x, 2);
        EXPECT_EQ(shot->Keyframes().back().mBlurDepth, 0.75f);
        EXPECT_EQ(shot->EndFrame(), duration);
    }
}

// ---- Who runs them

TEST_F(CameraShots, ComeInTurnWithinTheirCategory) {
    for (const char* name : {"a", "b", "c"}) AddShot(name, {{30, 0, 0}}, "far");
    AddShot("near", {{30, 0, 0}}, "near");
    CameraManager& manager = world->GetCameraManager();
    std::vector<CamShot*> order;
    for (int i = 0; i < 6; ++i) order.push_back(manager.FindCameraShot("far"));
    EXPECT_EQ(std::set(order.begin(), order.end()).size(), 3u);
    EXPECT_TRUE(std::equal(order.begin(), order.begin() + 3, order.begin() + 3));
    EXPECT_EQ(manager.FindCameraShot("nowhere"), nullptr);

    delete order[0]; // a song took its shots along
    for (int i = 0; i < 4; ++i) EXPECT_NE(manager.FindCameraShot("far"), nullptr);
    CamShot* const late = AddShot("late", {{30, 0, 0}}, "nowhere");
    EXPECT_EQ(manager.FindCameraShot("nowhere"), nullptr);
    world->SyncObjects();
    EXPECT_EQ(manager.FindCameraShot("nowhere"), late);
}

TEST_F(CameraShots, StartWithTheNextPolledFrame) {
    CamShot *const first = AddShot("first", {{90, 0, 5}}), *const second = AddShot("second", {{90, 0, 7}});
    CameraManager& manager = world->GetCameraManager();
    FrameAt(10);
    manager.StartCameraShotByName("first");
    manager.StartCameraShotByName("world.cam"); // no shot
    EXPECT_EQ(manager.CurrentShot(), nullptr);
    FrameAt(11);
    EXPECT_EQ(manager.CurrentShot(), first);
    EXPECT_EQ(cam->LocalXfm().v.x, 5);
    FrameAt(12);
    EXPECT_NEAR(first->GetFrame(), 30, 1e-3f);

    // A shot may ask for another one while it starts.
    Type(second, "(test (start_shot {$world start_shot_by_name first}))");
    manager.StartCameraShot(second);
    FrameAt(13);
    EXPECT_EQ(manager.CurrentShot(), second);
    FrameAt(14);
    EXPECT_EQ(manager.CurrentShot(), first);
}

TEST_F(CameraShots, ALostSongKeepsItsLastShot) {
    CamShot *const lose = AddShot("lose", {{90, 0, 5}}, "lose"), *const other =
                                                                     AddShot("other", {{90, 0, 7}});
    CameraManager& manager = world->GetCameraManager();
    manager.StartCameraShot(lose);
    FrameAt(1);
    manager.StartCameraShot(other);
    FrameAt(2);
    EXPECT_EQ(manager.CurrentShot(), lose);
    EXPECT_EQ(manager.NextShot(), nullptr);
    world->Enter();
    EXPECT_EQ(manager.CurrentShot(), nullptr);
}

TEST_F(CameraShots, ADevelopersPadFliesTheCamera) {
    SetTheWorld(world.get());
    TheTaskMgr.SetUISeconds(0, true);
    cam->SetLocalPos({1, 2, 3});
    JoypadData& pad = *JoypadGetPadData(0);
    FreeCamera& flight = *world->GetCameraManager().GetFreeCam(0);
    const auto expectAfterATenth = [&](const char* when, const Vector3& place) {
        TheTaskMgr.SetUISeconds(TheTaskMgr.UISeconds() + 0.1f, false);
        world->GetCameraManager().Poll();
        for (const auto& [got, expected] : {std::pair(cam->WorldXfm().v.x, place.x),
                                            {cam->WorldXfm().v.y, place.y},
                                            {cam->WorldXfm().v.z, place.z}})
            EXPECT_NEAR(got, expected, 0.01f) << when;
    };
    expectAfterATenth("nothing is pressed", {1, 2, 3});
    pad.mAxes[kAxisRY] = -1;
    expectAfterATenth("forward", {1, 22, 3});
    flight.Send(Message("set_rot", 0, 0, 90));
    expectAfterATenth("forward, turned to the left", {-19, 22, 3});
    flight.Send(Message("set_frozen", 1));
    expectAfterATenth("frozen", {-19, 22, 3});
    flight.Send(Message("set_parent", static_cast<Yrn::Object*>(AddAt({100, 0, 0}))));
    expectAfterATenth("from somebody else's place", {81, 22, 3});
    pad.mAxes[kAxisRY] = 0;
    world->GetCameraManager().DeleteFreeCam();
    SetTheWorld(nullptr);
}

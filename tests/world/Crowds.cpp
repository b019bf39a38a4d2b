// Crowds: who is there, and who is drawn as a figure; and the small classes of a venue.
#include "tests/world/WorldScene.h"

#include "core/MakeString.h"
#include "world/EventAnim.h"
#include "world/World.h"

namespace {

class Crowds : public WorldScene {
protected:
    void SetUp() override {
        WorldScene::SetUp();
        WorldInit();
        SetTheWorld(world.get());
        crowd = Add<WorldCrowd>("crowd");
        crowd->Characters().push_back();
        crowd->Characters().back().mCharacter = Add<Character>("fan");
        crowd->Create();
        for (int i = 0; i < 10; ++i) Instances().emplace_back(Transform({}, Vector3(float(i), 0, 0)));
    }
    void TearDown() override {
        world.reset();
        dir.DeleteObjects();
        WorldTerminate();
        WorldScene::TearDown();
    }
    RndMultiMesh::InstanceList& Instances() { return crowd->Characters().front().mMulti->Instances(); }
    std::string Order() {
        std::string order;
        for (const WorldCrowd::Instance& instance : Instances())
            order += std::to_string(int(instance.xfm.v.x));
        return order;
    }
    WorldCrowd* crowd = nullptr;
};

} // namespace

TEST_F(Crowds, KeepTheirOrderWhenTheyAreThinnedOut) {
    for (const auto& [fullness, order] :
         {std::pair(0.5f, "56789"), {0.3f, "789"}, {1, "0123456789"}, {-3, ""}, {7, "0123456789"}}) {
        crowd->SetFullness(fullness, 1);
        EXPECT_EQ(Order(), order) << fullness;
    }
}

TEST_F(Crowds, ChosenPlacesBecomeFiguresAndComeBack) {
    crowd->SetFullness(0.5f, 1);
    // Also what a damaged shot may name: places twice, and places that are none.
    crowd->Set3DCharList({{0, 7}, {0, 3}, {0, 7}, {0, 99}, {0, -1}, {4, 0}});
    EXPECT_EQ(crowd->Characters().front().mPlaces3D.size(), 2u);
    EXPECT_EQ(Order(), "5689");
    crowd->SetFullness(1, 0.5f);
    EXPECT_EQ(crowd->Characters().front().mNumShown3D, 1);
    crowd->Set3DCharList({});
    EXPECT_EQ(Order(), "0123456789");

    crowd->Set3DCharList({{0, 3}});
    WorldCrowd* const copy = Reloaded(crowd, "copy");
    EXPECT_EQ(copy->Characters().front().mMulti->Instances().size(), 10u);
    EXPECT_EQ(Order(), "0123456789");
}

// In an editor, which selects the places of a crowd by objects that stand for them.
TEST_F(Crowds, ShotsTakeTheChosenPlaces) {
    auto* const shot = AddTo<CamShot>("shot");
    shot->InsertProperty(DataArrayPtr(Symbol("crowds"), 0), 0);
    shot->SetProperty(DataArrayPtr(Symbol("crowds"), 0, Symbol("crowd")), static_cast<Yrn::Object*>(crowd));
    const auto choose = [&](int place, const char* message) {
        RndMultiMeshProxy chosen;
        chosen.SetMultiMesh(crowd->Characters().front().mMulti.get(), std::next(Instances().begin(), place));
        shot->Send(Message(message, 0));
        return Order();
    };
    EXPECT_EQ(choose(3, "add_3d_crowd"), "012456789");
    EXPECT_EQ(choose(7, "set_3d_crowd"), "012345679");
    shot->Send(Message("clear_3d_crowd", 0));
    EXPECT_EQ(Order(), "0123456789");
}

TEST_F(Crowds, ShareOutCommandsByWeight) {
    for (int i = 1; i < 8; ++i) {
        crowd->Characters().push_back();
        crowd->Characters().back().mCharacter = Add<Character>(MakeString("fan%d", i));
    }
    Run("{set $few 0} {set $many 0}");
    Run("{do {set $few 0} {set $many 0} {crowd iterate_frac (1 {++ $few}) (3 {++ $many})}}");
    EXPECT_EQ(DataVariable("few").Int(), 2);
    EXPECT_EQ(DataVariable("many").Int(), 6);
    Run("{crowd iterate_frac (0 {++ $few})}");
    Run("{crowd iterate_frac 1}"); // which is no share
    EXPECT_EQ(DataVariable("few").Int(), 2);
}

TEST_F(Crowds, EventAnimationsFireWhatTheyPass) {
    auto* const anim = Add<EventAnim>("anim");
    auto* const trigger = Add<EventTrigger>("trigger");
    Type(trigger, "(test (trigger {++ $fired}))");
    DataVariable("fired") = 0;
    Run(R"({do {anim insert (keys 0) ''} {anim insert (keys 0 events 0) ''} {anim set (keys 0 events 0 dir) scene}
            {anim set (keys 0 events 0 event) trigger} {anim set (keys 0 time) 10.0}
            {anim insert (keys 1) ''} {anim set (keys 1 time) 5.0}})");
    EXPECT_EQ(anim->EndFrame(), 10);
}

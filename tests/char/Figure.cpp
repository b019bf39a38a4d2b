// The figure as a whole: the order of its modifiers, how it is drawn and placed, and the way that its clips
// take it.
#include "char/CharBoneLinks.h"
#include "char/CharBonesBlender.h"
#include "char/CharClipSet.h"
#include "char/CharDriver.h"
#include "char/CharEyes.h"
#include "char/CharGuitarString.h"
#include "char/CharIKRod.h"
#include "char/CharMirror.h"
#include "char/CharPollGroup.h"
#include "char/CharServoBone.h"
#include "char/CharSleeve.h"
#include "char/Character.h"
#include "char/Waypoint.h"
#include "core/MakeString.h"
#include "core/Trig.h"
#include "render/Mesh.h"
#include "tests/char/Band.h"

#include <map>
#include <set>

namespace {

// A modifier that reads and changes what it is told, and notes when it runs.
class Modifier : public CharPollable {
    OBJECT_CLASS(Modifier, "Modifier", RndPollable);

public:
    void Poll() override { sLog += Name(); }
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override {
        changedBy.insert(changedBy.end(), reads.begin(), reads.end());
        change.insert(change.end(), changes.begin(), changes.end());
    }
    std::vector<Yrn::Object*> reads, changes;
    static std::string sLog;
};
std::string Modifier::sLog;
const Messages<Modifier> Modifier::kMessages = {};
const Properties<Modifier> Modifier::kProperties = {};

class Drawn : public RndDrawable {
    OBJECT_CLASS(Drawn, "Drawn", RndDrawable);

public:
    void DrawShowing() override { sLog += Name(); }
    RndDrawable* CollideShowing(const Segment&, float&, Plane&) override { return this; }
    static std::string sLog;
};
std::string Drawn::sLog;
const Messages<Drawn> Drawn::kMessages = {};
const Properties<Drawn> Drawn::kProperties = {};

class Figure : public Band {
protected:
    void SetUp() override {
        Band::SetUp();
        Yrn::Object::Register<RndTransformable>();
        figure = Add<Character>("figure");
        Modifier::sLog = Drawn::sLog = "";
    }
    template <class T> T* Part(const char* name) {
        T* const part = new T;
        part->SetName(name, figure);
        return part;
    }
    std::string Polled() {
        Modifier::sLog = "";
        figure->SyncObjects();
        figure->Poll();
        return Modifier::sLog;
    }
    RndGroup* Group(const char* name, Yrn::Object* member) {
        auto* const group = Part<RndGroup>(name);
        group->AddObject(member);
        return group;
    }

    Character* figure;
};

// ---- The order of modifiers

TEST_F(Figure, ModifiersRunAfterThoseTheyReadFrom) {
    auto *b = Part<Modifier>("b"), *a = Part<Modifier>("a"), *z = Part<Modifier>("z");
    EXPECT_EQ(Polled(), "abz");

    auto *arm = Part<RndTransformable>("arm"), *elbow = Part<RndTransformable>("elbow"),
         *hand = Part<RndTransformable>("hand");
    elbow->SetTransParent(arm, false);
    hand->SetTransParent(elbow, false);
    z->changes = {arm, nullptr};
    a->reads = {hand};
    EXPECT_EQ(Polled(), "zab") << "the hand hangs on the arm";

    z->reads = {b};
    b->changes = {b};
    a->changes = {z}; // a circle of a and z
    EXPECT_EQ(Polled().size(), 3u);
}

// One frame is enough for a chain of them, whatever their names; what has nothing to work on is no trouble.
TEST_F(Figure, LinksPassOnTheSameFramesPlaces) {
    std::map<std::string, RndTransformable*> bones;
    for (const char* const name : {"source", "arm", "cuff", "glove", "ring"})
        bones[name] = Part<RndTransformable>(name);
    bones["cuff"]->SetTransParent(bones["arm"], false);
    bones["source"]->SetLocalPos({5, 0, 0});
    const auto set = [](Yrn::Object* modifier,
                        std::initializer_list<std::pair<DataArrayPtr, DataNode>> settings) {
        for (const auto& [path, value] : settings) modifier->SetProperty(path, value);
    };
    const auto of = [](auto... path) { return DataArrayPtr(DataNode(path)...); };
    const Symbol dest("dest"), bonesList("bones");
    auto* const copy = Part<CharTransCopy>("4.copy");
    set(copy, {{of(Symbol("src")), DataNode(bones["source"])}, {of(dest), DataNode(bones["arm"])}});
    auto* const offset = Part<CharBoneOffset>("3.offset");
    set(offset, {{of(dest), DataNode(bones["cuff"])}, {of(Symbol("offset"), Symbol("y")), 2.0f}});
    auto* const blend = Part<CharBlendBone>("2.blend");
    blend->InsertProperty(of(bonesList, 0), 0);
    set(blend, {{of(dest), DataNode(bones["glove"])},
                {of(bonesList, 0, Symbol("bone")), DataNode(bones["cuff"])},
                {of(bonesList, 0, Symbol("weight")), 1.0f},
                {of(Symbol("pos")), 1}});
    auto* const box = Part<CharPosConstraint>("1.box");
    box->InsertProperty(of(Symbol("targets"), 0), DataNode(bones["ring"]));
    set(box, {{of(Symbol("source")), DataNode(bones["glove"])}});
    for (const char* const side : {"x", "y", "z"}) {
        box->SetProperty(of(Symbol("box"), Symbol(MakeString("min_%s", side))), -1.0f);
        box->SetProperty(of(Symbol("box"), Symbol(MakeString("max_%s", side))), 1.0f);
    }
    Part<CharGuitarString>("string"), Part<CharIKRod>("rod"), Part<CharMirror>("mirror");
    Part<CharBonesBlender>("blender"), Part<CharSleeve>("sleeve");
    figure->SyncObjects();
    figure->Enter();
    figure->Poll();
    ExpectNear(bones["cuff"]->WorldXfm().v, {5, 2, 0});
    ExpectNear(bones["glove"]->WorldXfm().v, {5, 2, 0});
    ExpectNear(bones["ring"]->WorldXfm().v, {4, 1, 0});
}

TEST_F(Figure, CirclesRunTheLaterNameFirst) {
    auto *p = Part<Modifier>("p"), *q = Part<Modifier>("q");
    auto *x = Part<RndTransformable>("x"), *y = Part<RndTransformable>("y");
    p->reads = q->changes = {x};
    q->reads = p->changes = {y};
    EXPECT_EQ(Polled(), "qp");
}

TEST_F(Figure, GroupsRunTheirMembersInTheirOwnOrder) {
    auto *y = Part<Modifier>("y"), *x = Part<Modifier>("x"), *z = Part<Modifier>("z");
    auto* const bone = Part<RndTransformable>("bone");
    auto* const group = Part<CharPollGroup>("group");
    for (const char* name : {"x", "y", "group"}) {
        const DataArrayPtr path(DataNode(Symbol("polls")),
                                DataNode(group->PropertySize(DataArrayPtr(DataNode(Symbol("polls"))))));
        group->InsertProperty(path, DataNode(figure->FindObject(name)));
    }
    z->changes = {bone};
    y->reads = {bone};
    EXPECT_EQ(Polled(), "zxy") << "it holds itself too, and z changes what y reads";
    delete x;
    EXPECT_EQ(Polled(), "zy");
}

// ---- Drawing

TEST_F(Figure, DrawsTheLevelThatSuitsItsSize) {
    auto* const always = Part<Drawn>("!");
    const auto drawn = [&](int lod) {
        Drawn::sLog = "";
        figure->SetForceLod(lod);
        figure->DrawShowing();
        return Drawn::sLog;
    };
    figure->SyncObjects();
    EXPECT_EQ(drawn(0), "!") << "there are no levels";
    for (const auto& [name, size] : {std::pair("0", 0.5f), std::pair("1", 0.2f)}) {
        const DataArrayPtr path(DataNode(Symbol("lods")), DataNode(size < 0.5f));
        figure->InsertProperty(path, DataNode(0));
        path->Append(DataNode(Symbol("group")));
        figure->SetProperty(path, DataNode(Group(MakeString("lod%s.grp", name), Part<Drawn>(name))));
        path->Node(2) = DataNode(Symbol("screen_size"));
        figure->SetProperty(path, DataNode(size));
    }
    figure->SyncObjects();
    EXPECT_EQ(drawn(-1), "!0") << "without a camera it is as large as can be";
    EXPECT_EQ(drawn(1), "!1");
    EXPECT_EQ(drawn(5), "!1");
    figure->SetDrawMode(Character::kCharDrawTranslucent);
    EXPECT_EQ(drawn(0), "");
    figure->SetDrawMode(Character::kCharDrawAll);
    always->SetShowing(false);
    figure->SyncDrawables();
    EXPECT_EQ(drawn(0), "0");

    const auto hit = [&](int lod) {
        float distance = 1;
        Plane plane;
        figure->SetForceLod(lod);
        const RndDrawable* const drawable = figure->CollideShowing({}, distance, plane);
        return std::string(drawable ? drawable->Name() : "");
    };
    EXPECT_EQ(hit(-1), "0") << "the finest one";
    EXPECT_EQ(hit(1), "1");
    always->SetShowing(true);
    EXPECT_EQ(hit(1), "!");
}

// A box at height 2, lit from straight above and then from the side, onto the floor.
TEST_F(Figure, ShadowsFallAwayFromEachLight) {
    auto* const bone = Part<RndTransformable>("bone_hip.trans");
    auto* const mesh = Part<RndMesh>("shadow.mesh");
    bone->SetLocalPos({0, 0, 2});
    mesh->SetTransParent(bone, false);
    figure->SetShadow(Group("shadow.grp", mesh));
    figure->SyncObjects();
    EXPECT_NE(mesh->TransParent(), bone);

    Transform light; // shines along y
    light.v = {0, 0, 10};
    light.m.Set(1, 0, 0, 0, 0, -1, 0, 1, 0);
    const Plane floor(0, 0, 1, 0);
    figure->DrawShadow(light, floor);
    ExpectNear(mesh->WorldXfm().v, {0, 0, 0});
    const float half = std::sqrt(0.5f);
    light.m.Set(0, 1, 0, half, 0, -half, -half, 0, -half);
    figure->DrawShadow(light, floor);
    ExpectNear(mesh->WorldXfm().v, {2, 0, 0});

    MemStream stream(kBigEndian);
    figure->PreSave(stream);
    EXPECT_EQ(mesh->TransParent(), bone) << "files know only real bones";
}

TEST_F(Figure, SphereFollowsItsBase) {
    auto* const pelvis = Part<RndTransformable>("bone_pelvis.trans");
    pelvis->SetTransParent(figure, false);
    pelvis->SetLocalPos({0, 0, 38});
    auto* const head = Part<RndTransformable>("bone_head.mesh");
    head->SetTransParent(figure, false);
    head->SetLocalPos({0, 0, 60});
    figure->SetSphereBase(pelvis);
    figure->SetLocalPos({100, 0, 0});
    figure->CalcBoundingSphere();
    Sphere sphere;
    ASSERT_TRUE(figure->MakeWorldSphere(sphere, false));
    ExpectNear(sphere.center, {100, 0, 60});
    pelvis->SetLocalPos({5, 0, 38});
    figure->MakeWorldSphere(sphere, false);
    ExpectNear(sphere.center, {105, 0, 60});
    figure->MakeWorldSphere(sphere, true);
    ExpectNear(sphere.center, {100, 0, 60});
    delete pelvis;
    EXPECT_EQ(figure->SphereBase(), figure);

    auto* const twin = Add<Character>("twin");
    twin->SetSphere({{1, 2, 3}, 4});
    Run("{figure copy_bounding_sphere twin}");
    EXPECT_EQ(figure->GetSphere().radius, 4);
    EXPECT_EQ(figure->SphereBase(), twin);
    delete twin;
    EXPECT_EQ(figure->SphereBase(), figure) << "there is always one";
}

TEST_F(Figure, SkeletonsOfMeshesBecomePlaces) {
    auto *pelvis = Part<RndMesh>("bone_pelvis.mesh"), *hand = Part<RndMesh>("BONE_hand.mesh");
    hand->SetTransParent(pelvis, false);
    hand->SetLocalPos({1, 2, 3});
    Part<RndMesh>("Spot_light.mesh");
    figure->SyncObjects();
    EXPECT_FALSE(figure->TryFind<RndMesh>("bone_pelvis.mesh"));
    auto* const place = figure->TryFind<RndTransformable>("BONE_hand.mesh");
    ASSERT_TRUE(place);
    EXPECT_EQ(place->TransParent(), figure->TryFind<RndTransformable>("bone_pelvis.mesh"));
    ExpectNear(place->LocalXfm().v, {1, 2, 3});
    EXPECT_TRUE(figure->TryFind<RndMesh>("Spot_light.mesh"));
}

TEST_F(Figure, ReadsBackItsLevelsAndSettings) {
    auto* const root = Add<Character>("root");
    root->SetName("root", root); // at the head of its own file
    figure = root;
    RndGroup* const group = Group("lod0.grp", Part<Drawn>("0"));
    const DataArrayPtr path(DataNode(Symbol("lods")), DataNode(0));
    root->InsertProperty(path, DataNode(0));
    path->Append(DataNode(Symbol("group")));
    root->SetProperty(path, DataNode(group));
    root->SetFrozen(true);
    MemStream stream(kBigEndian);
    root->Save(stream);
    stream.Seek(0, BinStream::kSeekBegin);
    root->SetFrozen(false);
    root->RemoveProperty(DataArrayPtr(DataNode(Symbol("lods")), DataNode(0)));
    root->Load(stream);
    EXPECT_FALSE(stream.Fail());
    EXPECT_TRUE(stream.Eof());
    ASSERT_EQ(root->Lods().size(), 1u);
    EXPECT_EQ(root->Lods()[0].group, group);
    EXPECT_TRUE(root->Frozen());
    EXPECT_EQ(root->SphereBase(), root);
    delete root;
}

// ---- Its place

TEST_F(Figure, WaypointsLeaveRoomAround) {
    auto* const mark = Add<Waypoint>("mark");
    ExpectNear(mark->ShapeDelta({15, 0, 9}), {-3, 0, 0});
    ExpectNear(mark->ShapeDelta({0, 10, 0}), {0, 0, 0});
    mark->SetRadius(12, 6);
    ExpectNear(mark->ShapeDelta({20, 10, 0}), {-8, -4, 0});
    ExpectNear(mark->ShapeDelta({5, 5, 30}), {0, 0, 0});
    mark->SetAngleRadius(kPi / 6);
    EXPECT_NEAR(mark->ShapeDelta(-kPi * 5 / 9), kPi * 7 / 18, 1e-3f);
    EXPECT_NEAR(mark->ShapeDelta(kPi * 35 / 18), 0, 1e-3f);

    mark->SetRadius(12, 0);
    mark->SetStrictDeltas(2, 0);
    Transform place;
    place.v = {20, 0, 0};
    mark->Constrain(place);
    ExpectNear(place.v, {14, 0, 0});

    auto* const next = Add<Waypoint>("next");
    mark->InsertProperty(DataArrayPtr(DataNode(Symbol("connections")), DataNode(0)), DataNode(next));
    delete next;
    EXPECT_EQ(mark->PropertySize(DataArrayPtr(DataNode(Symbol("connections")))), 0);

    mark->SetFlags(4);
    EXPECT_EQ(Waypoint::Find(6), mark);
    EXPECT_EQ(Waypoint::Find(0), nullptr);
}

// Its own parts don't interest it.
TEST_F(Figure, LooksForWhatIsInteresting) {
    auto* const eyes = Part<CharEyes>("CharEyes.eyes");
    Part<CharInterest>("own.intr");
    auto* const friendly = Add<Character>("friend");
    auto *const face = new CharInterest, *const lamp = Add<CharInterest>("lamp.intr");
    face->SetName("face.intr", friendly);
    figure->FindInterestObjects(&dir);
    std::set<std::string> found;
    for (int i = 0; i < eyes->PropertySize(DataArrayPtr(Symbol("interests"))); ++i)
        found.insert(
            eyes->Property(DataArrayPtr(Symbol("interests"), i, Symbol("interest")))->GetObj()->Name());
    EXPECT_EQ(found, (std::set<std::string>{"face.intr", "lamp.intr"}));
    EXPECT_TRUE(figure->SetFocusInterest(lamp, 1));
    EXPECT_EQ(eyes->GetCurrentInterest(), lamp);
    EXPECT_FALSE(friendly->SetFocusInterest(lamp, 1)) << "it has no eyes";
}

TEST_F(Figure, ScriptsFindWaypoints) {
    Waypoint::Init();
    for (const auto& [name, x, flags] : {std::tuple("near", 5, 4), {"far", 50, 4}, {"other", 0, 8}}) {
        auto* const mark = Add<Waypoint>(name);
        mark->SetLocalPos({static_cast<float>(x), 0, 0});
        mark->SetFlags(flags);
    }
    EXPECT_EQ(Run("{waypoint_nearest figure 4}").GetObj(), dir.FindObject("near"));
    figure->SetLocalPos({40, 0, 0});
    EXPECT_EQ(Run("{waypoint_nearest figure 4}").GetObj(), dir.FindObject("far"));
    EXPECT_EQ(Run("{waypoint_nearest figure 16}").GetObj(), nullptr);
    Run("{waypoint_last near}");
    EXPECT_EQ(Run("{waypoint_find 4}").GetObj(), dir.FindObject("far"));
    Run("{waypoint_last far}");
    EXPECT_EQ(Run("{waypoint_find 4}").GetObj(), dir.FindObject("near"));
}

// A figure with a pelvis, whose clip takes it two units forward each beat.
class Walker : public Figure {
protected:
    void SetUp() override {
        Figure::SetUp();
        pelvis = Part<RndTransformable>("bone_pelvis.trans");
        pelvis->SetTransParent(figure, false);
        servo = Part<CharServoBone>("body.servo");
        driver = Part<CharDriver>("main.drv");
        driver->SetBones(servo);
        walk = AddClip("walk", 8, 0, 0);
        walk->Full().Set({{"bone_facing.pos"}, {"bone_pelvis.pos"}}, 2, CharBones::kCompressionOff);
        Place(walk->Full(), "bone_facing.pos", 1, {0, 16, 0});
        Place(walk->Full(), "bone_pelvis.pos", 0, {0, 0, 38});
        Place(walk->Full(), "bone_pelvis.pos", 1, {0, 0, 38});
        walk->SyncFacing();
        walk->StuffBones(*servo);
        figure->SyncObjects();
        figure->Enter();
    }
    void Poll(float beats) {
        Pass(beats);
        figure->Poll();
    }
    RndTransformable* pelvis;
    CharServoBone* servo;
    CharDriver* driver;
    CharClipSamples* walk;
};

TEST_F(Walker, GoesWhereItsClipGoes) {
    EXPECT_EQ(figure->BoneServo(), servo);
    driver->Play(walk, 0);
    Poll(1);
    Poll(1);
    ExpectNear(figure->WorldXfm().v, {0, 4, 0});
    ExpectNear(pelvis->WorldXfm().v, {0, 4, 38});
    Poll(0);
    ExpectNear(figure->WorldXfm().v, {0, 4, 0});

    servo->SetMoveSelf(false);
    Poll(1);
    ExpectNear(pelvis->WorldXfm().v, {0, 6, 38});
    Poll(1);
    ExpectNear(pelvis->WorldXfm().v, {0, 8, 38});
    ExpectNear(figure->WorldXfm().v, {0, 0, 0});
    servo->SetMoveSelf(true);
    Poll(1);
    ExpectNear(pelvis->WorldXfm().v, {0, 10, 38});
    ExpectNear(figure->WorldXfm().v, {0, 10, 0});
}

// Whatever the length of the last frame, it arrives and is not thrown past its mark.
TEST_F(Walker, ArrivesOnItsMark) {
    for (const float frame : {0.11f, 0.25f, 0.37f, 1.7f}) {
        auto* const mark = Add<Waypoint>("mark");
        mark->SetLocalPos({10, 8, 0});
        mark->SetRadius(0, 0);
        figure->SetLocalXfm(Transform());
        driver->Clear();
        driver->Play(walk, 0);
        servo->RegulateOverride(walk, 4, mark, "");
        for (float beat = 0; beat < 4; beat += frame) Poll(frame);
        EXPECT_LT(std::fabs(figure->WorldXfm().v.x - 10), 1.5f) << "frames of " << frame;
        EXPECT_LT(std::fabs(figure->WorldXfm().v.y - 8), 4) << "frames of " << frame;
    }
}

TEST_F(Walker, GoesBackToItsMarkWhenTold) {
    auto* const mark = Add<Waypoint>("mark");
    mark->SetLocalPos({30, 40, 0});
    Run("{figure recenter}");
    ExpectNear(figure->WorldXfm().v, {0, 0, 0});
    servo->SetProperty("regulate", static_cast<Yrn::Object*>(mark));
    Run("{figure recenter}");
    ExpectNear(figure->WorldXfm().v, {30, 40, 0});

    driver->SetClips(Add<CharClipSet>("clips"));
    EXPECT_FALSE(Run("{figure play_clip 'walk'}").Int());
    walk->SetName("walk", driver->GetClips());
    EXPECT_TRUE(Run("{figure play_clip 'walk'}").Int());
    EXPECT_EQ(driver->FirstClip(), walk);
}

TEST_F(Walker, JumpsToAWaypoint) {
    auto* const mark = Add<Waypoint>("mark");
    mark->SetLocalPos({7, 0, 0});
    Poll(1);
    EXPECT_FALSE(figure->Teleported());
    figure->Teleport(mark);
    EXPECT_TRUE(figure->Teleported());
    EXPECT_EQ(servo->Regulated(), mark);
    ExpectNear(figure->WorldXfm().v, {7, 0, 0});
    figure->Teleport(nullptr);
    EXPECT_EQ(servo->Regulated(), nullptr);
    figure->SetFrozen(true);
    Poll(1);
    EXPECT_TRUE(figure->Teleported());

    servo->Regulate(mark);
    delete pelvis; // it only poses what is left
    figure->SetFrozen(false);
    Poll(1);
    delete driver;
    EXPECT_EQ(figure->Driver(), nullptr);
    Poll(1);
}

} // namespace

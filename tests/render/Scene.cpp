// Scene objects: places, plays, groups and directories, cameras, and their records.
#include "core/DirLoader.h"
#include "core/MemStream.h"
#include "core/Msg.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/Dir.h"
#include "render/Env.h"
#include "render/Font.h"
#include "render/Group.h"
#include "render/PostProc.h"
#include "render/Rnd.h"
#include "render/TexRenderer.h"
#include "render/TriggerGroup.h"
#include "render/Visit.h"
#include "tests/MemoryFile.h"
#include "tests/render/AnimScene.h"

namespace {

// An animation, a picture and something polled in one, which notes what happens to it.
class Probe : public RndAnimatable, public RndDrawable, public RndPollable {
    OBJECT_CLASS(Probe, "Probe", RndAnimatable, RndDrawable, RndPollable);

public:
    static std::string sLog;

    void SetFrame(float frame, float blend) override {
        RndAnimatable::SetFrame(frame, blend);
        mBlend = blend;
        if (mOnFrame) mOnFrame();
    }
    float EndFrame() override { return 30; }
    Yrn::Object* AnimTarget() override { return mTarget; }
    void DrawShowing() override { sLog += Name(); }
    void Poll() override {
        sLog += Name();
        if (mThen) mThen();
    }
    bool MakeWorldSphere(Sphere& sphere, bool) override { return sphere = mSphere, mSphere.radius > 0; }
    void SyncRecord(Record&) override {}
    void Copy(const Yrn::Object*, CopyType) override {}

    float mBlend = 0;
    Yrn::Object* mTarget = this;
    std::function<void()> mThen, mOnFrame;
};
std::string Probe::sLog;
const Messages<Probe> Probe::kMessages = {{"trigger", &Probe::Poll}};
const Properties<Probe> Probe::kProperties = {};

class Scene : public AnimScene {
protected:
    Scene() { Probe::sLog = ""; }
};

// ---- Places

TEST_F(Scene, ChildrenFollowTheirParents) {
    auto *parent = Add<RndTransformable>("parent"), *child = Add<RndTransformable>("child"),
         *grandchild = Add<RndTransformable>("grandchild");
    child->SetTransParent(parent, false);
    grandchild->SetTransParent(child, false);
    grandchild->SetLocalPos({1, 0, 0});
    ExpectNear(grandchild->WorldXfm().v, {1, 0, 0});
    parent->SetLocalPos({0, 5, 0});
    ExpectNear(grandchild->WorldXfm().v, {1, 5, 0});
    EXPECT_EQ(GenerationCount(parent, grandchild), 2);
    EXPECT_EQ(GenerationCount(grandchild, parent), 0);

    child->SetWorldXfm({{}, {0, 0, 7}}); // for now
    ExpectNear(grandchild->WorldXfm().v, {1, 0, 7});
    ExpectNear(child->LocalXfm().v, {0, 0, 0});
    parent->SetLocalPos({0, 6, 0});
    ExpectNear(grandchild->WorldXfm().v, {1, 6, 0});

    parent->SetTransParent(grandchild, false);
    EXPECT_EQ(parent->TransParent(), nullptr) << "nobody stands below himself";
    grandchild->SetTransParent(nullptr, true);
    ExpectNear(grandchild->LocalXfm().v, {1, 6, 0});
    delete parent;
    EXPECT_EQ(child->TransParent(), nullptr);
}

TEST_F(Scene, LinesOfParentsAndTargetsEndBeforeTheStackDoes) {
    std::vector<RndTransformable> line(50000);
    for (std::size_t i = 1; i < line.size(); ++i) {
        line[i].SetLocalPos({1, 0, 0});
        line[i].SetTransParent(&line[i - 1], false);
        line[i].SetTransConstraint(RndTransformable::kConstraintShadowTarget, &line[i - 1], false);
    }
    constexpr int kMost = RndTransformable::kMaxGenerations;
    EXPECT_EQ(line[kMost].TransParent(), nullptr);
    line[kMost].SetTransParent(&line[0], false);
    EXPECT_EQ(line[kMost].TransParent(), nullptr) << "what hangs from it counts as well";
    ExpectNear(line[kMost - 1].WorldXfm().v, {kMost - 1, 0, 0});
    EXPECT_EQ(line.back().WorldXfm().v.x, line.size() % kMost);
}

TEST_F(Scene, BillboardsFaceTheCamera) {
    auto* cam = Add<RndCam>("cam");
    cam->Select();
    auto *board = Add<RndTransformable>("board"), *child = Add<RndTransformable>("child");
    child->SetTransParent(board, false);
    child->SetLocalPos({0, 1, 0});
    board->SetTransConstraint(RndTransformable::kConstraintBillboardZ, nullptr, false);
    const Vector3 places[] = {{0, 10, 3}, {10, 0, -2}, {-10, 0, 0}};
    for (const Vector3& place : places) {
        cam->SetLocalPos(place); // nothing tells the board
        const Vector3 towards(place.x / 10, place.y / 10, 0);
        ExpectNear(child->WorldXfm().v, towards);
        ExpectNear(board->WorldXfm().m.z, {0, 0, 1});
    }
}

TEST_F(Scene, TargetsMayLeadInCirclesAndAlongManyPaths) {
    const auto lookAt = [](RndTransformable* who, RndTransformable* target) {
        who->SetTransConstraint(RndTransformable::kConstraintLookAtTarget, target, false);
    };
    auto *a = Add<RndTransformable>("a"), *b = Add<RndTransformable>("b");
    b->SetLocalPos({5, 0, 0});
    lookAt(a, b);
    lookAt(b, a);
    ExpectNear(a->WorldXfm().m.y, {1, 0, 0});
    ExpectNear(b->WorldXfm().m.y, {-1, 0, 0});

    auto* cam = Add<RndCam>("cam");
    cam->Select();
    cam->SetLocalPos({1, 2, 3});
    cam->SetTransConstraint(RndTransformable::kConstraintBillboardXYZ, nullptr, false);
    ExpectNear(cam->WorldXfm().v, {1, 2, 3});

    RndTransformable* last = b; // each one doubles the paths to the first
    for (int i = 0; i < 60; ++i) {
        auto* next = Add<RndTransformable>(std::to_string(i).c_str());
        next->SetTransParent(last, false);
        lookAt(next, last);
        last = next;
    }
    ExpectNear(last->WorldXfm().v, {5, 0, 0});
}

TEST_F(Scene, ACameraKeepsItsPlaceWhenItsLensChanges) {
    auto* cam = Add<RndCam>("cam");
    cam->SetWorldXfm({{}, {0, -10, 0}});
    const Sphere ball({0, 0, 0}, 1);
    EXPECT_FALSE(ball > cam->WorldFrustum());
    cam->SetFrustum(1, 5, 0.6f);
    ExpectNear(cam->WorldXfm().v, {0, -10, 0});
    EXPECT_TRUE(ball > cam->WorldFrustum());
}

// ---- Plays

TEST_F(Scene, AnAnimationPlaysItself) {
    auto* probe = Add<Probe>("a");
    probe->Animate(0, false, 1);
    PollAt(0.5f);
    EXPECT_EQ(probe->GetFrame(), 0);
    PollAt(1.5f);
    EXPECT_EQ(probe->GetFrame(), 15);
    EXPECT_TRUE(probe->IsAnimating());
    PollAt(2.5f);
    EXPECT_EQ(probe->GetFrame(), 30);
    EXPECT_FALSE(probe->IsAnimating());

    probe->Animate(0, false, 0, RndAnimatable::kRateBeat, 30, 10, 4, 1,
                   "loop"); // five frames a beat, backwards
    PollAt(3.5f);
    EXPECT_EQ(probe->GetFrame(), 20);
    PollAt(5);
    EXPECT_EQ(probe->GetFrame(), 25);
    probe->StopAnimation();
    PollAt(6);
    EXPECT_EQ(probe->GetFrame(), 25);
}

TEST_F(Scene, ANewerPlayTakesOver) {
    auto* probe = Add<Probe>("a");
    probe->Animate(0, false, 0);
    PollAt(0.5f);
    probe->Animate(0, true, 0); // waits for the half second that is left
    PollAt(0.75f);
    EXPECT_EQ(probe->GetFrame(), 22.5f);
    PollAt(1.25f);
    EXPECT_EQ(probe->GetFrame(), 7.5f);
    probe->Animate(1, false, 0, RndAnimatable::kRateSong, 0, 300, 0, 1, "range");
    PollAt(1.75f);
    EXPECT_EQ(probe->mBlend, 0.5f);
    PollAt(2.25f);
    EXPECT_EQ(probe->GetFrame(), 30);
    EXPECT_EQ(probe->mBlend, 1);
    delete probe; // and the play with it
    PollAt(3);
}

TEST_F(Scene, PlaysThatWaitComeOneAfterTheOther) {
    auto* probe = Add<Probe>("a");
    for (int i = 0; i < 3; ++i) probe->Animate(0, true, 0);
    for (float seconds : {0.5f, 1.5f, 2.5f}) {
        PollAt(seconds);
        EXPECT_EQ(probe->GetFrame(), 15) << seconds;
    }
}

TEST_F(Scene, APlayThatGaveWayEndsWithItsSuccessor) {
    auto* probe = Add<Probe>("a");
    probe->Animate(0, false, 0, RndAnimatable::kRateSong, 0, 30, 0, 1, "loop");
    PollAt(0.5f);
    probe->Animate(5, false, 0); // is over before it has blended in
    PollAt(1);
    PollAt(2);
    EXPECT_FALSE(probe->IsAnimating());
}

TEST_F(Scene, AnAnimationStopsOnlyItsOwnPlays) {
    auto *a = Add<Probe>("a"), *b = Add<Probe>("b");
    for (Yrn::Object* target : {static_cast<Yrn::Object*>(&main), static_cast<Yrn::Object*>(nullptr)}) {
        a->mTarget = b->mTarget = target;
        a->Animate(0, false, 0);
        EXPECT_FALSE(b->IsAnimating());
        b->StopAnimation();
        EXPECT_TRUE(a->IsAnimating());
        a->StopAnimation();
        EXPECT_FALSE(a->IsAnimating());
    }
}

// ---- Groups and directories

TEST_F(Scene, ADirectoryDrawsAndPollsWhatNobodyElseDoes) {
    auto *a = Add<Probe>("a"), *b = Add<Probe>("b"), *c = Add<Probe>("c");
    auto* group = Add<RndGroup>("group");
    a->SetOrder(2);
    group->SetOrder(1);
    group->AddObject(c);
    group->AddObject(b, c);
    group->AddObject(group);
    group->AddObject(c, b);
    dir.SyncObjects();
    dir.Draw();
    EXPECT_EQ(Probe::sLog, "bca") << "the group first, its members in their own order";
    EXPECT_EQ(GroupOwner(b), group);

    b->SetShowing(false);
    Probe::sLog = "";
    dir.Draw();
    EXPECT_EQ(Probe::sLog, "ca");

    Probe::sLog = "";
    a->mThen = [&] { delete b; };
    dir.Poll();
    EXPECT_EQ(Probe::sLog, "ac") << "one that is gone is not polled";
    dir.SetFrame(7, 1);
    EXPECT_EQ(c->GetFrame(), 7);
}

TEST_F(Scene, AFrameMayDeleteMembersOfTheGroupThatSetsIt) {
    auto *a = Add<Probe>("a"), *b = Add<Probe>("b"), *c = Add<Probe>("c");
    auto* group = Add<RndGroup>("group");
    for (Probe* member : {a, b, c}) group->AddObject(member);
    a->mOnFrame = [&] {
        delete b;
        delete group;
    };
    group->SetFrame(7, 1);
    EXPECT_EQ(c->GetFrame(), 7);
}

TEST_F(Scene, WhatTheCameraCannotSeeIsNotDrawn) {
    auto* cam = Add<RndCam>("cam");
    cam->SetFrustum(1, 100, kPi / 2);
    cam->SetAspect(1);
    cam->Select();
    auto* probe = Add<Probe>("a");
    const struct {
        Vector3 mPlace;
        bool mSeen;
    } cases[] = {{{0, 50, 0}, true},   {{0, -5, 0}, false},  {{0, 102, 0}, false},  {{40, 50, 0}, true},
                 {{52, 50, 0}, false}, {{0, 50, 52}, false}, {{0, 50, 50.5f}, true}};
    for (const auto& c : cases) {
        Probe::sLog = "";
        probe->SetSphere({c.mPlace, 1});
        probe->Draw();
        EXPECT_EQ(!Probe::sLog.empty(), c.mSeen) << c.mPlace.x << " " << c.mPlace.y << " " << c.mPlace.z;
    }
}

// ---- Cameras

TEST_F(Scene, TheScreenAndTheWorldAgree) {
    auto* cam = Add<RndCam>("cam");
    cam->SetAspect(0.75f);
    cam->SetScreenRect({0.25f, 0, 0.5f, 1});
    cam->SetLocalXfm({{}, {1, 2, 3}});
    for (float fov : {0.9f, 0.0f}) {
        cam->SetFrustum(1, 100, fov);
        Vector2 screen;
        EXPECT_FLOAT_EQ(cam->WorldToScreen({1, 12, 3}, screen), 10);
        EXPECT_NEAR(screen.x, 0.5f, 1e-5f);
        EXPECT_NEAR(screen.y, 0.5f, 1e-5f);
        const Vector3 place(1.5f, 12, 3.25f);
        const float depth = cam->WorldToScreen(place, screen);
        EXPECT_GT(screen.x, 0.5f);
        EXPECT_LT(screen.y, 0.5f) << "up is towards the top";
        Vector3 back;
        cam->ScreenToWorld(screen, depth, back);
        ExpectNear(back, place);
    }
}

TEST_F(Scene, TheFarPlaneIsAtMostAThousandTimesTheNearOne) {
    auto* cam = Add<RndCam>("cam");
    cam->SetFrustum(1, 500, 1);
    cam->SetFrustum(1, 5000, 1);
    EXPECT_EQ(cam->NearPlane(), 1);
    EXPECT_EQ(cam->FarPlane(), 1000);
    cam->SetFrustum(0.1f, 1000, 1);
    EXPECT_EQ(cam->NearPlane(), 1);
    EXPECT_EQ(cam->FarPlane(), 1000);
}

TEST_F(Scene, ACameraFollowsTheShapeOfItsTarget) {
    auto* cam = Add<RndCam>("cam");
    auto* tex = Add<RndTex>("a.tex");
    cam->SetFrustum(1, 100, kPi / 2);
    cam->SetTargetTex(tex); // as in a file, where the texture's record may come later
    tex->SetBitmap(64, 16, 32, RndTex::kRendered, false, nullptr);
    cam->Select();
    EXPECT_FLOAT_EQ(cam->Projection().m.x.x, 0.25f);
}

// ---- Colour

TEST_F(Scene, AnEffectFadesToTheSideWithoutItsMap) {
    auto *with = Add<RndPostProc>("a.pp"), *without = Add<RndPostProc>("b.pp"),
         *mix = Add<RndPostProc>("c.pp");
    with->mRefractMap = Add<RndTex>("a.tex");
    with->mRefractDist = 0.04f;
    mix->Interp(with, without, 0.5f);
    EXPECT_TRUE(mix->DoRefraction());
    EXPECT_FLOAT_EQ(mix->mRefractDist, 0.02f);
    Run("{c.pp interp a.pp b.pp 0.25}");
    EXPECT_FLOAT_EQ(mix->mRefractDist, 0.03f);
    mix->Interp(with, without, 1);
    EXPECT_FALSE(mix->DoRefraction());
    mix->Interp(without, with, 0);
    EXPECT_FALSE(mix->DoRefraction());
}

TEST_F(Scene, ColorCorrection) {
    struct Case {
        const char* mName;
        void (*mSet)(RndColorXfm&);
        Vector3 mWanted; // of (0.8, 0.4, 0.2)
    } cases[] = {
        {"nothing", [](RndColorXfm&) {}, {0.8f, 0.4f, 0.2f}},
        {"no saturation", [](RndColorXfm& c) { c.mSaturation = -100; }, {0.507f, 0.507f, 0.507f}},
        {"a third round the colours", [](RndColorXfm& c) { c.mHue = 120; }, {0.2f, 0.8f, 0.4f}},
        {"inverted",
         [](RndColorXfm& c) {
             c.mOutLo = {1, 1, 1}, c.mOutHi = {0, 0, 0};
         },
         {0.2f, 0.6f, 0.8f}},
        {"half the contrast", [](RndColorXfm& c) { c.mContrast = -50; }, {0.65f, 0.45f, 0.35f}},
        {"brighter", [](RndColorXfm& c) { c.mBrightness = 10; }, {0.9f, 0.5f, 0.3f}},
    };
    for (const Case& c : cases) {
        RndColorXfm xfm;
        EXPECT_TRUE(xfm.Neutral());
        c.mSet(xfm);
        xfm.AdjustColorXfm();
        Vector3 out;
        Multiply(Vector3(0.8f, 0.4f, 0.2f), xfm.mColorXfm, out);
        SCOPED_TRACE(c.mName);
        EXPECT_NEAR(out.x, c.mWanted.x, 2e-3f);
        EXPECT_NEAR(out.y, c.mWanted.y, 2e-3f);
        EXPECT_NEAR(out.z, c.mWanted.z, 2e-3f);
    }
}

TEST_F(Scene, TheFormerEnvironmentComesBackWhoeverChangedIt) {
    auto *const hall = Add<RndEnviron>("hall.env"), *const spot = Add<RndEnviron>("spot.env");
    const Vector3 place(1, 2, 3);
    hall->Select(&place);
    for (RndEnviron* wanted : {spot, hall, static_cast<RndEnviron*>(nullptr)}) {
        {
            const RndEnvironTracker lit(wanted, nullptr);
            EXPECT_EQ(RndEnviron::sCurrent, wanted ? wanted : hall);
            const Vector3 elsewhere(9, 9, 9);
            spot->Select(&elsewhere);
        }
        EXPECT_EQ(RndEnviron::sCurrent, hall);
        EXPECT_EQ(RndEnviron::sCurrentPos, place);
    }
}

// A light's colour, a font's letters and an environment's fog may be another's.
TEST_F(Scene, WhoSharesFollowsWhoeverTakesTheOwnersPlace) {
    auto *sun = Add<RndLight>("sun"), *moon = Add<RndLight>("moon"), *star = Add<RndLight>("star");
    auto *serif = Add<RndFont>("serif"), *thin = Add<RndFont>("thin"), *bold = Add<RndFont>("bold");
    auto *hall = Add<RndEnviron>("hall"), *nook = Add<RndEnviron>("nook"), *yard = Add<RndEnviron>("yard");
    sun->SetColor({1, 0, 0});
    star->SetColor({0, 0, 1});
    serif->SetGlyph('A', {0, 0, 1, 0.6f});
    bold->SetGlyph('A', {0, 0, 1, 0.8f});
    hall->FogEnd() = 10;
    yard->FogEnd() = 90;
    Run("{do {moon set color_owner sun} {thin set texture_owner serif} {nook set ambient_fog_owner hall}}");
    const auto expect = [&](float red, float advance, float fog) {
        EXPECT_EQ(moon->GetColor().r, red);
        EXPECT_FLOAT_EQ(thin->CharAdvance('A'), advance);
        EXPECT_EQ(nook->FogEnd(), fog);
    };
    expect(1, 0.6f, 10);
    sun->ReplaceRefs(star);
    serif->ReplaceRefs(bold);
    hall->ReplaceRefs(yard);
    expect(0, 0.8f, 90);
    delete star;
    delete bold;
    delete yard;
    expect(1, 0, RndEnviron().FogEnd()); // their own
}

// ---- Records

TEST_F(Scene, RecordsBringObjectsBack) {
    auto* light = Add<RndLight>("sun.lit");
    light->SetColor({2, 1, 0});
    auto* env = Add<RndEnviron>("a.env");
    env->AddLight(light);
    env->AmbientColor() = {0.1f, 0.2f, 0.3f, 0.5f};
    auto* sharing = Add<RndEnviron>("b.env");
    sharing->SetAmbientFogOwner(env);
    sharing->mFadeOut = true;
    RndEnviron* const read = Reloaded(sharing, "c.env");
    EXPECT_EQ(read->AmbientFogOwner(), env);
    EXPECT_EQ(read->AmbientColor(), env->AmbientColor());
    EXPECT_TRUE(read->mFadeOut);
    EXPECT_EQ(Reloaded(env, "d.env")->Lights().front(), light);
    EXPECT_EQ(Reloaded(light, "moon.lit")->Intensity(), 2);

    auto* mat = Add<RndMat>("a.mat");
    mat->SetBlend(RndMat::kBlendAdd);
    mat->mNextPass = mat;
    EXPECT_EQ(Reloaded(mat, "b.mat")->mNextPass, mat);

    auto* font = Add<RndFont>("a.fnt");
    font->SetMat(mat);
    font->SetGlyph('A', {1, 2, 0.5f, 0.6f});
    font->SetKerning('A', 'V', -0.1f);
    RndFont* const copy = Reloaded(font, "b.fnt");
    EXPECT_FLOAT_EQ(copy->CharAdvance('A'), 0.6f);
    EXPECT_FLOAT_EQ(copy->Kerning('A', 'V'), -0.1f);
    EXPECT_FALSE(copy->CharDefined('B'));

    auto* post = Add<RndPostProc>("a.pp");
    post->mBloomIntensity = 2;
    post->mColorXfm.mHue = 90;
    RndPostProc* const other = Reloaded(post, "b.pp");
    other->Interp(other, Add<RndPostProc>("c.pp"), 0.5f);
    EXPECT_FLOAT_EQ(other->mBloomIntensity, 1);
    EXPECT_FLOAT_EQ(other->mColorXfm.mHue, 45);

    auto* group = Add<RndGroup>("a.grp");
    group->AddObject(mat);
    group->SetLocalPos({1, 2, 3});
    EXPECT_TRUE(Reloaded(group, "b.grp")->HasObject(mat));
    dir.SetEnviron(env);
    EXPECT_EQ(Reloaded(&dir, "inner")->Environ(), env);
}

TEST_F(Scene, GroupsThatAllHoldOneAnotherComeToAnEnd) {
    auto* probe = Add<Probe>("p");
    std::vector<RndGroup*> groups;
    for (int i = 0; i < 16; ++i) groups.push_back(Add<RndGroup>(std::to_string(i).c_str()));
    for (RndGroup* group : groups) {
        group->AddObject(probe);
        for (RndGroup* other : groups) group->AddObject(other);
    }
    groups[0]->Draw();
    EXPECT_EQ(int(Probe::sLog.size()), Visit::kMaxVisits);
    groups[0]->SetFrame(3, 1);
    EXPECT_EQ(probe->GetFrame(), 3) << "the next walk begins afresh";
}

TEST_F(Scene, ADirectoryMayBeAnimatedByItsOwnObjects) {
    for (int i = 0; i < 16; ++i) Add<RndTexRenderer>(std::to_string(i).c_str())->SetDraw(&dir);
    Add<Probe>("p");
    dir.SyncObjects();
    EXPECT_EQ(dir.EndFrame(), 30);
}

TEST_F(Scene, CustomPollsMayDeleteOneAnotherAndLeadBack) {
    auto *a = Add<Probe>("a"), *b = Add<Probe>("b"), *c = Add<Probe>("c");
    for (RndPollable* poll : std::initializer_list<RndPollable*>{a, b, &dir, c}) dir.AddCustomPoll(poll);
    a->mThen = [&] { delete b; };
    dir.Poll();
    EXPECT_EQ(Probe::sLog, "ac");
}

TEST_F(Scene, ATriggerGroupThatHoldsItselfFiresOnce) {
    auto* group = Add<RndTriggerGroup>("group");
    Add<Probe>("p");
    Run("{group insert (triggers 0) group}");
    Run("{group insert (triggers 1) p}");
    group->FireGroupTrigger();
    EXPECT_EQ(Probe::sLog, "p");
}

// ---- The frames' commands

TEST(Renderer, SpreadsItsWorkOverFrames) {
    ProcCounter counter;
    const auto next = [&](int count) {
        std::string text;
        while (count--) text += char('0' + counter.ProcCommands());
        return text;
    };
    EXPECT_EQ(next(5), "71616");
    counter.SetTriFrameRendering(true);
    counter.Reset();
    EXPECT_EQ(next(5), "71421");
    counter.SetProcAndLock(true);
    EXPECT_EQ(next(2), "77");
}

// What the file around it said about its place holds.
TEST_F(Scene, ASceneInsideAnotherOneReadsItsOwnFile) {
    TheLoadMgr.Init();
    Yrn::Object::Register<RndDir>();
    Yrn::Object::Register<RndGroup>();
    MemoryFile file("");
    {
        RndDir source;
        source.SetName("lamp", &source);
        source.SetLocalPos({9, 9, 9});
        (new RndGroup)->SetName("light.grp", &source);
        ASSERT_TRUE(DirLoader::SaveObjects("lamp.tolv", &source));
        source.DeleteObjects();
    }
    RndDir* const placed = new RndDir;
    placed->SetName("lamp_1", &dir);
    placed->SetLocalPos({1, 2, 3});
    placed->SetProxyFile(FilePath("lamp.tolv"), false);
    EXPECT_TRUE(placed->TryFind<RndGroup>("light.grp"));
    ExpectNear(placed->LocalXfm().v, {1, 2, 3});
    EXPECT_STREQ(placed->Name(), "lamp_1");
}

} // namespace

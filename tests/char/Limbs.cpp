// Hands, feet and heads that reach for something, and the bones that go along.
#include "char/CharBoneLinks.h"
#include "char/CharGuitarString.h"
#include "char/CharIKFoot.h"
#include "char/CharIKHead.h"
#include "char/CharIKMidi.h"
#include "char/CharIKRod.h"
#include "char/CharIKScale.h"
#include "char/CharTwist.h"
#include "core/MakeString.h"
#include "core/Trig.h"
#include "tests/render/AnimScene.h"

namespace {

class Limbs : public AnimScene {
protected:
    RndTransformable* Bone(const char* name, RndTransformable* parent, const Vector3& at) {
        auto* const bone = Add<RndTransformable>(name);
        bone->SetTransParent(parent, false);
        bone->SetLocalPos(at);
        return bone;
    }
    static Vector3 At(RndTransformable* bone) { return bone->WorldXfm().v; }
    void Pass(float beats) {
        beat += beats;
        TheTaskMgr.SetSecondsAndBeat(beat / 2, beat, false);
    }
    // A turn in degrees about one of the axes.
    static void Turn(RndTransformable* bone, const Vector3& degrees) {
        const Vector3 angles = degrees * kRadiansPerDegree;
        Yrn::Matrix3 axes;
        MakeRotMatrix(angles, axes, false);
        bone->SetLocalRot(axes);
    }
    static float TurnAboutX(RndTransformable* bone) {
        return std::atan2(bone->LocalXfm().m.y.z, bone->LocalXfm().m.y.y) * kDegreesPerRadian;
    }
    float beat = 0;
};

class Arm : public Limbs {
protected:
    void SetUp() override {
        Limbs::SetUp();
        shoulder = Bone("shoulder", nullptr, {0, 0, 50});
        elbow = Bone("elbow", shoulder, {11, 0, 0});
        hand = Bone("hand", elbow, {10, 0, 0});
        goal = Bone("goal", nullptr, {0, 0, 0});
        ik = Add<CharIKHand>("hand.ik");
        Run("{hand.ik set hand hand}");
        Run("{hand.ik insert (targets 0) goal}");
    }
    void Reach(const Vector3& place) {
        elbow->SetLocalRot({});
        shoulder->SetLocalRot({});
        goal->SetLocalPos(place);
        ik->Poll();
    }
    RndTransformable *shoulder, *elbow, *hand, *goal;
    CharIKHand* ik;
};

TEST_F(Arm, TheHandGetsThereAndTheArmKeepsItsLength) {
    for (const Vector3& place :
         {Vector3(12, 8, 45), Vector3(-3, 10, 41), Vector3(4, -4, 60), Vector3(20.9f, 0, 50)}) {
        Run("{hand.ik set stretch 0}");
        Reach(place);
        EXPECT_LT(Distance(At(hand), place), 0.02f);
        EXPECT_NEAR(Distance(At(shoulder), At(elbow)), 11, 1e-3f);
        EXPECT_NEAR(Distance(At(elbow), At(hand)), 10, 1e-3f);
    }
    // What is too far is pointed at; stretched, the hand goes there alone.
    Reach({0, 100, 50});
    EXPECT_LT(Distance(At(hand), {0, 21, 50}), 0.02f);
    Run("{hand.ik set stretch 1}");
    Reach({0, 100, 50});
    ExpectNear(At(hand), {0, 100, 50});
}

// The finger stays where it plays.
TEST_F(Arm, TheWristBendsOnlySoFar) {
    RndTransformable* const finger = Bone("finger", hand, {3, 0, 0});
    const auto bend = [&] { return std::acos(Dot(elbow->WorldXfm().m.x, hand->WorldXfm().m.z)) - kPi / 2; };
    Run("{hand.ik set finger finger}"), Run("{hand.ik set orientation 1}");
    Turn(goal, {0, 60, 0});
    Reach({12, 0, 45});
    const Vector3 place = At(finger);
    const float freely = std::fabs(bend());
    Run("{hand.ik set wrist_radians 0.1}"), Run("{hand.ik set constrain_wrist 1}");
    Reach({12, 0, 45});
    EXPECT_LT(std::fabs(bend()), 0.7f * freely) << "the elbow makes way, which takes back some of it";
    EXPECT_LT(Distance(At(finger), place), 0.02f);
}

TEST_F(Arm, ABuildMayMakeItLongerOrShorter) {
    RndTransformable* const body = Bone("body", nullptr, {0, 0, 0});
    shoulder->SetTransParent(body, false);
    Run("{hand.ik set stretch 0}");
    for (const float scale : {0.8f, 1.25f}) {
        body->SetLocalRot({scale, 0, 0, 0, scale, 0, 0, 0, scale});
        const Vector3 place(12 * scale, 8 * scale, 45 * scale);
        Reach(place);
        EXPECT_LT(Distance(At(hand), place), 0.02f);
        EXPECT_NEAR(Length(hand->WorldXfm().m.x), scale, 1e-3f);
    }
}

TEST_F(Arm, TheWeightFadesAndCloseTargetsCountMore) {
    Run("{hand.ik set weight 0.5}");
    Reach({21, 10, 50});
    ExpectNear(At(hand), {21, 5, 50});
    Run("{hand.ik set weight 0}");
    Reach({21, 10, 50});
    ExpectNear(At(hand), {21, 0, 50});

    // A foot from its parent a target counts as one; at twice that, a quarter.
    Run("{hand.ik set weight 1}");
    RndTransformable* const other = Bone("other", nullptr, {0, 0, 0});
    RndTransformable* const base = Bone("base", nullptr, {10, 0, 50});
    for (RndTransformable* target : {goal, other}) target->SetTransParent(base, false);
    Run("{hand.ik insert (targets 1) other}");
    other->SetLocalPos({0, 0, 24});
    Reach({0, 12, 0});
    ExpectNear(At(hand), {10, 9.6f, 54.8f});
}

TEST_F(Arm, NothingBreaksWhereSomethingIsMissing) {
    Run("{hand.ik insert (targets 0) ''}"); // an empty one
    Reach({12, 8, 45});
    ExpectNear(At(hand), {12, 8, 45});
    for (int i = 0; i < 30; ++i) Run("{hand.ik insert (targets 0) goal}");
    Reach({12, 8, 45});
    EXPECT_TRUE(std::isfinite(At(hand).x));
    hand->SetLocalPos({0, 0, 0}); // no forearm at all
    Run("{hand.ik measure_lengths}");
    Reach({12, 8, 45});
    EXPECT_TRUE(std::isfinite(elbow->LocalXfm().m.x.x));
    delete goal;
    ik->Poll();
}

TEST_F(Limbs, AFootStaysWhereItTouchedDownAndCatchesUp) {
    RndTransformable* const hip = Bone("hip", nullptr, {0, 0, 36});
    RndTransformable* const knee = Bone("knee", hip, {17, 0, 0});
    RndTransformable* const ankle = Bone("ankle", knee, {17, 0, 0});
    RndTransformable* const toe = Bone("toe", ankle, {1, 0, 0});
    RndTransformable* const data = Bone("data", nullptr, {-1, 0, 0});
    auto* const foot = Add<CharIKFoot>("foot.ik");
    Run("{foot.ik set hand ankle}"), Run("{foot.ik set finger toe}"), Run("{foot.ik set data data}");
    const auto step = [&](float x) {
        Pass(2.0f / 60);
        Turn(hip, {0, 90, 0}); // straight down
        knee->SetLocalRot({});
        ankle->SetLocalRot({});
        hip->SetLocalPos({x, 0, 34});
        foot->Poll();
        return At(toe).x;
    };
    EXPECT_NEAR(step(0), 0, 0.01f);
    data->SetLocalPos({1, 0, 0});
    for (const float slide : {0.0f, 1.0f, 2.0f, 3.0f}) EXPECT_NEAR(step(slide), std::min(slide, 0.5f), 0.02f);
    data->SetLocalPos({-1, 0, 0});
    float last = 0.5f, speed = 0;
    for (int frame = 0; frame < 30; ++frame) {
        const float x = step(10), now = (x - last) * 60;
        EXPECT_LE(now, std::min(speed + 800 / 60.0f, 100.0f) + 1.5f) << frame;
        speed = now;
        last = x;
    }
    EXPECT_NEAR(last, 10, 0.02f);
}

TEST_F(Limbs, AHeadTakesTheWholeSpineAlong) {
    RndTransformable* const root = Bone("root", nullptr, {0, 0, 30});
    RndTransformable* const spine = Bone("spine", root, {0, 0, 20});
    RndTransformable* const neck = Bone("neck", spine, {0, 0, 10});
    RndTransformable* const head = Bone("head", neck, {0, 0, 10});
    RndTransformable* const target = Bone("target", nullptr, {0, 6, 68});
    auto* const ik = Add<CharIKHead>("head.ik");
    for (const char* name : {"head", "spine"}) Run(MakeString("{head.ik set %s %s}", name, name));
    Run("{head.ik set target target}"), Run("{head.ik set target_radius 0}"), Run("{head.ik set head_mat 1}");
    CharIKHead* const loaded = Reloaded(ik, "head.ik"); // its chain is made when it is needed
    Pass(0.1f);
    loaded->Poll();
    ExpectNear(At(head), At(target));
    EXPECT_GT(At(neck).y, At(spine).y);
    EXPECT_GT(At(spine).y, 0);
    ExpectNear(head->WorldXfm().m.z, {0, 0, 1}); // it keeps its own direction
    EXPECT_NEAR(Distance(At(neck), At(head)), 10, 0.3f);

    target->SetLocalPos({0, 500, 30});
    loaded->Poll();
    EXPECT_LE(Distance(At(head), At(root)), 40.01f);
    delete spine;
    loaded->Poll();
}

TEST_F(Limbs, AHandMovesFromSpotToSpotInBeats) {
    RndTransformable* const bone = Bone("bone", nullptr, {0, 0, 0});
    Bone("low.spot", nullptr, {4, 0, 0}), Bone("high.spot", nullptr, {12, 0, 0});
    auto* const move = Add<CharIKMidi>("fret.ik");
    move->SetName("fret.ik", &dir);
    Run("{fret.ik set bone bone}");
    const auto after = [&](float beats) {
        Pass(beats);
        move->Poll();
        return At(bone).x;
    };
    EXPECT_EQ(after(1), 0); // nothing was asked for
    Run("{fret.ik new_spot low.spot 0}");
    EXPECT_FLOAT_EQ(after(0.1f), 4);
    Run("{fret.ik new_spot high.spot 4}");
    EXPECT_NEAR(after(1), 4 + 8 * 0.1464f, 0.01f);
    EXPECT_NEAR(after(1), 8, 0.01f);
    EXPECT_NEAR(after(2), 12, 0.01f);
    Run("{fret.ik new_spot nowhere 1}");
    bone->SetLocalPos({1, 0, 0});
    EXPECT_FLOAT_EQ(after(1), 1); // the animation has it back
}

TEST_F(Limbs, ARodKeepsThePoseThatWasSet) {
    Bone("left", nullptr, {0, 0, 0});
    RndTransformable* const right = Bone("right", nullptr, {10, 0, 0});
    RndTransformable* const strap = Bone("strap", nullptr, {5, 2, 1});
    auto* const rod = Add<CharIKRod>("rod");
    for (const char* end : {"left", "right"}) Turn(dir.Find<RndTransformable>(end), {0, 90, 0});
    Run("{rod set left_end left}"), Run("{rod set right_end right}"), Run("{rod set dest strap}");
    rod->Poll();
    ExpectNear(At(strap), {5, 2, 1});
    right->SetLocalPos({10, 2, 0});
    rod->Poll();
    EXPECT_NEAR(At(strap).y, 3, 0.2f);
}

TEST_F(Limbs, HeightsAreScaledAsTheBodyWas) {
    RndTransformable* const floor = Bone("floor", nullptr, {0, 0, 0});
    RndTransformable* const pelvis = Bone("pelvis", floor, {0, 0, 40});
    RndTransformable* const prop = Bone("prop", nullptr, {0, 0, 10});
    auto* const scale = Add<CharIKScale>("scale");
    Run("{scale set dest pelvis}"), Run("{scale insert (secondary_targets 0) prop}");
    scale->CaptureBefore();
    pelvis->SetLocalPos({0, 0, 44});
    scale->CaptureAfter();
    pelvis->SetLocalPos({0, 0, 40});
    Run("{scale set weight 0.5}");
    scale->Poll();
    ExpectNear(At(pelvis), {0, 0, 42});
    ExpectNear(At(prop), {0, 0, 12}); // by what was held back
    pelvis->SetLocalPos({0, 0, 0});
    scale->CaptureBefore(), scale->CaptureAfter();
    scale->Poll();
    EXPECT_TRUE(std::isfinite(At(pelvis).z));
}

TEST_F(Limbs, BonesAreBlendedMovedCopiedAndKeptInABox) {
    RndTransformable* const a = Bone("a", nullptr, {0, 0, 0});
    RndTransformable* const b = Bone("b", nullptr, {10, 0, 0});
    RndTransformable* const dest = Bone("dest", a, {1, 1, 1});
    Turn(b, {0, 0, 90});
    auto* const blend = Add<CharBlendBone>("blend");
    Run("{blend set dest dest}"), Run("{blend set pos 1}");
    for (const char* bone : {"a", "b"})
        Run("{blend insert (bones 0) ''}"), Run(MakeString("{blend set (bones 0 bone) %s}", bone)),
            Run("{blend set (bones 0 weight) 0.5}");
    blend->Poll();
    ExpectNear(At(dest), {5, 0, 0});
    ExpectNear(dest->WorldXfm().m.x, {std::sqrt(0.5f), std::sqrt(0.5f), 0});
    delete b;
    blend->Poll();
    ExpectNear(At(dest), {0, 0, 0});

    auto* const offset = Add<CharBoneOffset>("offset");
    Run("{offset set dest dest}"), Run("{offset set (offset z) 2}");
    for (int i = 0; i < 3; ++i) offset->Poll(); // it doesn't add up
    ExpectNear(At(dest), {1, 1, 3});

    RndTransformable* const copy = Bone("copy", nullptr, {});
    auto* const trans = Add<CharTransCopy>("trans");
    Run("{trans set src dest}"), Run("{trans set dest copy}");
    trans->Poll();
    ExpectNear(At(copy), {1, 1, 1});

    auto* const box = Add<CharPosConstraint>("box");
    Run("{box set source a}"), Run("{box insert (targets 0) copy}");
    box->Poll();
    ExpectNear(At(copy), {1, 1, 1}); // at first every axis is free
    Run("{box set (box min_x) -0.5}"), Run("{box set (box max_x) 0.5}");
    box->Poll();
    ExpectNear(At(copy), {0.5f, 1, 1});
}

TEST_F(Limbs, TwistIsSharedOutAlongTheLimb) {
    RndTransformable* const shoulder = Bone("shoulder", nullptr, {});
    RndTransformable* const forearm = Bone("forearm", shoulder, {11, 0, 0});
    RndTransformable* const hand = Bone("hand", forearm, {10, 0, 0});
    RndTransformable* const inner = Bone("inner", shoulder, {11, 0, 0});
    RndTransformable* const outer = Bone("outer", inner, {6, 0, 0});
    auto* const fore = Add<CharForeTwist>("fore");
    Run("{fore set hand hand}"), Run("{fore set twist2 outer}"), Run("{fore set length_scale 0.5}");
    Turn(hand, {90, 0, 0});
    fore->Poll();
    EXPECT_NEAR(TurnAboutX(inner), 30, 0.1f);
    EXPECT_NEAR(TurnAboutX(outer), 30, 0.1f);
    EXPECT_FLOAT_EQ(outer->LocalXfm().v.x, 5);

    RndTransformable* const roll1 = Bone("roll1", nullptr, {});
    RndTransformable* const roll2 = Bone("roll2", roll1, {5, 0, 0});
    auto* const upper = Add<CharUpperTwist>("upper");
    Run("{upper set upper_arm shoulder}"), Run("{upper set twist1 roll1}"), Run("{upper set twist2 roll2}");
    Turn(shoulder, {60, 0, 0});
    upper->Poll();
    EXPECT_NEAR(TurnAboutX(roll1), 20, 0.2f);
    EXPECT_NEAR(TurnAboutX(roll2), 20, 0.2f);

    RndTransformable* const neck = Bone("neck", nullptr, {});
    RndTransformable* const head = Bone("head", neck, {4, 0, 0});
    RndTransformable* const roll = Bone("roll", neck, {2, 0, 0});
    auto* const twist = Add<CharNeckTwist>("twist");
    Run("{twist set head head}"), Run("{twist set twist roll}");
    Turn(head, {40, 0, 0});
    twist->Poll();
    EXPECT_NEAR(TurnAboutX(roll), 20, 0.1f);
}

TEST_F(Limbs, AStringBendsWhereItIsPressed) {
    Bone("nut", nullptr, {0, 0, 0}), Bone("bridge", nullptr, {20, 0, 0});
    RndTransformable* const bend = Bone("bend", nullptr, {});
    RndTransformable* const finger = Bone("finger", nullptr, {});
    auto* const string = Add<CharGuitarString>("string");
    for (const char* line : {"nut nut", "bridge bridge", "bend bend", "target finger"})
        Run(MakeString("{string set %s}", line));
    for (const auto& [from, to] : {std::pair(5.0f, 5.0f), std::pair(30.0f, 20.0f), std::pair(-4.0f, 0.0f)}) {
        finger->SetLocalPos({from, 3, 1});
        string->Poll();
        ExpectNear(At(bend), {to, 0, 0});
    }
    finger->SetLocalPos({5, 0, 0});
    Run("{string set_open 1}");
    string->Poll();
    ExpectNear(At(bend), {0, 0, 0});
}

} // namespace

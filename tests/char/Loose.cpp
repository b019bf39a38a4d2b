// What swings on a figure, and what strikes: hair, sleeves, sticks.
#include "char/CharHair.h"
#include "char/CharSleeve.h"
#include "char/CharUtl.h"
#include "char/Character.h"
#include "char/Contact.h"
#include "core/MakeString.h"
#include "core/Rand.h"
#include "tests/render/AnimScene.h"

namespace {

class Loose : public AnimScene {
protected:
    // A strand of four bones, each 5 long, that stands out ahead.
    void AddStrand() {
        anchor = Add<RndTransformable>("head");
        anchor->SetLocalPos({0, 0, 60});
        RndTransformable* parent = anchor;
        for (int i = 0; i < 4; ++i) {
            auto* const bone = Add<RndTransformable>(MakeString("lock%d", i));
            bone->SetTransParent(parent, false);
            bone->SetLocalPos({0, i ? 5.0f : 0.0f, 0});
            links.push_back(parent = bone);
        }
        hair = Add<CharHair>("hair");
        Run("{hair insert (strands 0) ''}"), Run("{hair set (strands 0 root) lock0}");
        Run("{hair set (strands 0 hookup_flags) 1}");
    }
    void Step(int frames) {
        for (int i = 0; i < frames; ++i) {
            seconds += 1.0f / 60;
            TheTaskMgr.SetSecondsAndBeat(seconds, 0, false);
            hair->Poll();
        }
    }
    static Vector3 Tip(RndTransformable* bone) {
        Vector3 tip;
        Multiply({0, 5, 0}, bone->WorldXfm(), tip);
        return tip;
    }
    void ExpectWhole() {
        for (std::size_t i = 1; i < links.size(); ++i)
            EXPECT_LT(Distance(Tip(links[i - 1]), links[i]->WorldXfm().v), 1e-3f);
    }

    float seconds = 0;
    RndTransformable* anchor;
    std::vector<RndTransformable*> links;
    CharHair* hair;
};

TEST_F(Loose, HairHangsDownInOnePiece) {
    AddStrand();
    Run("{hair set stiffness 0.0}");
    Run("{hair freeze_pose}");
    hair->Enter();
    Step(30);
    ExpectWhole();
    EXPECT_LT(Tip(links[3]).z, 42); // nearly straight down
    // It lags behind, and no time moves nothing but its root.
    anchor->SetLocalPos({10, 0, 60});
    Step(1);
    ExpectWhole();
    EXPECT_LT(Tip(links[3]).x, 9);
    const Vector3 tip = Tip(links[3]);
    TheTaskMgr.SetSecondsAndBeat(seconds, 0, false);
    hair->Poll();
    EXPECT_LT(Distance(Tip(links[3]), tip), 1e-3f);
    Step(240);
    EXPECT_NEAR(Tip(links[3]).x, 10, 0.5f);
}

TEST_F(Loose, ScriptsPutTheHairBackInPlace) {
    AddStrand();
    CharUtlInit();
    auto* const figure = Add<Character>("figure");
    Run("{hair freeze_pose}");
    hair->SetName("hair", figure);
    figure->SyncObjects();
    figure->Enter();
    const auto tipAfterAMove = [&](float x, const char* script) {
        anchor->SetLocalPos({x, 0, 60});
        Run(script);
        seconds += 1.0f / 60;
        TheTaskMgr.SetSecondsAndBeat(seconds, 0, false);
        figure->Poll();
        return Tip(links[3]).x - x;
    };
    EXPECT_NEAR(tipAfterAMove(0, "{+ 0 0}"), 0, 0.1f);
    EXPECT_LT(tipAfterAMove(10, "{+ 0 0}"), -1) << "it lags behind";
    EXPECT_NEAR(tipAfterAMove(20, "{reset_hair figure}"), 0, 0.1f);
}

// Of cloth, each strand keeps its distance from the next, and the last one from the first.
TEST_F(Loose, ClothHoldsTogetherSideways) {
    AddStrand();
    auto* const hem = Add<RndTransformable>("hem");
    hem->SetTransParent(anchor, false);
    hem->SetLocalPos({4, 0, 0});
    Run("{hair insert (strands 1) ''}"), Run("{hair set (strands 1 root) hem}");
    Run("{hair freeze_pose}");
    const auto side = [&](int strand, int point) {
        return Run(MakeString("{hair get (strands %d points %d side_length)}", strand, point)).Float();
    };
    Run("{hair set_cloth 1}");
    EXPECT_NEAR(side(0, 0), 4, 0.01f);
    EXPECT_NEAR(side(1, 0), 4, 0.01f);
    EXPECT_FLOAT_EQ(side(0, 1), -1) << "the other strand is shorter";
    Run("{hair set_cloth 0}");
    EXPECT_FLOAT_EQ(side(0, 0), -1);
}

TEST_F(Loose, HairStaysOutOfTheBody) {
    AddStrand();
    auto* const body = Add<CharCollide>("body");
    Run("{body set radius 6.0}"), Run("{body set flags 1}");
    body->SetLocalPos({0, 1, 50});
    Run("{hair set stiffness 0.0}"), Run("{hair freeze_pose}");
    hair->Enter();
    Step(60);
    for (RndTransformable* const bone : links) EXPECT_GT(Distance(Tip(bone), {0, 1, 50}), 5.7f);
    Run("{body set flags 2}"); // other strands' business
    hair->Enter();
    Step(120);
    EXPECT_LT(Distance(Tip(links[1]), {0, 1, 50}), 5);
}

TEST_F(Loose, HairSurvivesItsRecordAndDegenerateStrands) {
    AddStrand();
    Run("{hair freeze_pose}");
    CharHair* const loaded = Reloaded(hair, "hair");
    hair = loaded;
    hair->Enter();
    Step(5);
    ExpectWhole();
    links[0]->SetTransParent(nullptr, false); // it hangs on nothing
    Step(2);
    for (RndTransformable* const bone : links) bone->SetLocalPos({});
    Run("{hair set (strands 0 root) lock0}"); // all points in one place
    Run("{hair reset 3}");
    Step(3);
    EXPECT_TRUE(std::isfinite(links[3]->WorldXfm().m.y.x));
}

TEST_F(Loose, ASleeveHangsAndSwings) {
    auto* const arm = Add<RndTransformable>("arm");
    auto* const bone = Add<RndTransformable>("bone_sleeve.trans");
    bone->SetTransParent(arm, false);
    bone->SetLocalPos({0, 0, -2});
    auto* const sleeve = Add<CharSleeve>("sleeve");
    Run("{sleeve set sleeve bone_sleeve.trans}"), Run("{sleeve set range 1.0}");
    const auto step = [&](int frames) {
        for (int i = 0; i < frames; ++i) {
            seconds += 1.0f / 60;
            TheTaskMgr.SetSecondsAndBeat(seconds, 0, false);
            sleeve->Poll();
        }
        return bone->WorldXfm().v;
    };
    step(300);
    EXPECT_LT(Distance(step(1), {0, 0, -2}), 0.1f);
    arm->SetLocalPos({0, 3, 0});
    EXPECT_LT(step(1).y, 2.9f); // it lags behind
    EXPECT_NEAR(Distance(bone->WorldXfm().v, {0, 3, 0}), 2, 1e-3f);
    EXPECT_GT(bone->WorldXfm().m.z.z, 0.3f); // and points back at the arm
}

TEST_F(Loose, ASleeveIsNotDraggedAlongByAJump) {
    auto* const figure = Add<Character>("figure");
    auto *const arm = Add<RndTransformable>("arm"), *const bone = Add<RndTransformable>("bone_sleeve.trans");
    bone->SetTransParent(arm, false);
    bone->SetLocalPos({0, 0, -2});
    auto* const sleeve = Add<CharSleeve>("sleeve");
    Run("{sleeve set sleeve bone_sleeve.trans}"), Run("{sleeve set range 1.0}");
    sleeve->SetName("sleeve", figure);
    figure->SyncObjects();
    figure->Enter();
    for (const float place : {0.0f, 50.0f}) {
        arm->SetLocalPos({0, place, 0});
        figure->SetTeleported();
        for (int frame = 0; frame < 3; ++frame) {
            seconds += 1.0f / 60;
            TheTaskMgr.SetSecondsAndBeat(seconds, 0, false);
            figure->Poll();
            ExpectNear(bone->WorldXfm().v, {0, place, -2});
        }
    }
}

// A ball that knows how far it is from another.
class Ball : public Collideable {
public:
    explicit Ball(float radius) : Collideable(kCapsule), mRadius(radius) {}
    Vector3 GetLocalCenter() const override { return {}; }
    Vector3 GetLocalSupport(const Vector3& direction) const override {
        return WithLength(direction, mRadius);
    }
    const float mRadius;
};

TEST_F(Loose, ContactIsFoundWhereShapesTouchAndNowhereElse) {
    Rand random(7);
    const Ball drum(7), stick(0.5f);
    for (int i = 0; i < 2000; ++i) {
        Transform a, b;
        a.v = {random.Float(-9, 9), random.Float(-9, 9), random.Float(-9, 9)};
        const float gap = Length(a.v) - 7.5f;
        const std::optional<Contact> contact = FindContact({drum, b}, {stick, a});
        if (std::fabs(gap) < 0.02f) continue; // too close to call
        ASSERT_EQ(contact.has_value(), gap < 0) << gap;
        if (!contact || gap < -1) continue; // deep inside, the nearest way out is another
        EXPECT_NEAR(Length(contact->onFirst), 7, 0.2f);
        EXPECT_GT(Dot(contact->normal, a.v), 6); // from the drum to the stick
    }
}

} // namespace

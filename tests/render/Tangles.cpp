// Animations and triggers that set one another off, as no author's would: without a bound each of these takes
// for ever or runs out of stack.
#include "core/MakeString.h"
#include "render/AnimFilter.h"
#include "render/EventTrigger.h"
#include "render/PropAnim.h"
#include "render/Visit.h"
#include "tests/render/AnimScene.h"

namespace {

class Counter : public RndAnimatable {
public:
    void SetFrame(float, float) override { ++mFrames; }
    void StartAnim() override { ++mPlays; }

    int mFrames = 0, mPlays = 0;
};

class Tangles : public AnimScene {
protected:
    void SetUp() override {
        AnimScene::SetUp();
        counter = Add<Counter>("counter");
    }
    template <class T> T* AddNext() { return Add<T>(MakeString("object%d", ++mCount)); }

    RndAnimatable* Filtered(RndAnimatable* anim) {
        auto* const filter = AddNext<RndAnimFilter>();
        filter->SetAnim(anim);
        return filter;
    }
    // Each level sets the frame of the next one twice, once through a filter.
    RndAnimatable* DoublingAnims(int levels) {
        RndAnimatable* next = counter;
        for (; levels > 0; --levels) {
            auto* const anim = AddNext<RndPropAnim>();
            for (RndAnimatable* target : {next, Filtered(next)})
                anim->AddKeys(target, DataArrayPtr(Symbol("frame")), PropKeys::kFloat);
            next = anim;
        }
        return next;
    }
    // Each level fires the next one twice; the last one plays the counter.
    EventTrigger* DoublingTriggers(int levels) {
        auto* next = AddNext<EventTrigger>();
        next->InsertProperty(DataArrayPtr(Symbol("anims"), 0), 0);
        next->SetProperty(DataArrayPtr(Symbol("anims"), 0, Symbol("anim")), counter);
        for (; levels > 0; --levels) {
            auto* const trigger = AddNext<EventTrigger>();
            for (const int i : {0, 1}) {
                trigger->InsertProperty(DataArrayPtr(Symbol("proxy_calls"), i), 0);
                trigger->SetProperty(DataArrayPtr(Symbol("proxy_calls"), i, Symbol("proxy")), &dir);
                trigger->SetProperty(DataArrayPtr(Symbol("proxy_calls"), i, Symbol("event")), next);
            }
            next = trigger;
        }
        return next;
    }

    Counter* counter;

private:
    int mCount = 0;
};

TEST_F(Tangles, OfAnimationsEnd) {
    DoublingAnims(60)->SetFrame(1, 1);
    EXPECT_LT(std::exchange(counter->mFrames, 0), 2 * Visit::kMaxVisits);
    DoublingAnims(10)->SetFrame(1, 1);
    EXPECT_EQ(counter->mFrames, 1024) << "the next one begins anew, and what is merely large is done whole";
}

TEST_F(Tangles, OfTriggersEnd) {
    EventTrigger* const first = DoublingTriggers(50);
    first->Trigger();
    EXPECT_LE(std::exchange(counter->mPlays, 0), 4096);
    first->BasicReset();
    DoublingTriggers(6)->Trigger();
    EXPECT_EQ(counter->mPlays, 64);
}

TEST_F(Tangles, GoOnlySoDeep) {
    RndAnimatable* anim = counter;
    for (int i = 0; i < Visit::kMaxDepth; ++i) anim = Filtered(anim);
    anim->SetFrame(1, 1);
    EXPECT_EQ(counter->mFrames, 1);
    Filtered(anim)->SetFrame(1, 1);
    EXPECT_EQ(counter->mFrames, 1);
}

} // namespace

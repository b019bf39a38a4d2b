#pragma once
// A hand that rolls would wring the skin of its forearm. These measure how far a bone is twisted about its
// own length (its x axis) and share that out over bones along the limb, which the skin hangs on too.

#include "char/CharPollable.h"
#include "render/Trans.h"

// A hand's twist: a third on a bone beside the forearm, two thirds on the one below that.
class CharForeTwist : public CharPollable {
    OBJECT_CLASS(CharForeTwist, "CharForeTwist");
    OBJECT_RECORD(CharForeTwist, 2, Yrn::Object);

public:
    void MeasureLengthScale(); // takes the outer bone's place as it is

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    ObjPtr<RndTransformable> mHand{this};   // its parent is the forearm
    ObjPtr<RndTransformable> mTwist2{this}; // the outer bone; its parent is the inner one
    float mOffset = 0;                      // degrees more than measured
    float mLengthScale = 0;                 // the outer bone's place on the way to the hand; 0: as it is
};

// An upper arm's: from the shoulder, where nothing turns, to the elbow.
class CharUpperTwist : public CharPollable {
    OBJECT_CLASS(CharUpperTwist, "CharUpperTwist");
    OBJECT_RECORD(CharUpperTwist, 1, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    ObjPtr<RndTransformable> mUpperArm{this}, mTwist1{this}, mTwist2{this};
};

// Half of a head's, for the neck.
class CharNeckTwist : public CharPollable {
    OBJECT_CLASS(CharNeckTwist, "CharNeckTwist");
    OBJECT_RECORD(CharNeckTwist, 1, Yrn::Object);

public:
    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;

private:
    ObjPtr<RndTransformable> mHead{this}, mTwist{this};
};

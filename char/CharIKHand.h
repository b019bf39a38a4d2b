#pragma once
// Pulls a hand onto its target. The elbow is the hand's parent and the shoulder the elbow's: the elbow bends
// by the law of cosines and the shoulder turns, so that the hand gets there. It runs when the clips have
// posed the arm, and its weight fades the whole effect. A foot is a hand with a target of its own
// (char/CharIKFoot.h).
//
// Of several targets each counts by how close it is to its own parent: clips move them there.

#include "char/CharPollable.h"
#include "char/CharWeightable.h"
#include "core/ObjPtrList.h"
#include "core/Rot.h"
#include "render/Draw.h"
#include "render/Trans.h"

class CharIKHand : public RndHighlightable, public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharIKHand, "CharIKHand", CharWeightable);
    OBJECT_RECORD(CharIKHand, 10, Yrn::Object, CharWeightable);

public:
    RndTransformable* Hand() const { return mHand; }
    void SetHand(RndTransformable* hand);
    // The arm's lengths, as the figure is built now.
    void MeasureLengths();

    void Poll() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

    void Replace(Yrn::Object* from, Yrn::Object* to) override { CharWeightable::Replace(from, to); }

protected:
    // Where the hand is to be.
    struct Goal {
        Vector3 position;
        Yrn::Quat rotation; // zero: as it comes
    };
    Goal GoalAt(const Transform& place) const;
    void Reach(Goal goal, float weight);

    ObjPtr<RndTransformable> mHand{this};
    ObjPtr<RndTransformable> mFinger{this}; // if set, this comes to lie on the target in the hand's place

private:
    struct Arm {
        RndTransformable *elbow = nullptr, *shoulder = nullptr;
    };
    Arm FindArm() const;
    Goal BlendTargets(float& weight) const;
    Goal HandFor(const Goal& finger) const;
    Vector3 Approach(const Vector3& goal, float& weight);
    void IKElbow(const Arm& arm, const Vector3& target);
    void SwingElbow(const Arm& arm, const Vector3& target);
    void PlaceHand(const Goal& goal, const Vector3& target, const Arm& arm, float weight);
    void ConstrainWrist(const Arm& arm);
    void UpdateHand();

    ObjPtrList<RndTransformable> mTargets{this};
    bool mOrientation = true; // takes the targets' rotation over
    bool mStretch = true;     // the hand gets there even where the arm is too short
    bool mScalable = false;   // the arm's length may change at any time
    bool mMoveElbow = true;
    float mElbowSwing = 0; // how far the elbow may swing about the upper arm, in radians
    bool mAlwaysIKElbow = false;
    bool mConstrainWrist = false;
    float mWristRadians = 0;

    // The hand follows freely along this frame's z, and sideways only so far. The other's weight tells
    // whether that is enough.
    ObjPtr<RndTransformable> mSweetSpotTrans{this};
    ObjPtr<CharWeightable> mSweetSpotSwitch{this};
    float mSweetSpot = 0;

    bool mLengthsDirty = true;
    float mCosineScale = 0; // 1 / (2 * upper arm * forearm); 0 without an arm
    float mLengthSum = 0;   // the squares of both
};

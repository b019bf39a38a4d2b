#include "char/CharTwist.h"

#include "core/Record.h"
#include "core/Rot.h"
#include "core/Trig.h"

// With the x axis brought back the shortest way, what is left is the turn about it.
static float TwistOf(const Yrn::Matrix3& axes) {
    Yrn::Quat back;
    Vector3 y;
    MakeRotQuatUnitX(axes.x, back);
    Multiply(axes.y, back, y);
    return std::atan2(y.z, y.y);
}

// Turned about its own x axis first.
static Yrn::Matrix3 Twisted(float angle, const Yrn::Matrix3& axes) {
    Yrn::Matrix3 result;
    MakeRotMatrixX(angle, result);
    Multiply(result, axes, result);
    return result;
}

// ---- CharForeTwist

const Messages<CharForeTwist> CharForeTwist::kMessages = {
    {"measure_length_scale", &CharForeTwist::MeasureLengthScale},
};
const Properties<CharForeTwist> CharForeTwist::kProperties = {
    {"hand", &CharForeTwist::mHand},
    {"twist2", &CharForeTwist::mTwist2},
    {"offset", &CharForeTwist::mOffset},
    {"length_scale", &CharForeTwist::mLengthScale},
};

void CharForeTwist::MeasureLengthScale() {
    const float length = mHand ? mHand->LocalXfm().v.x : 0;
    if (mTwist2 && length != 0) mLengthScale = mTwist2->LocalXfm().v.x / length;
}

void CharForeTwist::Poll() {
    RndTransformable* const forearm = mHand ? mHand->TransParent() : nullptr;
    RndTransformable* const twist1 = mTwist2 ? mTwist2->TransParent() : nullptr;
    if (!forearm || !twist1) return;
    const float third = LimitAng(TwistOf(mHand->LocalXfm().m) + mOffset * kRadiansPerDegree) * 0.333333f;
    const Yrn::Matrix3 inner = Twisted(third, forearm->LocalXfm().m);
    mTwist2->SetLocalRot(Twisted(third, {}));
    twist1->SetLocalRot(inner);
    if (mLengthScale > 0) mTwist2->DirtyLocalXfm().v.x = mLengthScale * mHand->LocalXfm().v.x;
}

void CharForeTwist::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.push_back(mHand);
    if (mTwist2) change.insert(change.end(), {mTwist2, mTwist2->TransParent()});
}

void CharForeTwist::SyncFields(Record& record, int revision) {
    record(mOffset, mHand, mTwist2);
    if (revision > 1)
        record(mLengthScale);
    else
        mLengthScale = 0.5f;
}

// ---- CharUpperTwist

const Messages<CharUpperTwist> CharUpperTwist::kMessages = {};
const Properties<CharUpperTwist> CharUpperTwist::kProperties = {
    {"twist1", &CharUpperTwist::mTwist1},
    {"twist2", &CharUpperTwist::mTwist2},
    {"upper_arm", &CharUpperTwist::mUpperArm},
};

// In a row the bones end with one and two thirds of the twist; side by side with none and half of it.
void CharUpperTwist::Poll() {
    if (!mUpperArm || !mTwist1 || !mTwist2) return;
    const Yrn::Matrix3& arm = mUpperArm->LocalXfm().m;
    const float twist = TwistOf(arm);
    if (mTwist2->TransParent() == mTwist1) {
        mTwist1->SetLocalRot(Twisted(-0.666f * twist, arm));
        mTwist2->SetLocalRot(Twisted(0.333f * twist, {}));
    } else {
        mTwist2->SetLocalRot(Twisted(-0.5f * twist, arm));
        mTwist1->SetLocalRot(Twisted(-0.5f * twist, mTwist2->LocalXfm().m));
    }
}

void CharUpperTwist::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.push_back(mUpperArm);
    change.insert(change.end(), {mTwist1, mTwist2});
}

void CharUpperTwist::SyncFields(Record& record, int /*revision*/) { record(mUpperArm, mTwist1, mTwist2); }

// ---- CharNeckTwist

const Messages<CharNeckTwist> CharNeckTwist::kMessages = {};
const Properties<CharNeckTwist> CharNeckTwist::kProperties = {
    {"twist", &CharNeckTwist::mTwist},
    {"head", &CharNeckTwist::mHead},
};

void CharNeckTwist::Poll() {
    RndTransformable* const base = mTwist ? mTwist->TransParent() : nullptr;
    if (!base || !mHead) return;
    Yrn::Matrix3 head = mHead->LocalXfm().m; // as seen from the base of the neck
    RndTransformable* bone = mHead->TransParent();
    for (; bone && bone != base; bone = bone->TransParent()) Multiply(head, bone->LocalXfm().m, head);
    if (bone) mTwist->SetLocalRot(Twisted(0.5f * LimitAng(TwistOf(head)), {}));
}

void CharNeckTwist::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.push_back(mHead);
    change.push_back(mTwist);
}

void CharNeckTwist::SyncFields(Record& record, int /*revision*/) { record(mHead, mTwist); }

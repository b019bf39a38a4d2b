#include "char/CharIKHand.h"

#include "core/Record.h"
#include "core/Trig.h"

#include <cmath>

const Messages<CharIKHand> CharIKHand::kMessages = {
    {"measure_lengths", &CharIKHand::MeasureLengths},
};

const Properties<CharIKHand> CharIKHand::kProperties = {
    {"hand", &CharIKHand::Hand, &CharIKHand::SetHand},
    {"finger", &CharIKHand::mFinger},
    {"targets", &CharIKHand::mTargets},
    {"orientation", &CharIKHand::mOrientation},
    {"stretch", &CharIKHand::mStretch},
    {"scalable", &CharIKHand::mScalable},
    {"move_elbow", &CharIKHand::mMoveElbow},
    {"elbow_swing", &CharIKHand::mElbowSwing},
    {"always_ik_elbow", &CharIKHand::mAlwaysIKElbow},
    {"constrain_wrist", &CharIKHand::mConstrainWrist},
    {"wrist_radians", &CharIKHand::mWristRadians},
    {"sweet_spot_trans", &CharIKHand::mSweetSpotTrans},
    {"sweet_spot_enable_disable_weight_target", &CharIKHand::mSweetSpotSwitch},
    {"sweet_spot", &CharIKHand::mSweetSpot},
};

// ---- The arm

void CharIKHand::SetHand(RndTransformable* hand) {
    mHand = hand;
    mLengthsDirty = true;
}

CharIKHand::Arm CharIKHand::FindArm() const {
    Arm arm;
    arm.elbow = mHand ? mHand->TransParent() : nullptr;
    arm.shoulder = arm.elbow ? arm.elbow->TransParent() : nullptr;
    return arm.shoulder ? arm : Arm();
}

void CharIKHand::MeasureLengths() {
    const Arm arm = FindArm();
    if (!arm.elbow) return;
    const float forearm = Length(mHand->LocalXfm().v), upperArm = Length(arm.elbow->LocalXfm().v);
    const float product = 2 * forearm * upperArm;
    mCosineScale = product > 0 ? 1 / product : 0;
    mLengthSum = forearm * forearm + upperArm * upperArm;
}

void CharIKHand::UpdateHand() {
    if (!mScalable && !mLengthsDirty) return;
    MeasureLengths();
    mLengthsDirty = false;
}

// ---- Each frame

void CharIKHand::Poll() {
    float weight = Weight();
    if (!mHand || mTargets.empty()) return;
    const Goal goal = BlendTargets(weight);
    Reach(goal, weight);
}

void CharIKHand::Reach(Goal goal, float weight) {
    constexpr float kNothing = 1e-6f;
    if (weight < kNothing) return;
    UpdateHand();
    if (mFinger) goal = HandFor(goal);
    const Vector3 target = Approach(goal.position, weight);
    const Arm arm = mMoveElbow && mCosineScale > 0 ? FindArm() : Arm();
    if (weight == 0 && !mAlwaysIKElbow) return;
    if (arm.elbow) IKElbow(arm, target);
    if (weight == 0) return;
    PlaceHand(goal, target, arm, weight);
    if (mConstrainWrist && mFinger && arm.elbow) ConstrainWrist(arm);
}

CharIKHand::Goal CharIKHand::GoalAt(const Transform& place) const {
    if (!mOrientation) return {place.v, {}};
    Yrn::Matrix3 axes;
    Normalize(place.m, axes);
    return {place.v, Yrn::Quat(axes)};
}

CharIKHand::Goal CharIKHand::BlendTargets(float& weight) const {
    constexpr float kCountsOne = 12 * 12; // a target so far from its parent, squared, counts as much
    const auto closeness = [](RndTransformable* target) {
        return kCountsOne / std::max(LengthSquared(target->LocalXfm().v), 0.001f);
    };
    int count = 0;
    float sum = 0;
    RndTransformable* only = nullptr;
    for (RndTransformable* target : mTargets) {
        if (!target) continue;
        only = target;
        ++count;
        sum += closeness(target);
    }
    if (count == 0) {
        weight = 0;
        return {};
    }
    if (count == 1) return GoalAt(only->WorldXfm());

    weight *= std::min(sum, 1.0f);
    Goal goal;
    for (RndTransformable* target : mTargets) {
        if (!target) continue;
        const float share = closeness(target) / sum;
        const auto [place, turn] = GoalAt(target->WorldXfm());
        goal.position += place * share;
        const float signedShare = goal.rotation * turn < 0 ? -share : share;
        goal.rotation.x += turn.x * signedShare;
        goal.rotation.y += turn.y * signedShare;
        goal.rotation.z += turn.z * signedShare;
        goal.rotation.w += turn.w * signedShare;
    }
    Normalize(goal.rotation, goal.rotation);
    return goal;
}

// The axes turned so, as long as they were: figures may be scaled.
static void TurnTo(const Yrn::Quat& turn, Yrn::Matrix3& axes) {
    Vector3 scale;
    MakeScale(axes, scale);
    MakeRotMatrix(turn, axes);
    Scale(scale, axes, axes);
}

// Where the hand is when the finger is at the goal.
CharIKHand::Goal CharIKHand::HandFor(const Goal& finger) const {
    Transform place = mFinger->WorldXfm(), toFinger, hand;
    FastInvert(place, toFinger);
    TurnTo(finger.rotation != Yrn::Quat() ? finger.rotation : Yrn::Quat(Yrn::Matrix3()), place.m);
    place.v = finger.position;
    Multiply(mHand->WorldXfm(), toFinger, hand);
    Multiply(hand, place, hand);
    Normalize(hand.m, hand.m);
    return {hand.v, Yrn::Quat(hand.m)};
}

// The weighted way to the goal; with a sweet spot, sideways only as far as that reaches.
Vector3 CharIKHand::Approach(const Vector3& goal, float& weight) {
    const Vector3 from = mHand->WorldXfm().v;
    Vector3 target;
    if (!mSweetSpotTrans || mSweetSpot <= 0) {
        Interp(from, goal, weight, target);
        return target;
    }
    const Vector3 way = goal - from;
    const Vector3 axis = Normalized(mSweetSpotTrans->WorldXfm().m.z);
    const Vector3 along = axis * Dot(axis, way);
    const Vector3 sideways = way - along;
    const float distance = Length(sideways);
    const float reach = distance > mSweetSpot ? mSweetSpot / distance : 1;
    weight *= reach;
    target = from + along * weight + sideways * reach;
    if (mSweetSpotSwitch) mSweetSpotSwitch->SetWeight(reach < 0.1f ? 0 : 1);
    return target;
}

// The elbow's angle gives the arm the length that it needs, the shoulder its direction.
void CharIKHand::IKElbow(const Arm& arm, const Vector3& target) {
    const Transform& shoulder = arm.shoulder->WorldXfm();
    const float scale = std::max(LengthSquared(shoulder.m.x), 1e-6f);
    const float distance = DistanceSquared(shoulder.v, target) / scale;
    const float cosine = Clamp(-1, 1, (distance - mLengthSum) * mCosineScale);
    const float sine = -std::sqrt(1 - cosine * cosine);
    arm.elbow->SetLocalRot({cosine, sine, 0, -sine, cosine, 0, 0, 0, 1});
    if (mElbowSwing > 0) SwingElbow(arm, target);

    Vector3 hand, goal;
    Multiply(arm.shoulder->WorldXfm(), mHand->WorldXfm().v, hand);
    Multiply(arm.shoulder->WorldXfm(), target, goal);
    Yrn::Quat turn;
    MakeRotQuat(hand, goal, turn);
    Yrn::Matrix3 axes;
    MakeRotMatrix(turn, axes);
    Multiply(axes, arm.shoulder->LocalXfm().m, axes);
    arm.shoulder->SetLocalRot(axes);
}

// About the upper arm, towards the target; less so where the hand or the target is close to that axis.
void CharIKHand::SwingElbow(const Arm& arm, const Vector3& target) {
    constexpr float kClose = 4 * 4;
    Vector3 hand, goal;
    Multiply(arm.shoulder->WorldXfm(), mHand->WorldXfm().v, hand);
    Multiply(arm.shoulder->WorldXfm(), target, goal);
    const Vector2 from(hand.y, hand.z), to(goal.y, goal.z);
    const float sine = Cross(to, from) /
                       std::sqrt(std::max(LengthSquared(from), kClose) * std::max(LengthSquared(to), kClose));
    Yrn::Matrix3 axes;
    RotateAboutX(arm.elbow->LocalXfm().m, -Clamp(-mElbowSwing, mElbowSwing, sine), axes);
    arm.elbow->SetLocalRot(axes);
}

void CharIKHand::PlaceHand(const Goal& goal, const Vector3& target, const Arm& arm, float weight) {
    if (arm.elbow && !mOrientation && !mStretch) return;
    Transform place = mHand->WorldXfm();
    if (!arm.elbow || mStretch) place.v = target;
    if (mOrientation) {
        Yrn::Quat turn = goal.rotation;
        if (weight < 1) {
            Yrn::Matrix3 axes;
            Normalize(place.m, axes);
            Interp(Yrn::Quat(axes), turn, weight, turn);
        }
        TurnTo(turn, place.m);
    }
    mHand->SetWorldXfm(place);
}

// Bends the hand back about its y axis and moves it, so that the finger stays where it is.
void CharIKHand::ConstrainWrist(const Arm& arm) {
    const Vector3 finger = mFinger->WorldXfm().v;
    Transform hand = mHand->WorldXfm();
    const float bend = std::acos(Clamp(-1, 1, Dot(arm.elbow->WorldXfm().m.x, hand.m.z))) - kPi / 2;
    if (std::fabs(bend) <= mWristRadians) return;
    Yrn::Quat back;
    back.Set(hand.m.y, bend > 0 ? bend - mWristRadians : bend + mWristRadians);
    Multiply(hand.m.x, back, hand.m.x);
    hand.m.z = Cross(hand.m.x, hand.m.y);
    mHand->SetWorldXfm(hand);

    const Vector3 moved = mFinger->WorldXfm().v - finger;
    hand.v -= moved;
    mHand->SetWorldXfm(hand);
    IKElbow(arm, hand.v);
    mHand->SetWorldXfm(hand);
}

void CharIKHand::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    for (RndTransformable* const bone : {mHand.Ptr(), mFinger.Ptr()}) {
        change.push_back(bone);
        changedBy.push_back(bone);
    }
    for (RndTransformable* const target : mTargets) changedBy.push_back(target);
    RndTransformable* bone = mMoveElbow ? mHand.Ptr() : nullptr;
    for (int i = 0; i < 2 && bone; ++i) { // the elbow and the shoulder
        bone = bone->TransParent();
        change.push_back(bone);
        changedBy.push_back(bone);
    }
}

// ---- Records and copies

void CharIKHand::SyncFields(Record& record, int revision) {
    record(mHand);
    if (revision > 4)
        record(mFinger);
    else
        mFinger = nullptr;
    if (revision > 2) {
        record(mTargets);
    } else {
        ObjPtr<RndTransformable> target(this);
        record(target);
        mTargets.clear();
        if (target) mTargets.push_back(target);
    }
    record(mOrientation, mStretch);
    if (record.Loading()) {
        mScalable = false;
        mMoveElbow = true;
        mElbowSwing = 0;
    }
    if (revision > 1) record(mScalable);
    if (revision > 3) record(mMoveElbow);
    if (revision > 5) record(mElbowSwing);
    if (revision > 6) record(mAlwaysIKElbow);
    if (revision > 7) record(mConstrainWrist, mWristRadians);
    if (revision == 9) {
        record.Skip<String>();
        record.Skip<bool>();
    }
    mLengthsDirty = mLengthsDirty || record.Loading();
}

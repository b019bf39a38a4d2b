#include "char/CharLookAt.h"

#include "core/Rand.h"
#include "core/Record.h"
#include "core/Rot.h"
#include "core/Task.h"
#include "core/Trig.h"

#include <algorithm>

float LevelAngle(const Vector3& a, const Vector3& b) {
    const float lengths = std::hypot(a.x, a.y) * std::hypot(b.x, b.y);
    return lengths > 0 ? std::acos(Clamp(-1, 1, (a.x * b.x + a.y * b.y) / lengths)) * kDegreesPerRadian : 0;
}

const Messages<CharLookAt> CharLookAt::kMessages = {};

const Properties<CharLookAt> CharLookAt::kProperties = {
    {"source", &CharLookAt::mSource},
    {"pivot", &CharLookAt::mPivot},
    {"target", &CharLookAt::mTarget},
    {"half_time", &CharLookAt::mHalfTime},
    {"min_yaw", &CharLookAt::mMinYaw, &CharLookAt::SyncLimits},
    {"max_yaw", &CharLookAt::mMaxYaw, &CharLookAt::SyncLimits},
    {"min_pitch", &CharLookAt::mMinPitch, &CharLookAt::SyncLimits},
    {"max_pitch", &CharLookAt::mMaxPitch, &CharLookAt::SyncLimits},
    {"min_weight_yaw", &CharLookAt::mMinWeightYaw},
    {"max_weight_yaw", &CharLookAt::mMaxWeightYaw},
    {"weight_yaw_speed", &CharLookAt::mWeightYawSpeed},
    {"source_radius", &CharLookAt::mSourceRadius},
    {"show_range", &CharLookAt::mShowRange},
    {"allow_roll", &CharLookAt::mAllowRoll},
};

// The widest limit sets how far ahead a direction must reach at least, and so how wide the others are.
void CharLookAt::SyncLimits() {
    float widest = 0;
    for (float* const limit : {&mMinYaw, &mMaxYaw, &mMinPitch, &mMaxPitch}) {
        ClampEq(*limit, -kMaxAng, kMaxAng);
        widest = std::max(widest, std::fabs(*limit));
    }
    const float ahead = std::cos(widest * kRadiansPerDegree);
    const auto aside = [ahead](float angle) { return ahead * std::tan(angle * kRadiansPerDegree); };
    mLimits = {{aside(mMinPitch), ahead, aside(mMinYaw)}, {aside(mMaxPitch), 1e30f, aside(mMaxYaw)}};
}

void CharLookAt::SetJitter(float yaw, float pitch) {
    mJitter = yaw != 0 || pitch != 0;
    mJitterYaw = yaw;
    mJitterPitch = pitch;
}

void CharLookAt::Enter() {
    mHasLast = false;
    RndPollable::Enter();
}

void CharLookAt::Poll() {
    const float seconds = TheTaskMgr.DeltaSeconds();
    if (!mTarget || !mPivot || seconds < 0) return;
    const float weight = Weight() * YawWeight(seconds);
    if (weight == 0) return;
    const Vector3 lag = Lag(seconds);
    Vector3 direction = InParent(AimSource());
    direction = Normalized(direction);
    mClamped = mLimits.Clamp(direction);
    direction = Normalized(direction);
    Smooth(direction, seconds);
    if (mJitter && seconds > 0) {
        direction.z += RandomFloat(-mJitterYaw, mJitterYaw) * kRadiansPerDegree;
        direction.x += RandomFloat(-mJitterPitch, mJitterPitch) * kRadiansPerDegree;
    }
    if (mSourceRadius > 0) direction -= InParent(lag);
    Turn(direction, weight);
}

// It falls at once and rises no faster than it may.
float CharLookAt::YawWeight(float seconds) {
    if (mMinWeightYaw < 0) return 1;
    const Transform& source = GetSource()->WorldXfm();
    const Vector3 way = mTarget->WorldXfm().v - source.v;
    const float angle = LevelAngle(source.m.y, way), fade = mMaxWeightYaw - mMinWeightYaw;
    const float weight =
        fade > 0 ? Clamp(0, 1, (mMaxWeightYaw - angle) / fade) : float(angle <= mMinWeightYaw);
    mYawWeight = std::min(weight, mYawWeight + mWeightYawSpeed * seconds);
    return mYawWeight;
}

Vector3 CharLookAt::Lag(float seconds) {
    if (mSourceRadius <= 0) return {};
    const Vector3 forward = GetSource()->WorldXfm().m.y;
    if (seconds > 0) Interp(mSmoothForward, forward, 0.1f, mSmoothForward);
    Vector3 lag = forward - mSmoothForward;
    const float furthest = mSourceRadius * kRadiansPerDegree;
    if (Length(lag) > furthest) lag = WithLength(lag, furthest);
    return lag;
}

// Where the pivot's y must point, in the world, for the source to look at the target. A source that stands
// off the pivot moves as that turns: so the pivot turns once, and the rest of the way is found from there.
Vector3 CharLookAt::AimSource() {
    RndTransformable& source = *GetSource();
    Vector3 way = mTarget->WorldXfm().v - source.WorldXfm().v;
    if (&source == mPivot) return way;

    Yrn::Quat turn;
    Yrn::Matrix3 axes;
    MakeRotQuat(source.WorldXfm().m.y, way, turn);
    MakeRotMatrix(turn, axes);
    Transform pivot = mPivot->WorldXfm();
    Multiply(pivot.m, axes, pivot.m);
    mPivot->SetWorldXfm(pivot);

    way = mTarget->WorldXfm().v - source.WorldXfm().v;
    MakeRotQuat(source.WorldXfm().m.y, way, turn);
    Multiply(pivot.m.y, turn, way);
    return way;
}

Vector3 CharLookAt::InParent(const Vector3& direction) const {
    RndTransformable* const parent = mPivot->TransParent();
    if (!parent) return direction;
    const Yrn::Matrix3& axes = parent->WorldXfm().m;
    return {Dot(direction, axes.x), Dot(direction, axes.y), Dot(direction, axes.z)};
}

void CharLookAt::Smooth(Vector3& direction, float seconds) {
    if (mHasLast && mHalfTime != 0)
        Interp(mLastDirection, direction, seconds / (seconds + mHalfTime), direction);
    mLastDirection = direction;
    mHasLast = true;
}

void CharLookAt::Turn(const Vector3& direction, float weight) {
    Yrn::Matrix3 axes = mPivot->LocalXfm().m;
    if (mAllowRoll) {
        Yrn::Quat turn;
        Yrn::Matrix3 turned;
        MakeRotQuat(axes.y, direction, turn);
        FastInterp({0, 0, 0, 1}, turn, weight, turn);
        MakeRotMatrix(turn, turned);
        Multiply(axes, turned, axes);
    } else {
        Interp(axes.y, direction, weight, axes.y);
        axes.y = Normalized(axes.y);
        axes.x = Normalized(Cross(axes.y, {-1, 0, 0}));
        axes.z = Cross(axes.x, axes.y);
    }
    mPivot->SetLocalRot(axes);
}

void CharLookAt::PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) {
    changedBy.insert(changedBy.end(), {GetSource(), mTarget});
    change.push_back(mPivot);
}

void CharLookAt::SyncFields(Record& record, int revision) {
    record(mSource, mPivot, mTarget, mHalfTime, mMinYaw, mMaxYaw, mMinPitch, mMaxPitch);
    if (revision > 1) record(mMinWeightYaw, mMaxWeightYaw, mWeightYawSpeed);
    if (record.Loading()) {
        mAllowRoll = true;
        SetJitter(0, 0);
    }
    if (revision > 2) record(mAllowRoll);
    if (revision > 3) record(mJitter, mJitterPitch, mJitterYaw);
    if (revision > 4) record(mSourceRadius);
    SyncLimits();
}

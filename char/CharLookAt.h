#pragma once
// Turns a head, a neck or an eye so that a point on it, the source, looks at the target with its y axis:
// within limits, smoothly, and as far as its weight goes. The weight can fade with how far to the side the
// target is.
//
// Yaw and pitch are counted in the space of the pivot's parent, where y is ahead: there a direction's x is
// its pitch and its z its yaw. Angles are degrees.

#include "char/CharPollable.h"
#include "char/CharWeightable.h"
#include "render/Draw.h"
#include "render/Trans.h"

// Between two directions as seen from above, in degrees; 0 where one of them is upright.
float LevelAngle(const Vector3& a, const Vector3& b);

class CharLookAt : public RndHighlightable, public CharWeightable, public CharPollable {
    OBJECT_CLASS(CharLookAt, "CharLookAt", CharWeightable, RndPollable);
    OBJECT_RECORD(CharLookAt, 5, Yrn::Object, CharWeightable);

public:
    static constexpr float kMaxAng = 80; // that a limit can be

    CharLookAt() { SyncLimits(); }

    RndTransformable* GetSource() const { return mSource ? mSource : mPivot; }
    RndTransformable* Target() const { return mTarget; }
    bool Clamped() const { return mClamped; } // whether the limits held it back in the last frame
    void SetJitter(float yaw, float pitch);   // random deviations, up to these angles

    void Poll() override;
    void Enter() override;
    void PollDeps(std::list<Yrn::Object*>& changedBy, std::list<Yrn::Object*>& change) override;
    void Highlight() override {}

    void Replace(Yrn::Object* from, Yrn::Object* to) override { CharWeightable::Replace(from, to); }

private:
    void SyncLimits();
    float YawWeight(float seconds);
    Vector3 Lag(float seconds);
    Vector3 AimSource();
    Vector3 InParent(const Vector3& direction) const;
    void Smooth(Vector3& direction, float seconds);
    void Turn(const Vector3& direction, float weight);

    ObjPtr<RndTransformable> mSource{this}; // null: the pivot itself
    ObjPtr<RndTransformable> mPivot{this};
    ObjPtr<RndTransformable> mTarget{this};
    float mHalfTime = 0; // of the smoothing, in seconds
    float mMinYaw = -kMaxAng, mMaxYaw = kMaxAng, mMinPitch = -kMaxAng, mMaxPitch = kMaxAng;
    // With the target so far to the side the weight is whole, and gone. Below 0 it never fades.
    float mMinWeightYaw = -1, mMaxWeightYaw = -1;
    float mWeightYawSpeed = 10000; // how fast the weight comes back, a second
    float mSourceRadius = 0;       // how far the look may lag behind the source's turns
    bool mShowRange = false;       // for tools
    bool mAllowRoll = true;
    bool mJitter = false;
    float mJitterYaw = 0, mJitterPitch = 0;

    Box mLimits; // of a direction of length 1
    bool mClamped = false;
    Vector3 mLastDirection;
    bool mHasLast = false;
    float mYawWeight = 1;
    Vector3 mSmoothForward; // the source's, lagging behind
};

#include "world/CameraShake.h"

#include "core/Rand.h"
#include "core/Rot.h"
#include "core/Trig.h"
#include "render/PostProc.h"

#include <cmath>

void CameraShake::Push(float amplitude, const Vector2& maxAngle) {
    const float angle = RandomFloat(0, 2 * kPi), strength = amplitude * RandomFloat();
    const float sideways = strength * Sine(angle + kPi / 2);
    mPlace.mGoal += {sideways, 0.333f * sideways, strength * Sine(angle)};
    mTurn.mGoal = {mTurn.mGoal.x + RandomFloat(-maxAngle.x, maxAngle.x), 0,
                   mTurn.mGoal.z + RandomFloat(-maxAngle.y, maxAngle.y)};
}

void CameraShake::Spring::Follow(float step, float damping) {
    Vector3 pull = mGoal - mOffset;
    pull *= 0.02f;
    mOffset += mVelocity * step;
    mVelocity += pull;
    mOffset += pull;
    mVelocity *= damping;
}

void CameraShake::Advance(float frequency, float amplitude, const Vector2& maxAngle) {
    if (RandomFloat() < frequency) Push(amplitude, maxAngle);
    // A goal beyond the reach is folded back inside.
    const float reach = Length(mPlace.mGoal);
    if (reach > amplitude) mPlace.mGoal = WithLength(mPlace.mGoal, 2 * amplitude - reach);
    ClampEq(mTurn.mGoal.x, -maxAngle.x, maxAngle.x);
    ClampEq(mTurn.mGoal.z, -maxAngle.y, maxAngle.y);

    // The springs are tuned for 60 frames a second; a look with fewer makes larger steps.
    const RndPostProc* const look = RndPostProc::Current();
    const float step = look && look->mEmulateFPS > 0 ? 60 / look->mEmulateFPS : 1;
    const float damping = std::pow(0.9f, step);
    mPlace.Follow(step, damping);
    mTurn.Follow(step, damping);
}

void CameraShake::ApplyTo(Transform& view) const {
    Multiply(mPlace.mOffset, view, view.v);
    Yrn::Matrix3 turn;
    MakeRotMatrix(mTurn.mOffset, turn, true);
    Multiply(view.m, turn, view.m);
}

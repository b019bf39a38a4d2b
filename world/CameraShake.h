#pragma once
// How an operator's hands shake a camera: now and then an impulse moves the place that it swings to.

#include "core/Geo.h"

class CameraShake {
public:
    // `frequency` is the chance of an impulse in a frame, `amplitude` the farthest that it swings, and
    // `maxAngle` the most that it turns about x and z, in radians.
    void Advance(float frequency, float amplitude, const Vector2& maxAngle);
    void ApplyTo(Transform& view) const;

private:
    struct Spring {
        Vector3 mOffset, mGoal, mVelocity;
        void Follow(float step, float damping);
    };
    void Push(float amplitude, const Vector2& maxAngle);

    Spring mPlace, mTurn; // in the camera's space; the turn in radians
};

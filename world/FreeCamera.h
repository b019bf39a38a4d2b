#pragma once
// Lets a developer fly the world's camera with a game pad: the left stick turns, the right one moves. The
// camera manager makes it and polls it after the shot, whose view it replaces.

#include "core/Geo.h"
#include "render/Trans.h"

class RndCam;
struct JoypadData;

class FreeCamera : public virtual Yrn::Object {
    OBJECT_MIXIN(FreeCamera, "FreeCamera");

public:
    FreeCamera(float turnSpeed, float moveSpeed, int pad); // a millisecond, at full tilt

    void Poll();

private:
    static RndCam* WorldCam();
    void UpdateFromCamera();
    void SetAngles(const Vector3& angles);
    void Turn(const JoypadData& pad, float milliseconds);
    void Move(const JoypadData& pad, float milliseconds);
    void ChangeLens(const JoypadData& pad, float milliseconds);
    Transform WorldPlace() const;

    const float mTurnSpeed, mMoveSpeed;
    const int mPad;
    ObjPtr<RndTransformable> mParent{this};
    bool mFollowsAngle[3] = {true, true, true}; // of the parent, about each axis
    Vector3 mAngles;                            // radians
    Transform mXfm;
    float mFov = 0;
    float mFocalDistance = 0;
    bool mFrozen = false;
};

#include "world/FreeCamera.h"

#include "core/Rot.h"
#include "core/Task.h"
#include "core/Trig.h"
#include "render/Cam.h"
#include "render/PostProc.h"
#include "system/Joypad.h"
#include "world/Dir.h"

#include <cmath>

const Messages<FreeCamera> FreeCamera::kMessages = {
    {"set_parent", [](FreeCamera& self, Args args) { self.mParent = args.Obj<RndTransformable>(0); }},
    {"set_pos",
     [](FreeCamera& self, Args args) {
         self.mXfm.v = {args.Float(0), args.Float(1), args.Float(2)};
     }},
    {"set_rot",
     [](FreeCamera& self, Args args) {
         self.SetAngles({args.Float(0) * kRadiansPerDegree, args.Float(1) * kRadiansPerDegree,
                         args.Float(2) * kRadiansPerDegree});
     }},
    {"set_parent_dof",
     [](FreeCamera& self, Args args) {
         for (int axis = 0; axis < 3; ++axis) self.mFollowsAngle[axis] = args.Bool(axis);
     }},
    {"set_frozen", [](FreeCamera& self, Args args) { self.mFrozen = args.Bool(0); }},
};

const Properties<FreeCamera> FreeCamera::kProperties = {};

FreeCamera::FreeCamera(float turnSpeed, float moveSpeed, int pad)
    : mTurnSpeed(turnSpeed), mMoveSpeed(moveSpeed), mPad(pad) {
    UpdateFromCamera();
}

RndCam* FreeCamera::WorldCam() { return TheWorld ? TheWorld->Cam() : nullptr; }

void FreeCamera::UpdateFromCamera() {
    mParent = nullptr;
    if (TheDOFProc) mFocalDistance = TheDOFProc->FocalPlane();
    RndCam* const cam = WorldCam();
    if (!cam) return;
    mFov = cam->YFov();
    mXfm = cam->WorldXfm();
    MakeEuler(mXfm.m, mAngles);
}

void FreeCamera::SetAngles(const Vector3& angles) {
    mAngles = angles;
    MakeRotMatrix(mAngles, mXfm.m, false);
}

// ---- The pad

void FreeCamera::Turn(const JoypadData& pad, float milliseconds) {
    const float x = pad.mAxes[kAxisLX], y = pad.mAxes[kAxisLY], speed = mTurnSpeed * milliseconds;
    SetAngles({LimitAng(mAngles.x + y * std::abs(y) * speed), mAngles.y,
               LimitAng(mAngles.z - x * std::abs(x) * speed)});
}

void FreeCamera::Move(const JoypadData& pad, float milliseconds) {
    const float x = pad.mAxes[kAxisRX], y = pad.mAxes[kAxisRY];
    const float step = mMoveSpeed * milliseconds * (pad.IsHeld(kPadL2) ? 0.1f : 1.0f);
    mXfm.v += mXfm.m.x * (0.5f * step * x * x * x);
    mXfm.v += (pad.IsHeld(kPadL1) ? mXfm.m.z : mXfm.m.y) * (-step * y * y * y);
}

void FreeCamera::ChangeLens(const JoypadData& pad, float milliseconds) {
    constexpr float kStep = 0.001f;
    if (pad.IsHeld(kPadUp))
        mFov += kStep;
    else if (pad.IsHeld(kPadDown))
        mFov -= kStep;
    const int direction = int(pad.IsHeld(kPadRight)) - int(pad.IsHeld(kPadLeft));
    if (pad.IsHeld(kPadSouth)) // rolls to the left with the left button
        SetAngles({mAngles.x, mAngles.y - direction * kStep * milliseconds, mAngles.z});
    else
        mFocalDistance *= std::exp2(direction * kStep * milliseconds);
}

// ---- The camera

// In the parent's space, or in one that has only some of its angles.
Transform FreeCamera::WorldPlace() const {
    if (!mParent) return mXfm;
    Transform parent = mParent->WorldXfm();
    if (!mFollowsAngle[0] || !mFollowsAngle[1] || !mFollowsAngle[2]) {
        Vector3 angles;
        MakeEuler(parent.m, angles);
        if (!mFollowsAngle[0]) angles.x = mAngles.x;
        if (!mFollowsAngle[1]) angles.y = mAngles.y;
        if (!mFollowsAngle[2]) angles.z = mAngles.z;
        MakeRotMatrix(angles, parent.m, false);
    }
    Transform place;
    Multiply(mXfm, parent, place);
    return place;
}

void FreeCamera::Poll() {
    const JoypadData* const pad = JoypadGetPadData(mPad);
    RndCam* const cam = WorldCam();
    if (!pad || !cam) return;
    const float milliseconds = mFrozen ? 0 : TheTaskMgr.DeltaUISeconds() * 1000;
    Turn(*pad, milliseconds);
    Move(*pad, milliseconds);
    ChangeLens(*pad, milliseconds);

    cam->SetFrustum(cam->NearPlane(), cam->FarPlane(), mFov);
    Transform place = WorldPlace();
    if (RndTransformable* const parent = cam->TransParent()) {
        Transform inverse;
        Invert(parent->WorldXfm(), inverse);
        Multiply(place, inverse, place);
    }
    cam->SetLocalXfm(place);
    if (TheDOFProc && TheDOFProc->Enabled())
        TheDOFProc->Set(cam, mFocalDistance, TheDOFProc->BlurDepth(), TheDOFProc->MaxBlur(),
                        TheDOFProc->MinBlur());
}

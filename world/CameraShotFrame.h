#pragma once
// A keyframe of a camera shot: where the camera stands, what it looks at or rides on, its lens, its depth of
// field and its shake. The shot (world/CameraShot.h) decides which two keyframes apply and lets the first
// interpolate into the second, which moves the camera.

#include "core/Geo.h"
#include "core/ObjPtrList.h"
#include "render/Trans.h"

class CamShot;
class Record;
class RndCam;

// An object of the scene, or a part inside one that is a directory: a singer's head.
class ShotTarget {
public:
    explicit ShotTarget(Yrn::Object* owner);

    RndTransformable* Resolve() const; // null when there is none
    bool operator==(const ShotTarget& other) const;

    RndTransformable* Entity() const { return mEntity; }
    void SetEntity(RndTransformable* entity);
    Symbol SubpartName() const { return mSubpart; }
    void SetSubpartName(Symbol name);                   // of a part that there is, or empty
    void Set(RndTransformable* entity, Symbol subpart); // which may come to be there later

    void SyncRecord(Record& record);

private:
    RndTransformable* FindPart(Symbol name) const;

    ObjPtr<RndTransformable> mEntity;
    Symbol mSubpart;
};

class CamShotFrame {
public:
    explicit CamShotFrame(Yrn::Object* shot);

    // ---- Its settings

    float mDuration = 0, mBlend = 0;               // frames: held, and on the way to the next keyframe
    float mBlendEase = 0;                          // 0: at an even pace
    float mFieldOfView = 1.2217305f, mZoomFov = 0; // in radians; their sum is the lens
    Transform mWorldOffset; // the camera's place in the world, in its parent's space, or relative to the path
    Vector2 mScreenOffset;  // where the targets appear, -1 to 1 on each axis with y up
    ObjVector<ShotTarget> mTargets; // the camera looks at the middle of those that there are
    ShotTarget mParent;             // the camera rides on it
    bool mUseParentRotation = false;
    bool mParentFirstFrame = false; // it takes the parent's place when the keyframe begins, and stays there

    ShotTarget mFocalTarget;
    float mBlurDepth = 0.5f, mMaxBlur = 0.5f, mMinBlur = 0;
    float mFocusBlurMultiplier = 0; // how much farther than the target the camera focuses

    float mShakeNoiseFreq = 0; // the chance of an impulse in a frame
    float mShakeNoiseAmp = 0;
    Vector2 mShakeMaxAngle; // degrees, about x and z

    float mStart = 0; // in the shot

    float End() const { return mStart + mDuration; } // of its hold
    float FieldOfView() const;
    void SetFieldOfView(float degrees);
    float ZoomFov() const;
    void SetZoomFov(float degrees);

    // ---- What it aims at

    bool HasTargets() const;
    bool SameTargets(const CamShotFrame& other) const;
    Vector3 GetCurrentTargetPosition() const;
    // Looks straight at the targets instead of following them there; for a keyframe that begins.
    void UpdateTarget();

    // ---- Moving the camera. From this keyframe into another one, by `t`; `blend` is how much of the result
    // replaces the camera's present view.
    void Interp(CamShotFrame& to, float t, float blend, RndCam& cam);
    // The camera's place by this keyframe alone. `along` is how far the shot has come on its path, 0 to 1.
    Transform BuildTransform(RndCam& cam, bool aim, float along);

    void SyncRecord(Record& record, int revision); // the shot's
    // For a copy that begins a life of its own, in another shot or beside this keyframe.
    void BeginAnew();

private:
    struct TrackedPoint {
        Vector3 mPoint;
        bool mSet = false;
    };

    CamShot& Shot() const;
    float FollowTargets(RndCam& cam);
    void RideOnParent(Transform& xfm, float gain);
    float DistanceToFocus(const Vector3& from) const;
    void SetLens(const CamShotFrame& to, float t, float along, float blend, RndCam& cam) const;
    void SetDepthOfField(const CamShotFrame& to, float t, const Vector3& place, RndCam& cam) const;

    TrackedPoint mTracked; // follows the targets smoothly
    Transform mParentXfm;  // as smoothly
};

bool PropSync(ShotTarget& target, DataNode& value, DataArray* path, int index, PropOp op);
bool PropSync(CamShotFrame& frame, DataNode& value, DataArray* path, int index, PropOp op);

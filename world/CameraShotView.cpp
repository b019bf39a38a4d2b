// What two keyframes of a shot and a weight between them make of the camera.
//
// A transform's x is right, y forward and z up.
#include "core/Interp.h"
#include "core/Task.h"
#include "render/PostProc.h"
#include "world/CameraShot.h"

#include <algorithm>
#include <cmath>

namespace {

// Turned to look at the point, with its own idea of what is up. Straight above or below there is no such
// view, and the old one stays.
Transform LookingAt(const Transform& from, const Vector3& point) {
    const Vector3 forward = point - from.v;
    const Vector3 right = Cross(forward, from.m.z);
    if (LengthSquared(right) == 0) return from;
    Transform view = from;
    view.LookAt(point, from.m.z);
    return view;
}

// Moves the camera sideways, so that what lies straight ahead at that distance appears away from the middle
// of the screen. The projection's scale for height is negative, as the screen's y runs down.
void Reframe(Transform& view, const Vector2& screenOffset, float distance, const RndCam& cam) {
    const Yrn::Matrix3& projection = cam.Projection().m;
    const Vector3 aside(-screenOffset.x * distance / projection.x.x, 0,
                        screenOffset.y * distance / projection.z.y);
    Multiply(aside, view, view.v);
}

Transform Between(const Transform& a, const Transform& b, float t) {
    Transform result;
    Interp(a.v, b.v, t, result.v);
    Interp(a.m, b.m, t, result.m);
    return result;
}

// Gentle at both ends, the more so the stronger.
float Ease(float t, float strength) {
    return strength == 0 ? t : 0.5f + std::atan(strength * (2 * t - 1)) / (2 * std::atan(strength));
}

} // namespace

// ---- Targets

Vector3 CamShotFrame::GetCurrentTargetPosition() const {
    Vector3 sum;
    int count = 0;
    for (const ShotTarget& target : mTargets) {
        RndTransformable* const part = target.Resolve();
        if (!part) continue;
        sum += part->WorldXfm().v;
        ++count;
    }
    if (count) sum *= 1.0f / count;
    return sum;
}

void CamShotFrame::UpdateTarget() {
    mTracked = {GetCurrentTargetPosition(), true};
    if (RndTransformable* const parent = mParent.Resolve()) mParentXfm = parent->WorldXfm();
}

// The farther the targets have left the place that they should have on the screen, the faster the view goes
// after them. Answers the part of the way that it goes now.
float CamShotFrame::FollowTargets(RndCam& cam) {
    const Vector3 targets = GetCurrentTargetPosition();
    Vector2 seen;
    cam.WorldToScreen(targets, seen);
    const Vector2 wanted(0.5f * (1 + mScreenOffset.x), 0.5f * (1 - mScreenOffset.y));
    float gain = Shot().mFilter * std::min(Distance(seen, wanted), 1.0f);
    if (!mTracked.mSet) gain = 0;
    if (Shot().DeltaTime() == 0) gain = 1e-11f; // the game is paused
    if (gain == 0)
        mTracked = {targets, true};
    else
        ::Interp(mTracked.mPoint, targets, gain, mTracked.mPoint);
    return gain;
}

// ---- One keyframe

void CamShotFrame::RideOnParent(Transform& xfm, float gain) {
    RndTransformable* const parent = mParent.Resolve();
    if (!parent) return;
    const CamShot& shot = Shot();
    if (!mParentFirstFrame || !shot.HasStarted()) {
        const Transform& live = parent->WorldXfm();
        mParentXfm = shot.mFilter != 0 ? Between(mParentXfm, live, gain) : live;
    }
    if (mUseParentRotation)
        Multiply(xfm, mParentXfm, xfm);
    else
        xfm.v += mParentXfm.v;

    RndTransformable* const target = mTargets.size() == 1 ? mTargets[0].Resolve() : nullptr;
    if (shot.mClampHeight > 0 && target) MaxEq(xfm.v.z, target->WorldXfm().v.z + shot.mClampHeight);
}

Transform CamShotFrame::BuildTransform(RndCam& cam, bool aim, float along) {
    const float gain = FollowTargets(cam);
    Transform xfm = Shot().mPath ? Shot().PlaceOnPath(along) : mWorldOffset;
    RideOnParent(xfm, gain);
    if (!aim || !HasTargets()) return xfm;
    xfm = LookingAt(xfm, mTracked.mPoint);
    Reframe(xfm, mScreenOffset, Distance(xfm.v, mTracked.mPoint), cam);
    return xfm;
}

// Every keyframe of a shot with a path stands as the first one does beside it.
Transform CamShot::PlaceOnPath(float along) const {
    Transform xfm;
    mPath->MakeTransform(along * mPath->EndFrame(), xfm, true, 1);
    if (!mKeyframes.empty()) Multiply(mKeyframes[0].mWorldOffset, xfm, xfm);
    if (mRelativeTo) Multiply(xfm, mRelativeTo->WorldXfm(), xfm);
    return xfm;
}

// ---- From one keyframe into another

void CamShotFrame::Interp(CamShotFrame& to, float t, float blend, RndCam& cam) {
    CamShot& shot = Shot();
    t = Ease(t, mBlendEase);
    const float along = shot.Along();
    SetLens(to, t, along, blend, cam);
    if (shot.mPropAnim) shot.mPropAnim->SetFrame(along * shot.mPropAnim->EndFrame(), blend);

    // With the same targets the camera keeps looking at them on its way; otherwise it turns from one view to
    // the other.
    const bool sameTargets = SameTargets(to);
    const Transform fromView = BuildTransform(cam, !sameTargets, along);
    const Transform toView = to.BuildTransform(cam, !sameTargets, along);
    Transform view = Between(fromView, toView, t);
    if (sameTargets && HasTargets()) {
        const Vector3 &fromPoint = mTracked.mPoint, &toPoint = to.mTracked.mPoint;
        ::Interp(LookingAt(view, fromPoint).m, LookingAt(view, toPoint).m, t, view.m);
        Vector2 offset;
        ::Interp(mScreenOffset, to.mScreenOffset, t, offset);
        Reframe(view, offset, ::Interp(Distance(view.v, fromPoint), Distance(view.v, toPoint), t), cam);
    }

    const float zoom = ::Interp(mZoomFov, to.mZoomFov, t);
    cam.SetFrustum(shot.mNearPlane, shot.mFarPlane, cam.YFov() + zoom);
    if (!shot.HasOverrideCam()) SetDepthOfField(to, t, view.v, cam);
    if (blend != 1) view = Between(cam.WorldXfm(), view, blend);

    Vector2 maxAngle;
    ::Interp(mShakeMaxAngle, to.mShakeMaxAngle, t, maxAngle);
    shot.Shake(::Interp(mShakeNoiseFreq, to.mShakeNoiseFreq, t),
               ::Interp(mShakeNoiseAmp, to.mShakeNoiseAmp, t), maxAngle, view);
    cam.SetLocalXfm(view);
}

void CamShotFrame::SetLens(const CamShotFrame& to, float t, float along, float blend, RndCam& cam) const {
    const CamShot& shot = Shot();
    if (shot.mCamAnim && !shot.mCamAnim->FovKeys().empty()) {
        float fov = cam.YFov();
        shot.mCamAnim->FovKeys().AtFrame(along * shot.mCamAnim->EndFrame(), fov);
        return cam.SetFrustum(cam.NearPlane(), cam.FarPlane(), fov);
    }
    const float fov = ::Interp(mFieldOfView, to.mFieldOfView, t);
    cam.SetFrustum(shot.mNearPlane, shot.mFarPlane, ::Interp(cam.YFov(), fov, blend));
}

// Below 0 when it has nothing to focus on.
float CamShotFrame::DistanceToFocus(const Vector3& from) const {
    if (RndTransformable* const target = mFocalTarget.Resolve()) return Distance(from, target->WorldXfm().v);
    return HasTargets() ? Distance(from, mTracked.mPoint) : -1;
}

void CamShotFrame::SetDepthOfField(const CamShotFrame& to, float t, const Vector3& place, RndCam& cam) const {
    if (!TheDOFProc) return;
    float distance = DistanceToFocus(place), toDistance = to.DistanceToFocus(place);
    if (!Shot().mUseDepthOfField || (distance < 0 && toDistance < 0)) return TheDOFProc->UnSet();
    if (distance < 0) distance = toDistance;
    if (toDistance < 0) toDistance = distance;
    const float farther = 1 + ::Interp(mFocusBlurMultiplier, to.mFocusBlurMultiplier, t);
    TheDOFProc->Set(&cam, ::Interp(distance, toDistance, t) * farther, ::Interp(mBlurDepth, to.mBlurDepth, t),
                    ::Interp(mMaxBlur, to.mMaxBlur, t), ::Interp(mMinBlur, to.mMinBlur, t));
}

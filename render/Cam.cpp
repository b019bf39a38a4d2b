#include "render/Cam.h"

#include "core/Record.h"
#include "render/Rnd.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kMaxDepthRatio = 1000; // far to near: the depth buffer resolves no more

} // namespace

RndCam* RndCam::sCurrent = nullptr;

const Messages<RndCam> RndCam::kMessages = {
    {"set_frustum", &RndCam::SetFrustum},
    {"select", &RndCam::Select},
    {"far_plane", &RndCam::FarPlane},
};

const Properties<RndCam> RndCam::kProperties = {
    {"near_plane", &RndCam::mNearPlane, &RndCam::UpdateLocal},
    {"far_plane", &RndCam::mFarPlane, &RndCam::UpdateLocal},
    {"y_fov", &RndCam::mYFov, &RndCam::UpdateLocal},
    {"z_range", &RndCam::mZRange},
    {"screen_rect", &RndCam::mScreenRect, &RndCam::UpdateLocal},
    {"target_tex", &RndCam::mTargetTex, &RndCam::UpdateLocal},
};

RndCam::RndCam() { UpdateLocal(); }

RndCam::~RndCam() {
    if (sCurrent == this) sCurrent = nullptr;
}

void RndCam::Select() {
    RndTex* const finished = sCurrent && sCurrent != this ? sCurrent->TargetTex() : nullptr;
    if (finished) finished->FinishDrawTarget();
    sCurrent = this;
    if (TargetRatio() != mProjectedRatio) UpdateLocal(); // neither screen nor texture tells of a new shape
    if (mTargetTex) mTargetTex->MakeDrawTarget();
}

// ---- Settings

void RndCam::SetFrustum(float nearPlane, float farPlane, float yFov) {
    if (farPlane > kMaxDepthRatio * nearPlane) {
        if (farPlane == mFarPlane)
            nearPlane = farPlane / kMaxDepthRatio;
        else
            farPlane = nearPlane * kMaxDepthRatio;
    }
    mNearPlane = nearPlane;
    mFarPlane = farPlane;
    mYFov = yFov;
    UpdateLocal();
}

void RndCam::SetScreenRect(const Yrn::Rect& rect) {
    mScreenRect = rect;
    UpdateLocal();
}

void RndCam::SetTargetTex(RndTex* tex) {
    mTargetTex = tex;
    UpdateLocal();
}

void RndCam::SetAspect(float yRatio) {
    mAspect = yRatio;
    UpdateLocal();
}

// Height to width of the whole target.
float RndCam::TargetRatio() const {
    if (mAspect > 0) return mAspect;
    if (mTargetTex && mTargetTex->Width() > 0) return float(mTargetTex->Height()) / mTargetTex->Width();
    return TheRnd ? TheRnd->YRatio() : 0.75f;
}

void RndCam::UpdateLocal() {
    const float ratio = TargetRatio(), cotangent = mYFov > 0 ? 1 / std::tan(mYFov / 2) : 1;
    const float width = std::max(mScreenRect.w, 1e-6f), height = std::max(mScreenRect.h, 1e-6f);
    // Seen orthographically, a unit is half the picture's width, so that one unit of height is more of the
    // screen.
    const float xScale = mYFov > 0 ? ratio * cotangent : 1, yScale = mYFov > 0 ? cotangent : 1 / ratio;
    mProjectedRatio = ratio;
    mProjection.Reset();
    mProjection.m.x.x = xScale / width;
    mProjection.m.z.y = -yScale / height;
    mLocalFrustum.Set(mNearPlane, mFarPlane, mYFov, ratio);
    if (!IsDirty()) UpdatedWorldXfm(); // it stays where SetWorldXfm may have put it
}

void RndCam::UpdatedWorldXfm() {
    Invert(mWorldXfm, mViewXfm); // the general way: a stretched mirror's camera is not square
    Plane Frustum::*const kPlanes[] = {&Frustum::near,  &Frustum::far, &Frustum::left,
                                       &Frustum::right, &Frustum::top, &Frustum::bottom};
    for (Plane Frustum::*plane : kPlanes) Multiply(mLocalFrustum.*plane, mWorldXfm, mWorldFrustum.*plane);
}

// ---- Between the world and the screen

float RndCam::WorldToScreen(const Vector3& world, Vector2& screen) {
    Vector3 view;
    Multiply(world, ViewXfm(), view);
    const float depth = mYFov == 0 ? 1 : view.y == 0 ? 1e-6f : view.y;
    screen.x = mScreenRect.x + mScreenRect.w * (view.x / depth * mProjection.m.x.x * mScreenRect.w + 1) / 2;
    screen.y = mScreenRect.y + mScreenRect.h * (view.z / depth * mProjection.m.z.y * mScreenRect.h + 1) / 2;
    return view.y;
}

void RndCam::ScreenToWorld(const Vector2& screen, float depth, Vector3& world) {
    const float scale = mYFov == 0 ? 1 : depth;
    const float x = (screen.x - mScreenRect.x) / mScreenRect.w * 2 - 1;
    const float y = (screen.y - mScreenRect.y) / mScreenRect.h * 2 - 1;
    const Vector3 view(x * scale / (mProjection.m.x.x * mScreenRect.w), depth,
                       y * scale / (mProjection.m.z.y * mScreenRect.h));
    Multiply(view, WorldXfm(), world);
}

unsigned RndCam::ProjectZ(float depth) {
    const float part = mFarPlane / (mFarPlane - mNearPlane) * (1 - mNearPlane / depth);
    const double value = double(1 << 24) * (mZRange.x + (mZRange.y - mZRange.x) * part);
    return value > 0 ? unsigned(std::min(value, double(~0u))) : 0;
}

// ---- Records and copies

void RndCam::SyncFields(Record& record, int) {
    record(mNearPlane, mFarPlane, mYFov, mScreenRect, mZRange, mTargetTex);
    if (record.Copying()) record(mAspect);
    if (record.Loading()) UpdateLocal();
}

float ConvertFov(float fov, float yRatio) { return 2 * std::atan(yRatio * std::tan(fov / 2)); }

#include "render/console/Cam.h"

#include "platform/GX.h"
#include "render/console/Env.h"
#include "render/console/Mat.h"
#include "render/console/Rnd.h"
#include "render/console/Stats.h"

#include <algorithm>

namespace {

uint32_t Pixels(float value) { return uint32_t(std::max(Truncate(value), 0)); }

} // namespace

Transform WiiCam::sView = sWiiXfm;
bool WiiCam::sMirrored = false;

void WiiCam::Select() {
    RndCam::Select();
    Multiply(ViewXfm(), sWiiXfm, sView);
    const Vector3 right = Cross(sView.m.y, sView.m.z);
    sMirrored = Dot(right, sView.m.x) < 0;
    SetProjection();
    SetViewport();
    WiiMat::Forget();
    ++TheNgStats->mCams;
    // Lights are placed in view space.
    if (RndEnviron::sCurrent) static_cast<WiiEnviron*>(RndEnviron::sCurrent)->SelectLights();
}

void WiiCam::SetProjection() const {
    const float nearPlane = NearPlane(), depth = FarPlane() - nearPlane;
    const Transform& projection = Projection();
    Mtx44 m = {};
    m[0][0] = projection.m.x.x * ScreenRect().w;
    m[1][1] = -projection.m.z.y * ScreenRect().h;
    m[0][3] = projection.v.x;
    m[1][3] = -projection.v.y;
    if (YFov() != 0) {
        m[2][2] = -nearPlane / depth;
        m[2][3] = -FarPlane() * nearPlane / depth;
        m[3][2] = -1;
    } else {
        m[2][2] = -1 / depth;
        m[2][3] = -FarPlane() / depth;
        m[3][3] = 1;
    }
    GXSetProjection(m, YFov() != 0 ? GX_PERSPECTIVE : GX_ORTHOGRAPHIC);
}

void WiiCam::SetViewport() const {
    const RndTex* const target = TargetTex();
    const float left = target && target->Width() <= kSmallTarget ? kSmallTargetLeft : 0;
    const float width = target ? target->Width() : TheWiiRnd->DrawnWidth();
    const float height = target ? target->Height() : TheWiiRnd->Height();
    const Yrn::Rect& rect = ScreenRect();
    const Yrn::Rect place(rect.x * width + left, rect.y * height, rect.w * width, rect.h * height);
    GXSetViewport(place.x, place.y, place.w, place.h, ZRange().x, ZRange().y);
    GXSetScissor(Pixels(place.x), Pixels(place.y), Pixels(place.w), Pixels(place.h));
}

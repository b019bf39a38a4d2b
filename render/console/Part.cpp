#include "render/console/Part.h"

#include "core/Trig.h"
#include "platform/GX.h"
#include "render/console/Cam.h"
#include "render/console/Convert.h"
#include "render/console/Mat.h"
#include "render/console/Stats.h"

#include <limits>

namespace {

Vector3 Combine(const Vector3& a, float s, const Vector3& b, float t) {
    return {a.x * s + b.x * t, a.y * s + b.y * t, a.z * s + b.z * t};
}

} // namespace

WiiParticleSys::Quad WiiParticleSys::MakeSprite(const RndParticle& particle, const View& view) const {
    Vector3 right = view.mRight, up = view.mUp, center = particle.pos;
    if (particle.angle != 0) {
        const float sine = FastSin(particle.angle), cosine = FastSin(particle.angle + kPi / 2);
        right = Combine(view.mRight, cosine, view.mUp, -sine);
        up = Combine(view.mRight, -sine, view.mUp, -cosine);
        center += up * particle.swing;
    }
    const float half = particle.size / 2;
    right *= half;
    up *= half;
    Quad quad;
    constexpr float kSigns[4][2] = {{-1, 1}, {1, 1}, {1, -1}, {-1, -1}};
    for (int i = 0; i < 4; ++i) {
        quad.mCorner[i] = Combine(right, kSigns[i][0], up, kSigns[i][1]);
        quad.mCorner[i] += center;
    }
    return quad;
}

// Along the way the particle flies, as the camera sees it.
WiiParticleSys::Quad WiiParticleSys::MakeStretched(const RndParticle& particle, const View& view) const {
    const bool streak = mStretchWithVelocity && mPerspective;
    const float stretch = mStretchWithVelocity ? mStretchScale : 0;
    Vector3 velocity = particle.vel;
    if (streak) velocity *= 4 * mStretchScale;
    Vector2 direction(Dot(velocity, view.mUp), Dot(velocity, view.mRight));
    const float speed = Length(direction);
    if (speed > std::numeric_limits<float>::epsilon()) direction *= 1 / speed;

    const float half = particle.size / 2, length = half + speed * stretch;
    const float width = !mConstantArea ? half : length > 0 ? half * half / length : 0;
    Vector3 side = Combine(view.mRight, direction.x * width, view.mUp, -direction.y * width);
    Vector3 along = velocity;
    if (!streak) along = Combine(view.mRight, direction.y * 2 * length, view.mUp, direction.x * 2 * length);

    Quad quad;
    const Vector3& center = particle.pos;
    quad.mCorner[0] = center - side;
    quad.mCorner[1] = center + side;
    quad.mCorner[2] = quad.mCorner[1] + along;
    quad.mCorner[3] = quad.mCorner[0] + along;
    if (!streak) { // its picture lies the other way round
        std::swap(quad.mCorner[0], quad.mCorner[3]);
        std::swap(quad.mCorner[1], quad.mCorner[2]);
    }
    return quad;
}

void WiiParticleSys::BeginQuads(int count) {
    WiiMat::OrDefault(mMat).SelectParticles();
    SetDirectVertices({GX_VA_POS, GX_VA_CLR0, GX_VA_TEX0});
    GXSetTexCoordGen2(GX_TEXCOORD0, GX_TG_MTX2x4, GX_TG_TEX0, GX_IDENTITY);
    GXBegin(GX_QUADS, kParticleFormat, 4 * count);
}

void WiiParticleSys::Send(const Quad& quad, const Yrn::Color& color) {
    constexpr int16_t kCoords[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    const uint32_t packed = MakeU32Color(color);
    for (int i = 0; i < 4; ++i) {
        GXPosition3f32(quad.mCorner[i].x, quad.mCorner[i].y, quad.mCorner[i].z);
        GXColor1u32(packed);
        GXTexCoord2s16(kCoords[i][0], kCoords[i][1]);
    }
}

void WiiParticleSys::DrawShowing() {
    RndParticleSys::DrawShowing();
    if (!Particles() || NumParticles() == 0) return;
    Transform toView;
    Multiply(RelativeXfm(), WiiCam::CurrentView(), toView);
    LoadModelView(toView);
    Yrn::Matrix3 fromView;
    Invert(toView.m, fromView);
    View view{fromView.x, fromView.y};
    view.mUp *= mScreenAspect;

    BeginQuads(NumParticles());
    for (const RndParticle* particle = Particles(); particle; particle = particle->next)
        Send(mVelocityAlign ? MakeStretched(*particle, view) : MakeSprite(*particle, view), particle->color);
    GXEnd();
    TheNgStats->mParts += NumParticles();
    ++TheNgStats->mPartSystems;
}

void WiiParticleSys::DrawNothing() {
    BeginQuads(1);
    Send({}, {});
    GXEnd();
}

#pragma once
// A camera: what part of the world is seen, and where on the screen or in a texture it is drawn. It looks
// along its y axis with z up. Selecting a camera begins drawing with it and finishes the texture of the one
// before.

#include "core/ObjPtr.h"
#include "render/Tex.h"
#include "render/Trans.h"

class RndCam : public RndTransformable {
    OBJECT_CLASS(RndCam, "Cam", RndTransformable);
    OBJECT_RECORD(RndCam, 1, Yrn::Object, RndTransformable);

public:
    static RndCam* sCurrent; // null before the first selection

    RndCam();
    ~RndCam() override;

    virtual void Select();

    // The angle between top and bottom, in radians; 0 is an orthographic view, one unit to each side. Far is
    // at most 1000 times near: a new far plane keeps near and gives way itself, otherwise near moves.
    void SetFrustum(float nearPlane, float farPlane, float yFov);
    float NearPlane() const { return mNearPlane; }
    float FarPlane() const { return mFarPlane; }
    float YFov() const { return mYFov; }
    // The range of the depth buffer.
    const Vector2& ZRange() const { return mZRange; }
    void SetZRange(const Vector2& range) { mZRange = range; }

    // Where it draws: a part of the screen, or of the texture, in fractions.
    const Yrn::Rect& ScreenRect() const { return mScreenRect; }
    void SetScreenRect(const Yrn::Rect& rect);
    RndTex* TargetTex() const { return mTargetTex; }
    void SetTargetTex(RndTex* tex);
    // Height to width of the picture, when above 0 in place of the target's own.
    void SetAspect(float yRatio);

    // What follows from the settings, and from where the camera stands.
    void UpdateLocal();
    const Transform& ViewXfm() { return WorldXfm(), mViewXfm; } // x right, y forward, z up
    const Frustum& WorldFrustum() { return WorldXfm(), mWorldFrustum; }
    // x.x stretches x, z.y turns height into the screen's y, which runs down.
    const Transform& Projection() const { return mProjection; }
    float YScale() const { return mProjection.m.z.y * mScreenRect.h; } // -1 / tan(y_fov / 2)

    // From the world to the screen's unit square, whose origin is the top left; answers the distance in front
    // of the camera. And back, for a point at that distance.
    float WorldToScreen(const Vector3& world, Vector2& screen);
    void ScreenToWorld(const Vector2& screen, float depth, Vector3& world);
    // The depth buffer's value at that distance, of 24 bits.
    virtual unsigned ProjectZ(float depth);

protected:
    void UpdatedWorldXfm() override;

private:
    float TargetRatio() const;

    float mNearPlane = 1, mFarPlane = 1000;
    float mYFov = 0.6024178f;
    float mAspect = 0;
    Vector2 mZRange{0, 1};
    Yrn::Rect mScreenRect{0, 0, 1, 1};
    ObjPtr<RndTex> mTargetTex{this};

    float mProjectedRatio = 0; // the target's, when the projection was made
    Transform mProjection, mViewXfm;
    Frustum mLocalFrustum, mWorldFrustum;
};

// The vertical angle for a horizontal one, or back, at the picture's height to width.
float ConvertFov(float fov, float yRatio);

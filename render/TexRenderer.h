#pragma once
// Draws something into a texture, when it has changed or every frame.

#include "core/ObjPtr.h"
#include "render/Anim.h"
#include "render/Cam.h"
#include "render/Draw.h"

// What a texture renderer needs of a camera shot.
class RndCamShot : public virtual Yrn::Object {
    OBJECT_MIXIN(RndCamShot, "RndCamShot");

public:
    // Gives the camera the place and the lens that the shot has now.
    virtual void PlaceCamera(RndCam& cam) = 0;
};

class RndTexRenderer : public RndAnimatable, public RndDrawable {
    OBJECT_CLASS(RndTexRenderer, "TexRenderer", RndAnimatable, RndDrawable);
    OBJECT_RECORD(RndTexRenderer, 1, Yrn::Object, RndAnimatable, RndDrawable);

public:
    ~RndTexRenderer() override;

    RndDrawable* GetDraw() const { return mDraw; }
    void SetDraw(RndDrawable* draw);
    RndTex* OutputTexture() const { return mOutputTexture; }
    void SetOutputTexture(RndTex* tex);
    void SetForce(bool force) { mForce = force; }
    void SetDirty() { mDirty = true; }
    // The drawn object is seen as the shot sees it, whatever other camera there is.
    RndCamShot* GetCamShot() const { return mCamShot; }
    void SetCamShot(RndCamShot* shot);

    void SetFrame(float frame, float blend) override;
    float StartFrame() override;
    float EndFrame() override;
    void ListAnimChildren(std::list<RndAnimatable*>& children) const override;

    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;

protected:
    // Into the texture, below and above the drawn object.
    virtual void DrawBefore() {}
    virtual void DrawAfter() {}
    // Among the drawables of the pass before the frame's picture, or not.
    virtual void UpdatePreClearState();

    ObjPtr<RndDrawable> mDraw{this};
    ObjPtr<RndTex> mOutputTexture{this};
    ObjPtr<RndCam> mCamera{this};
    ObjPtr<RndCamShot> mCamShot{this};
    bool mForce = false;
    bool mDrawPreClear = false;
    bool mDrawWorldOnly = false; // only in frames that draw the world
    bool mDirty = true;

private:
    void DrawToTexture();
    RndCam* ChooseCamera();
    void FitCamera(RndCam& cam);
    template <class F> void WithAnimatable(F function);

    ObjPtr<RndCam> mOwnCamera{this};
    bool mBusy = false; // what it draws may contain it
};

#pragma once
// Draws something into a texture, when it has changed or every frame.

#include "core/ObjPtr.h"
#include "render/Anim.h"
#include "render/Cam.h"
#include "render/Draw.h"

class RndTexRenderer : public RndAnimatable, public RndDrawable {
    OBJECT_CLASS(RndTexRenderer, "TexRenderer", RndAnimatable, RndDrawable);

public:
    ~RndTexRenderer() override;

    RndDrawable* GetDraw() const { return mDraw; }
    void SetDraw(RndDrawable* draw);
    RndTex* OutputTexture() const { return mOutputTexture; }
    void SetOutputTexture(RndTex* tex);
    void SetForce(bool force) { mForce = force; }
    void SetDirty() { mDirty = true; }
    // The camera that a shot of the venue moves, instead of one that just holds the drawn object.
    void SetCamera(RndCam* cam) { mCamera = cam; }

    void SetFrame(float frame, float blend) override;
    float StartFrame() override;
    float EndFrame() override;
    void ListAnimChildren(std::list<RndAnimatable*>& children) const override;

    void DrawShowing() override;
    void ListDrawChildren(std::list<RndDrawable*>& children) override;

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

protected:
    virtual void DrawBefore() {}
    virtual void DrawAfter() {}
    // Among the drawables of the pass before the frame's picture, or not.
    virtual void UpdatePreClearState();

    ObjPtr<RndDrawable> mDraw{this};
    ObjPtr<RndTex> mOutputTexture{this};
    ObjPtr<RndCam> mCamera{this};
    bool mForce = false;
    bool mDrawPreClear = false;
    bool mDrawWorldOnly = false; // only in frames that draw the world
    bool mDirty = true;

private:
    void DrawToTexture();
    RndCam* ChooseCamera();
    template <class F> void WithAnimatable(F function);

    ObjPtr<RndCam> mOwnCamera{this};
    bool mBusy = false; // what it draws may contain it
};

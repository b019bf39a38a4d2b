#pragma once
// A lens flare: a sprite at a point of the world that fades in while the point is visible and out when
// something stands before it.

#include "core/ObjPtr.h"
#include "render/Draw.h"
#include "render/Mat.h"
#include "render/Trans.h"

class RndFlare : public RndDrawable, public RndTransformable {
    OBJECT_CLASS(RndFlare, "Flare", RndDrawable, RndTransformable);
    OBJECT_RECORD(RndFlare, 1, Yrn::Object, RndDrawable, RndTransformable);

public:
    ~RndFlare() override;

    RndMat* GetMat() const { return mMat; }
    void SetMat(RndMat* mat) { mMat = mat; }
    // Of the screen's height, near and far; the range is the two distances.
    const Vector2& Sizes() const { return mSizes; }
    void SetSizes(const Vector2& sizes) { mSizes = sizes; }
    const Vector2& Range() const { return mRange; }
    void SetRange(const Vector2& range) { mRange = range; }
    int Steps() const { return mSteps; }
    void SetSteps(int steps); // frames that a fade takes
    bool PointTest() const { return mPointTest; }
    void SetPointTest(bool test);
    void Restart() { mRestart = true; } // the next frame snaps to what it finds
    bool Visible() const { return mVisible; }

    void DrawShowing() override;
    void Mats(std::list<RndMat*>& mats, bool forShaders) override;

    // Written by the renderer when it has tested the point.
    bool mVisible = false;
    bool mAreaTest = false; // wants the area's value, not the point's depth
    bool mTestReady = false;
    float mAreaWidth = 0, mAreaHeight = 0, mArea = 0;

private:
    bool FindRect(Yrn::Rect& rect, Vector2& center, float& distance);
    void Fade();

    ObjPtr<RndMat> mMat{this};
    Vector2 mSizes{0.1f, 0.1f}, mRange{0, 0};
    int mSteps = 1;
    bool mPointTest = true;
    bool mRestart = true;
    int mStep = 0; // 0 to mSteps
};

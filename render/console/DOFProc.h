#pragma once
// The console's depth of field: lays the blurred picture over the sharp one, the more the farther a pixel's
// depth is from the focal plane's.

#include "core/Color.h"
#include "render/PostProc.h"

#include <memory>

class WiiTex;

class WiiDOFProc : public DOFProc {
public:
    static Yrn::Object* NewObject() { return new WiiDOFProc; }
    WiiDOFProc();
    ~WiiDOFProc() override;

    void Set(RndCam* cam, float focalPlane, float blurDepth, float maxBlur, float minBlur) override;
    // Brightens what lies behind the focal plane, and blurs nothing else.
    void SetTint(bool on, Yrn::Color color) override;
    void UnSet() override { mEnabled = false; }
    bool Enabled() override { return mEnabled; }
    float FocalPlane() override { return mFocalPlane; }
    float BlurDepth() override { return mBlurDepth; }
    float MaxBlur() override { return mMaxBlur; }
    float MinBlur() override { return mMinBlur; }

    void EndWorld() override;
    float Priority() override { return 1.1f; }

private:
    void DrawBlur();

    bool mEnabled = false;
    float mFocalPlane = 0, mBlurDepth = 0, mMinBlur = 0, mMaxBlur = 0;
    // In the depth buffer, 0 to 256.
    float mFocalDepth = 0, mNearDepth = 0;
    bool mTint = false;
    Yrn::Color mTintColor;
    std::unique_ptr<WiiTex> mDepth;  // the picture's, at half its size
    std::unique_ptr<WiiTex> mLookup; // from the distance to the focal plane to the blur
};

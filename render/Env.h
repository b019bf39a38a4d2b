#pragma once
// An environment: the lights that shine on what is drawn while it is selected, ambient colour, fog, the fade
// at a distance and at the sides, and a colour correction.

#include "core/ObjPtrList.h"
#include "render/ColorXfm.h"
#include "render/Lit.h"

class RndEnviron : public virtual Yrn::Object {
    OBJECT_CLASS(RndEnviron, "Environ");

public:
    static RndEnviron* sCurrent;
    static Vector3 sCurrentPos; // the place that it was selected for
    static bool sCurrentPosSet;

    RndEnviron();
    ~RndEnviron() override;

    // The position, when given, is what is being lit.
    virtual void Select(const Vector3* position);
    // Whether only directional lights are in use; the back end decides.
    virtual bool DirLights() const { return false; }

    // Lights, in the order they were added.
    const ObjPtrList<RndLight>& Lights() const { return mLights; }
    void AddLight(RndLight* light);
    void RemoveLight(RndLight* light) { mLights.remove(light); }
    RndLight* FirstPointLight() const;

    // Ambient colour and fog are shared with whoever names this environment as owner.
    RndEnviron* AmbientFogOwner() const { return mAmbientFogOwner; }
    void SetAmbientFogOwner(RndEnviron* owner) { mAmbientFogOwner = owner ? owner : this; }
    Yrn::Color& AmbientColor() { return mAmbientFogOwner->mAmbientColor; }
    bool FogEnable() const { return mAmbientFogOwner->mFogEnable; }
    void SetFogEnable(bool enable) { mAmbientFogOwner->mFogEnable = enable; }
    float& FogStart() { return mAmbientFogOwner->mFogStart; }
    float& FogEnd() { return mAmbientFogOwner->mFogEnd; }
    Yrn::Color& FogColor() { return mAmbientFogOwner->mFogColor; }

    const Transform& ColorXfm() const { return mColorAdjust.mColorXfm; }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;
    void Replace(Yrn::Object* from, Yrn::Object* to) override;

    // With the distance from the camera, alpha falls from 1 at the start to 0 at the end, and is at most
    // fade_max.
    bool mFadeOut = false;
    float mFadeStart = 0, mFadeEnd = 1000, mFadeMax = 1;
    // Along x: gone at the out positions, whole between the opaque ones.
    float mLeftOut = 0, mLeftOpaque = 0, mRightOpaque = 0, mRightOut = 0;

    bool mUseColorAdjust = false;
    RndColorXfm mColorAdjust;
    bool mAnimateFromPreset = true; // lighting presets may change it

protected:
    // Kept by the back end, which chooses the lights that fit.
    bool mDirLights = false;
    unsigned mDiffuseLightMask = 0, mSpecularLightMask = 0;
    bool mProjLightSelected = false;
    bool mSpecularUsed = false;

private:
    void SyncFields(Record& record); // files and copies
    float AmbientAlpha() const { return mAmbientFogOwner->mAmbientColor.a; }
    void SetAmbientAlpha(float alpha) { mAmbientFogOwner->mAmbientColor.a = alpha; }

    ObjPtrList<RndLight> mLights{this};
    ObjOwnerPtr<RndEnviron> mAmbientFogOwner{this}; // itself unless set
    Yrn::Color mAmbientColor{0, 0, 0, 1};
    bool mFogEnable = false;
    float mFogStart = 0, mFogEnd = 1;
    Yrn::Color mFogColor{1, 1, 1};
};

// Lights something with another environment while it lives. Afterwards the former one is current again,
// whoever changed it meanwhile.
class RndEnvironTracker {
public:
    RndEnvironTracker(RndEnviron* environ, const Vector3* position);
    ~RndEnvironTracker();
    RndEnvironTracker(const RndEnvironTracker&) = delete;
    RndEnvironTracker& operator=(const RndEnvironTracker&) = delete;

private:
    RndEnviron* const mFormer = RndEnviron::sCurrent;
    const Vector3 mFormerPos = RndEnviron::sCurrentPos;
    const bool mFormerPosSet = RndEnviron::sCurrentPosSet;
};

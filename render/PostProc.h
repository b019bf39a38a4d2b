#pragma once
// What happens to the finished picture. A post-processor is called at fixed points of every frame, in the
// order of its priority. RndPostProc holds the settings of the screen effects; one of them is current, and
// the back end draws it (render/console/PostProc.h).

#include "core/ObjPtr.h"
#include "render/ColorXfm.h"
#include "render/Tex.h"

class PostProcessor {
public:
    virtual ~PostProcessor() = default;
    virtual void BeginWorld() {}
    virtual void EndWorld() {}
    virtual void SkipWorld() {} // in its place while post-processing is off: drops what was kept for it
    virtual void DoPost() {}
    virtual float Priority() { return 1; }
};

// What a script may do to every depth of field: value * scale + offset.
struct DOFOverrideParams {
    struct Pair {
        float mScale = 1, mOffset = 0;
        float operator()(float value) const { return value * mScale + mOffset; }
    };
    Pair mBlurDepth, mMinBlur, mMaxBlur;
};

class RndPostProc : public PostProcessor, public virtual Yrn::Object {
    OBJECT_CLASS(RndPostProc, "PostProc");

public:
    static DOFOverrideParams sDOFOverride;

    RndPostProc();
    ~RndPostProc() override;

    static RndPostProc* Current() { return sCurrent; }
    float EmulateFPS() const { return mEmulateFPS; }
    virtual void Select(); // registers it with the renderer in place of the one before
    static void Reset();   // to none

    void DoPost() override;
    // Every setting between those of two others, each of which may be this one.
    void Interp(const RndPostProc* a, const RndPostProc* b, float t);

    bool HallOfTime() const { return mHallOfTimeRate != 0; }
    bool DoChromaticAberration() const { return mChromaticAberrationOffset != 0; }
    bool DoGradientMap() const { return mGradientMap && mGradientMapOpacity > 0; }
    bool DoVignette() const { return mVignetteIntensity != 0; }
    bool DoMotionBlur() const;
    bool DoRefraction() const { return mRefractMap && mRefractDist != 0; }
    bool BlendPrevious() const; // light trails
    bool ColorXfmEnabled() const { return mColorModulation != 1 || !mColorXfm.Neutral(); }

    void SyncRecord(Record& record) override;
    void Copy(const Yrn::Object* from, CopyType type) override;

    // Colour
    RndColorXfm mColorXfm;
    float mNumLevels = 0, mMinIntensity = 1; // posterize
    Vector2 mFlickerIntensity;               // the light lost, from least to most
    Vector2 mFlickerSecsRange{0.001f, 0.1f};
    ObjPtr<RndTex> mGradientMap{this};
    float mGradientMapOpacity = 0;
    Yrn::Color mVignetteColor{0, 0, 0, 0};
    float mVignetteIntensity = 0;

    // Light
    Yrn::Color mBloomColor{1, 1, 1, 0};
    float mBloomThreshold = 4, mBloomIntensity = 0;
    float mChromaticAberrationOffset = 0;

    // Noise
    Vector2 mNoiseBaseScale{32, 24};
    float mNoiseDetailScale = 1.35914f;
    float mNoiseIntensity = 0;
    bool mNoiseStationary = false;
    ObjPtr<RndTex> mNoiseMap{this};

    // Shape
    float mKaleidoscopeComplexity = 0, mKaleidoscopeSize = 0.5f, mKaleidoscopeAngle = 0;
    bool mKaleidoscopeFlipUVs = true;
    ObjPtr<RndTex> mRefractMap{this};
    float mRefractDist = 0.05f;
    Vector2 mRefractScale{1, 1}, mRefractPanning, mRefractVelocity;
    float mRefractAngle = 0;

    // Earlier frames
    float mTrailThreshold = 1, mTrailDuration = 0; // light trails: seconds
    float mHallOfTimeRate = 0;
    Yrn::Color mHallOfTimeColor{1, 1, 1, 0};
    float mHallOfTimeMix = 0;
    float mMotionBlurBlend = 0;
    Yrn::Color mMotionBlurWeight{1, 1, 1, 0};
    float mEmulateFPS = 30; // the picture moves as if it had so many frames; 0: as many as there are

protected:
    void UpdateTimeDelta();
    void UpdateColorModulation();

    float mDeltaSecs = 0;       // since the last frame
    float mColorModulation = 1; // the flicker's factor

private:
    static RndPostProc* sCurrent;
    float mFlickerLeft = 0; // seconds until the next change
};

// Depth of field. The base does nothing; the back end's class is made through the object factory.
class DOFProc : public virtual Yrn::Object, public PostProcessor {
    OBJECT_CLASS(DOFProc, "DOFProc");

public:
    static void Init();
    static void Terminate();
    static DOFProc* Params() { return sInstance; }

    // Sharp at the focal distance; `blurDepth` is the part of that distance within which the picture becomes
    // fully blurred.
    virtual void Set(class RndCam* /*cam*/, float /*focalPlane*/, float /*blurDepth*/, float /*maxBlur*/,
                     float /*minBlur*/) {}
    virtual void SetTint(bool /*on*/, Yrn::Color /*color*/) {}
    virtual void UnSet() {}
    virtual bool Enabled() { return false; }
    virtual bool Blur() { return false; }
    virtual float FocalPlane() { return 0; }
    virtual float BlurDepth() { return 0; }
    virtual float MaxBlur() { return 0; }
    virtual float MinBlur() { return 0; }

private:
    static DOFProc* sInstance;
};

#define TheDOFProc (DOFProc::Params())

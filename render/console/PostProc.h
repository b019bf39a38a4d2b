#pragma once
// The console's screen effects. Passes over the picture come first, in a fixed order; colour correction,
// refraction and the kaleidoscope are part of how the finished picture is put on the screen
// (SplitPostProc.h).

#include "render/PostProc.h"

#include <memory>

class ObjectDir;
class WiiTex;

class WiiPostProc : public RndPostProc {
public:
    static Yrn::Object* NewObject() { return new WiiPostProc; }
    WiiPostProc();
    ~WiiPostProc() override;

    static void PreInit();
    static void Init();
    static void Terminate();
    static void Reset(); // at the beginning of a frame: its captures are made anew

    void Select() override;
    void DoPost() override;
    float Priority() override { return 1.2f; }

    // The picture at half its size and blurred, in texture map 7. Made once a frame for all who ask.
    static void BlurFrameMip();

    // Around drawing the finished picture: stages and coordinates, then the geometry.
    static WiiPostProc* CurrentFinal(); // whose composite it is; null for none, or while effects are off
    bool ChangesFinal() const;
    bool LooksBack() const; // at the last finished picture
    void PrepareFinalTEV();
    void DrawKaleidoscope();
    static void ClearFinalTEV();

    // Where the debug effects find their textures: the venue's directory.
    static void SetWorldSource(ObjectDir* (*world)());

private:
    static void CaptureFrameMip();
    static void BlurBloomMip();

    void DoHallOfTime() const;
    void DoChromatic() const;
    void DoPosterize();
    void DoBloom() const;
    void DoNoise() const;
    void DoGradient() const;
    void Vignette() const;
    void DoLightTrail() const;
    void MotionBlur() const;

    WiiTex& PosterizeRamp();
    int AddColorStages() const;
    void AddRefraction(int stages);

    std::unique_ptr<WiiTex> mPosterizeRamp;
    float mRampLevels = 0;
    Vector2 mNoiseOffset;
    Vector2 mRefractPan;
};

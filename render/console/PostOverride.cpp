#include "render/console/PostOverride.h"

#include "core/DataFunc.h"
#include "core/Dir.h"
#include "core/Msg.h"
#include "render/Rnd.h"
#include "render/console/PostProc.h"

#include <memory>
#include <span>

namespace {

std::unique_ptr<RndPostProc> gOverride;
ObjectDir* (*sWorld)() = nullptr;

void CheatPrint(const char* text) {
    Yrn::Object* const display = ObjectDir::sMainDir->FindObject("cheat_display");
    if (display) display->Offer(Message("show", text));
}

RndTex* WorldTexture(const char* name) {
    ObjectDir* const world = sWorld ? sWorld() : nullptr;
    return world ? world->TryFind<RndTex>(name) : nullptr;
}

// ---- The presets

struct Preset {
    const char* mMessage;
    void (*mApply)(RndPostProc& proc);
};

constexpr Yrn::Color kBlack(0, 0, 0), kWhite(1, 1, 1);

void SetBloom(RndPostProc& proc, float intensity, float threshold, const Yrn::Color& color) {
    proc.mBloomIntensity = intensity;
    proc.mBloomThreshold = threshold;
    proc.mBloomColor = color;
}

void SetNoise(RndPostProc& proc, float intensity, const Vector2& scale, const char* map) {
    proc.mNoiseIntensity = intensity;
    proc.mNoiseBaseScale = scale;
    proc.mNoiseMap = WorldTexture(map);
}

void SetColors(RndPostProc& proc, float saturation, bool inverted, float contrast, float brightness) {
    RndColorXfm& xfm = proc.mColorXfm;
    xfm.mSaturation = saturation;
    xfm.mOutLo = inverted ? kWhite : kBlack;
    xfm.mOutHi = inverted ? kBlack : kWhite;
    xfm.mContrast = contrast;
    xfm.mBrightness = brightness;
    xfm.AdjustColorXfm();
}

void SetGradient(RndPostProc& proc, const char* map, float opacity) {
    proc.mGradientMap = map ? WorldTexture(map) : nullptr;
    proc.mGradientMapOpacity = opacity;
}

void SetMotionBlur(RndPostProc& proc, float blend, const Yrn::Color& weight) {
    proc.mMotionBlurBlend = blend;
    proc.mMotionBlurWeight = weight;
}

void SetTrails(RndPostProc& proc, float threshold, float duration) {
    proc.mTrailThreshold = threshold;
    proc.mTrailDuration = duration;
}

void SetKaleidoscope(RndPostProc& proc, float complexity, float size, bool flip) {
    proc.mKaleidoscopeComplexity = complexity;
    proc.mKaleidoscopeSize = size;
    proc.mKaleidoscopeFlipUVs = flip;
}

void SetRefraction(RndPostProc& proc, const char* map, float distance, float scale) {
    proc.mRefractMap = map ? WorldTexture(map) : nullptr;
    proc.mRefractDist = distance;
    proc.mRefractScale = {scale, scale};
}

constexpr Preset kBloom[] = {
    {"PP BLOOM: Disabled",
     [](RndPostProc& proc) {
         proc.mBloomIntensity = 0;
         proc.mBloomThreshold = 1;
     }},
    {"PP BLOOM: Average", [](RndPostProc& proc) { SetBloom(proc, 1, 3, kWhite); }},
    {"PP BLOOM: Bright", [](RndPostProc& proc) { SetBloom(proc, 2, 0, kWhite); }},
    {"PP BLOOM: Green",
     [](RndPostProc& proc) {
         SetBloom(proc, 1.5f, 2, {0, 1, 0});
     }},
};
constexpr Preset kNoise[] = {
    {"PP NOISE: Disabled", [](RndPostProc& proc) { proc.mNoiseIntensity = 0; }},
    {"PP NOISE: Average",
     [](RndPostProc& proc) {
         SetNoise(proc, 0.3f, {8, 12}, "noise_mono.tex");
     }},
    {"PP NOISE: Heavy",
     [](RndPostProc& proc) {
         SetNoise(proc, 0.9f, {3, 5}, "noise_mono.tex");
     }},
    {"PP NOISE: Video",
     [](RndPostProc& proc) {
         SetNoise(proc, 0.8f, {6, 8}, "noise_horizontal_stripes.tex");
     }},
};
constexpr Preset kColorCorrect[] = {
    {"PP COLOR CORRECT: Disabled", [](RndPostProc& proc) { SetColors(proc, 0, false, 0, 0); }},
    {"PP COLOR CORRECT: Desaturate", [](RndPostProc& proc) { SetColors(proc, -100, false, 0, 0); }},
    {"PP COLOR CORRECT: Invert", [](RndPostProc& proc) { SetColors(proc, 0, true, 0, 0); }},
    {"PP COLOR CORRECT: Contrast", [](RndPostProc& proc) { SetColors(proc, -100, false, 80, 100); }},
};
constexpr Preset kChromatic[] = {
    {"PP CHROMATIC ABBERATION: Disabled", [](RndPostProc& proc) { proc.mChromaticAberrationOffset = 0; }},
    {"PP CHROMATIC ABBERATION: Average", [](RndPostProc& proc) { proc.mChromaticAberrationOffset = 2; }},
    {"PP CHROMATIC ABBERATION: Large", [](RndPostProc& proc) { proc.mChromaticAberrationOffset = 10; }},
};
constexpr Preset kGradient[] = {
    {"PP GRADIENT: Disabled", [](RndPostProc& proc) { SetGradient(proc, nullptr, 0); }},
    {"PP GRADIENT: Black/Red 2 level posterize",
     [](RndPostProc& proc) { SetGradient(proc, "posterize_black_red_2.tex", 1); }},
    {"PP GRADIENT: Black/Red 8 level posterize",
     [](RndPostProc& proc) { SetGradient(proc, "posterize_black_red_8.tex", 1); }},
    {"PP GRADIENT: Black/White 8 level posterize",
     [](RndPostProc& proc) { SetGradient(proc, "posterize_black_white_8.tex", 0.5f); }},
};
constexpr Preset kMotionBlur[] = {
    {"PP MOTION BLUR: Disabled", [](RndPostProc& proc) { SetMotionBlur(proc, 0, kWhite); }},
    {"PP MOTION BLUR: Average", [](RndPostProc& proc) { SetMotionBlur(proc, 0.5f, kWhite); }},
    {"PP MOTION BLUR: Large", [](RndPostProc& proc) { SetMotionBlur(proc, 0.9f, kWhite); }},
    {"PP MOTION BLUR: Red",
     [](RndPostProc& proc) {
         SetMotionBlur(proc, 0.5f, {1, 0, 0});
     }},
};
constexpr Preset kLightTrails[] = {
    {"PP LIGHT TRAILS: Disabled", [](RndPostProc& proc) { SetTrails(proc, 1, 0); }},
    {"PP LIGHT TRAILS: Average", [](RndPostProc& proc) { SetTrails(proc, 0.6f, 0.4f); }},
    {"PP LIGHT TRAILS: Large", [](RndPostProc& proc) { SetTrails(proc, 0.4f, 2); }},
};
constexpr Preset kKaleidoscope[] = {
    {"PP KALEIDOSCOPE: Disabled", [](RndPostProc& proc) { SetKaleidoscope(proc, 0, 0, true); }},
    {"PP KALEIDOSCOPE: 4 slices", [](RndPostProc& proc) { SetKaleidoscope(proc, 8, 0.5f, true); }},
    {"PP KALEIDOSCOPE: 16 slices", [](RndPostProc& proc) { SetKaleidoscope(proc, 20, 1, true); }},
    {"PP KALEIDOSCOPE: 8 no flip", [](RndPostProc& proc) { SetKaleidoscope(proc, 20, 0.2f, false); }},
};
constexpr Preset kRefraction[] = {
    {"PP REFRACTION: Disabled", [](RndPostProc& proc) { SetRefraction(proc, nullptr, 0, 0); }},
    {"PP REFRACTION: Average",
     [](RndPostProc& proc) { SetRefraction(proc, "underwater_distortion_norm.tex", 0.005f, 2); }},
    {"PP REFRACTION: Large",
     [](RndPostProc& proc) { SetRefraction(proc, "underwater_distortion_norm.tex", 0.1f, 8); }},
};

// ---- The script functions

// The place in each list outlasts the override.
int gCurBloom, gCurNoise, gCurColorCorrect, gCurChromatic, gCurGradient, gCurMotionBlur, gCurLightTrails,
    gCurKaleido, gCurRefraction;

DataNode NextPreset(std::span<const Preset> presets, int& current) {
    if (!gOverride) return 0;
    current = (current + 1) % int(presets.size());
    presets[current].mApply(*gOverride);
    CheatPrint(presets[current].mMessage);
    return 0;
}

DataNode OnBloom(DataArray*) { return NextPreset(kBloom, gCurBloom); }
DataNode OnNoise(DataArray*) { return NextPreset(kNoise, gCurNoise); }
DataNode OnColorCorrect(DataArray*) { return NextPreset(kColorCorrect, gCurColorCorrect); }
DataNode OnChromatic(DataArray*) { return NextPreset(kChromatic, gCurChromatic); }
DataNode OnGradient(DataArray*) { return NextPreset(kGradient, gCurGradient); }
DataNode OnMotionBlur(DataArray*) { return NextPreset(kMotionBlur, gCurMotionBlur); }
DataNode OnLightTrails(DataArray*) { return NextPreset(kLightTrails, gCurLightTrails); }
DataNode OnKaleidoscope(DataArray*) { return NextPreset(kKaleidoscope, gCurKaleido); }
DataNode OnRefraction(DataArray*) { return NextPreset(kRefraction, gCurRefraction); }

DataNode OnOverride(DataArray*) {
    if (gOverride) {
        CheatPrint("PP OVERRIDE: Disabled");
        TerminatePostOverride();
    } else {
        CheatPrint("PP OVERRIDE: Enabled");
        gOverride.reset(Yrn::Object::New<RndPostProc>());
        TheRnd->RegisterPostProcessor(gOverride.get());
    }
    return 0;
}

} // namespace

RndPostProc* PostOverride() { return gOverride.get(); }

void WiiPostProc::SetWorldSource(ObjectDir* (*world)()) { sWorld = world; }

void RegisterPostOverride() {
    DataRegisterFuncs({{"pp_override", OnOverride},
                       {"pp_bloom", OnBloom},
                       {"pp_noise", OnNoise},
                       {"pp_colorcorrect", OnColorCorrect},
                       {"pp_chromatic", OnChromatic},
                       {"pp_gradient", OnGradient},
                       {"pp_motionblur", OnMotionBlur},
                       {"pp_lighttrails", OnLightTrails},
                       {"pp_kaleido", OnKaleidoscope},
                       {"pp_refraction", OnRefraction}});
}

void TerminatePostOverride() {
    if (gOverride) TheRnd->UnregisterPostProcessor(gOverride.get());
    gOverride.reset();
}

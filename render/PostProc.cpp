#include "render/PostProc.h"

#include "core/Rand.h"
#include "core/Record.h"
#include "core/Task.h"
#include "render/Rnd.h"

namespace {

constexpr int kPostProcRevision = 1;

using Proc = RndPostProc;

// The settings by kind, for what treats all of them alike.
constexpr float Proc::*kNumbers[] = {&Proc::mNumLevels,         &Proc::mMinIntensity,
                                     &Proc::mVignetteIntensity, &Proc::mBloomThreshold,
                                     &Proc::mBloomIntensity,    &Proc::mChromaticAberrationOffset,
                                     &Proc::mNoiseDetailScale,  &Proc::mKaleidoscopeComplexity,
                                     &Proc::mKaleidoscopeSize,  &Proc::mKaleidoscopeAngle,
                                     &Proc::mRefractAngle,      &Proc::mTrailThreshold,
                                     &Proc::mTrailDuration,     &Proc::mHallOfTimeRate,
                                     &Proc::mHallOfTimeMix,     &Proc::mMotionBlurBlend,
                                     &Proc::mEmulateFPS};
constexpr Vector2 Proc::*kPairs[] = {&Proc::mFlickerIntensity, &Proc::mFlickerSecsRange,
                                     &Proc::mNoiseBaseScale,   &Proc::mRefractScale,
                                     &Proc::mRefractPanning,   &Proc::mRefractVelocity};
constexpr Yrn::Color Proc::*kColors[] = {&Proc::mVignetteColor, &Proc::mBloomColor, &Proc::mHallOfTimeColor,
                                         &Proc::mMotionBlurWeight};
constexpr bool Proc::*kSwitches[] = {&Proc::mNoiseStationary, &Proc::mKaleidoscopeFlipUVs};

// An effect that needs a texture.
struct MapEffect {
    ObjPtr<RndTex> Proc::*mMap;
    float Proc::*mStrength;
};
constexpr MapEffect kMapEffects[] = {{&Proc::mGradientMap, &Proc::mGradientMapOpacity},
                                     {&Proc::mNoiseMap, &Proc::mNoiseIntensity},
                                     {&Proc::mRefractMap, &Proc::mRefractDist}};

// Where only one side has the map, the effect fades from or to nothing, whatever strength the other names.
void InterpEffect(const MapEffect& effect, const Proc& a, const Proc& b, float t, Proc& out) {
    RndTex *const from = a.*effect.mMap, *const to = b.*effect.mMap;
    const float first = from || !to ? a.*effect.mStrength : 0, last = to || !from ? b.*effect.mStrength : 0;
    out.*effect.mStrength = Interp(first, last, t);
    out.*effect.mMap = (t < 1 && from) || !to ? from : to;
}

} // namespace

RndPostProc* RndPostProc::sCurrent = nullptr;
DOFOverrideParams RndPostProc::sDOFOverride;
DOFProc* DOFProc::sInstance = nullptr;

const Messages<RndPostProc> RndPostProc::kMessages = {
    {"select", &RndPostProc::Select},
    {"interp",
     [](RndPostProc& self, Args args) {
         auto *a = args.Obj<RndPostProc>(0), *b = args.Obj<RndPostProc>(1);
         if (a && b) self.Interp(a, b, args.Float(2));
     }},
};

const Properties<RndPostProc> RndPostProc::kProperties = {
    COLOR_XFM_PROPERTIES(RndPostProc, mColorXfm),
    {"num_levels", &RndPostProc::mNumLevels},
    {"min_intensity", &RndPostProc::mMinIntensity},
    {"flicker_intensity", &RndPostProc::mFlickerIntensity},
    {"flicker_secs_range", &RndPostProc::mFlickerSecsRange},
    {"gradient_map", &RndPostProc::mGradientMap},
    {"gradient_map_opacity", &RndPostProc::mGradientMapOpacity},
    {"vignette_color", &RndPostProc::mVignetteColor},
    {"vignette_intensity", &RndPostProc::mVignetteIntensity},
    {"bloom_color", &RndPostProc::mBloomColor},
    {"bloom_threshold", &RndPostProc::mBloomThreshold},
    {"bloom_intensity", &RndPostProc::mBloomIntensity},
    {"chromatic_aberration_offset", &RndPostProc::mChromaticAberrationOffset},
    {"noise_base_scale", &RndPostProc::mNoiseBaseScale},
    {"noise_intensity", &RndPostProc::mNoiseIntensity},
    {"noise_stationary", &RndPostProc::mNoiseStationary},
    {"noise_map", &RndPostProc::mNoiseMap},
    {"kaleidoscope_complexity", &RndPostProc::mKaleidoscopeComplexity},
    {"kaleidoscope_size", &RndPostProc::mKaleidoscopeSize},
    {"kaleidoscope_angle", &RndPostProc::mKaleidoscopeAngle},
    {"kaleidoscope_flipUVs", &RndPostProc::mKaleidoscopeFlipUVs},
    {"refract_map", &RndPostProc::mRefractMap},
    {"refract_dist", &RndPostProc::mRefractDist},
    {"refract_scale", &RndPostProc::mRefractScale},
    {"refract_panning", &RndPostProc::mRefractPanning},
    {"refract_velocity", &RndPostProc::mRefractVelocity},
    {"refract_angle", &RndPostProc::mRefractAngle},
    {"threshold", &RndPostProc::mTrailThreshold},
    {"duration", &RndPostProc::mTrailDuration},
    {"hall_of_time_rate", &RndPostProc::mHallOfTimeRate},
    {"hall_of_time_color", &RndPostProc::mHallOfTimeColor},
    {"hall_of_time_mix", &RndPostProc::mHallOfTimeMix},
    {"motion_blur_blend", &RndPostProc::mMotionBlurBlend},
    {"motion_blur_weight", &RndPostProc::mMotionBlurWeight},
    {"emulate_fps", &RndPostProc::mEmulateFPS},
};

RndPostProc::RndPostProc() { mColorXfm.AdjustColorXfm(); }

RndPostProc::~RndPostProc() {
    if (sCurrent == this) Reset();
}

void RndPostProc::Select() {
    if (sCurrent == this) return;
    Reset();
    sCurrent = this;
    if (TheRnd) TheRnd->RegisterPostProcessor(this);
}

void RndPostProc::Reset() {
    if (sCurrent && TheRnd) TheRnd->UnregisterPostProcessor(sCurrent);
    sCurrent = nullptr;
}

// ---- The frame

void RndPostProc::DoPost() {
    UpdateTimeDelta();
    UpdateColorModulation();
}

void RndPostProc::UpdateTimeDelta() { mDeltaSecs = TheTaskMgr.DeltaUISeconds(); }

void RndPostProc::UpdateColorModulation() {
    if (mFlickerIntensity.x <= 0 && mFlickerIntensity.y <= 0) {
        mColorModulation = 1;
        return;
    }
    mFlickerLeft -= mDeltaSecs;
    if (mFlickerLeft > 0) return;
    mFlickerLeft = RandomFloat(mFlickerSecsRange.x, mFlickerSecsRange.y);
    mColorModulation = 1 - RandomFloat(mFlickerIntensity.x, mFlickerIntensity.y);
}

bool RndPostProc::DoMotionBlur() const {
    const Yrn::Color& weight = mMotionBlurWeight;
    return mMotionBlurBlend > 0 && (weight.r != 0 || weight.g != 0 || weight.b != 0);
}

bool RndPostProc::BlendPrevious() const { return mTrailDuration > 0 && mTrailThreshold < 1; }

// ---- Between two

void RndPostProc::Interp(const RndPostProc* a, const RndPostProc* b, float t) {
    for (auto field : kNumbers) this->*field = ::Interp(a->*field, b->*field, t);
    for (auto field : kPairs) ::Interp(a->*field, b->*field, t, this->*field);
    for (auto field : kColors) ::Interp(a->*field, b->*field, t, this->*field);
    for (auto field : kSwitches) this->*field = (t < 1 ? a : b)->*field;
    for (const MapEffect& effect : kMapEffects) InterpEffect(effect, *a, *b, t, *this);
    mColorXfm.Interp(a->mColorXfm, b->mColorXfm, t);
}

// ---- Records and copies

void RndPostProc::SyncRecord(Record& record) {
    record.Revision(kPostProcRevision);
    Yrn::Object::SyncRecord(record);
    mColorXfm.SyncRecord(record);
    for (auto field : kNumbers) record(this->*field);
    for (auto field : kPairs) record(this->*field);
    for (auto field : kColors) record(this->*field);
    for (auto field : kSwitches) record(this->*field);
    for (const MapEffect& effect : kMapEffects) record(this->*effect.mMap, this->*effect.mStrength);
}

void RndPostProc::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const auto* other = dynamic_cast<const RndPostProc*>(from);
    if (other) Interp(other, other, 0);
}

// ---- Depth of field

const Messages<DOFProc> DOFProc::kMessages = {{"unset", &DOFProc::UnSet}};
const Properties<DOFProc> DOFProc::kProperties = {};

void DOFProc::Init() {
    if (!sInstance) sInstance = Yrn::Object::New<DOFProc>();
}

void DOFProc::Terminate() {
    delete sInstance;
    sInstance = nullptr;
}

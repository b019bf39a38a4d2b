#include "synth/FxSends.h"

#include "core/Decibels.h"
#include "synth/PitchShifter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

static constexpr float kPi = std::numbers::pi_v<float>;

void RegisterFxSends() {
    Yrn::Object::Register<FxSendReverb>();
    Yrn::Object::Register<FxSendDelay>();
    Yrn::Object::Register<FxSendChorus>();
    Yrn::Object::Register<FxSendWah>();
    Yrn::Object::Register<FxSendDistortion>();
    Yrn::Object::Register<FxSendEQ>();
    Yrn::Object::Register<FxSendPitchShift>();
}

// ---- Reverb

const Messages<FxSendReverb> FxSendReverb::kMessages = {};
const Properties<FxSendReverb> FxSendReverb::kProperties = {
    {"reverb_time", &FxSendReverb::mTime, &FxSendReverb::Changed},
    {"damping", &FxSendReverb::mDamping, &FxSendReverb::Changed},
};

FxSendReverb::FxSendReverb() {
    SetEffect(mReverb);
    Changed();
}

void FxSendReverb::PushParameters() {
    mReverb->mTime = mTime;
    mReverb->mDamping = std::clamp(mDamping, 0.0f, 0.95f);
}

// ---- Delay

const Messages<FxSendDelay> FxSendDelay::kMessages = {};
const Properties<FxSendDelay> FxSendDelay::kProperties = {
    {"delay_time", &FxSendDelay::mTime, &FxSendDelay::Changed},
    {"feedback", &FxSendDelay::mFeedback, &FxSendDelay::Changed},
    {"ping_pong", &FxSendDelay::mPingPong, &FxSendDelay::Changed},
    {"tempo_sync", &FxSendDelay::mTempoSync, &FxSendDelay::Changed},
    {"tempo", &FxSendDelay::mTempo, &FxSendDelay::Changed},
    {"beats", &FxSendDelay::mBeats, &FxSendDelay::Changed},
};

FxSendDelay::FxSendDelay() {
    SetEffect(mDelay);
    Changed();
}

void FxSendDelay::PushParameters() {
    mDelay->mTime = SecondsOr(mTime) * 1000;
    mDelay->mFeedback = mFeedback;
    mDelay->mPingPong = mPingPong;
}

// ---- Chorus

const Messages<FxSendChorus> FxSendChorus::kMessages = {};
const Properties<FxSendChorus> FxSendChorus::kProperties = {
    {"delay_ms", &FxSendChorus::mDelay, &FxSendChorus::Changed},
    {"depth", &FxSendChorus::mDepth, &FxSendChorus::Changed},
    {"rate", &FxSendChorus::mRate, &FxSendChorus::Changed},
    {"feedback", &FxSendChorus::mFeedback, &FxSendChorus::Changed},
    {"tempo_sync", &FxSendChorus::mTempoSync, &FxSendChorus::Changed},
    {"tempo", &FxSendChorus::mTempo, &FxSendChorus::Changed},
    {"beats", &FxSendChorus::mBeats, &FxSendChorus::Changed},
};

FxSendChorus::FxSendChorus() {
    SetEffect(mChorus);
    Changed();
}

void FxSendChorus::PushParameters() {
    mChorus->mDelay = mDelay;
    mChorus->mDepth = mDepth;
    mChorus->mRate = 1 / std::max(SecondsOr(1 / std::max(mRate, 0.01f)), 0.01f);
    mChorus->mFeedback = mFeedback;
}

// ---- Wah

const Messages<FxSendWah> FxSendWah::kMessages = {};
const Properties<FxSendWah> FxSendWah::kProperties = {
    {"lowest", &FxSendWah::mLowest, &FxSendWah::Changed},
    {"highest", &FxSendWah::mHighest, &FxSendWah::Changed},
    {"resonance", &FxSendWah::mResonance, &FxSendWah::Changed},
    {"frequency", &FxSendWah::mFrequency, &FxSendWah::Changed},
    {"auto_wah", &FxSendWah::mAutoWah, &FxSendWah::Changed},
    {"rate", &FxSendWah::mRate, &FxSendWah::Changed},
    {"tempo_sync", &FxSendWah::mTempoSync, &FxSendWah::Changed},
    {"tempo", &FxSendWah::mTempo, &FxSendWah::Changed},
    {"beats", &FxSendWah::mBeats, &FxSendWah::Changed},
    {"beat_frac", &FxSendWah::mBeatFrac, &FxSendWah::Changed},
};

struct FxSendWah::Wah {
    WahSettings mSettings;
    float mPhase = 0; // of the automatic sweep
    float mSwept = 0; // follows the bar without jumps
    std::array<float, 2> mLow{}, mBand{};

    float Sweep(int count) {
        mPhase += float(count) / (kAXSampleRate *
                                  std::max(mSettings.SecondsOr(1 / std::max(mSettings.mRate, 0.01f)), 0.01f));
        mPhase -= std::floor(mPhase);
        const float bar = std::min(std::abs(mSettings.mFrequency), 1.0f);
        const float target = mSettings.mAutoWah ? 0.5f - 0.5f * std::cos(2 * kPi * mPhase) : bar;
        return mSwept += 0.3f * (target - mSwept);
    }

    // A state-variable filter, solved for the trapezoidal rule so that it stays stable while it is swept.
    void Process(float* left, float* right, int count) {
        const float frequency =
            mSettings.mLowest * std::pow(mSettings.mHighest / mSettings.mLowest, Sweep(count));
        const float g = std::tan(kPi * std::clamp(frequency, 20.0f, 12000.0f) / kAXSampleRate);
        const float k = 1 / std::max(mSettings.mResonance, 0.5f);
        const float a = 1 / (1 + g * (g + k));
        float* const sides[] = {left, right};
        for (int side = 0; side < 2; side++)
            for (int i = 0; i < count; i++) {
                const float high = sides[side][i] - mLow[side];
                const float band = a * (mBand[side] + g * high);
                const float low = mLow[side] + g * band;
                mBand[side] = 2 * band - mBand[side];
                mLow[side] = 2 * low - mLow[side];
                sides[side][i] = k * band; // as loud at the peak as it came in
            }
    }
};

FxSendWah::FxSendWah() : mWah(std::make_shared<Wah>()) {
    SetEffect(mWah);
    ReplaceDry();
}

void FxSendWah::PushParameters() {
    if (mTempoSync && mBeatFrac >= 0 && mBeatFrac != mWah->mSettings.mBeatFrac) mWah->mPhase = mBeatFrac;
    mWah->mSettings = *this;
    mWah->mSettings.mLowest = std::max(mLowest, 20.0f);
}

// ---- Distortion

const Messages<FxSendDistortion> FxSendDistortion::kMessages = {};
const Properties<FxSendDistortion> FxSendDistortion::kProperties = {
    {"drive", &FxSendDistortion::mDrive, &FxSendDistortion::Changed},
};

// Bends the peaks round, and turns a full-scale sound no louder.
struct FxSendDistortion::Distortion {
    float mGain = 1;

    // Nearly the hyperbolic tangent, and much cheaper; level from 3 on.
    static float Bend(float x) {
        x = std::clamp(x, -3.0f, 3.0f);
        return x * (27 + x * x) / (27 + 9 * x * x);
    }

    void Process(float* left, float* right, int count) {
        const float level = 1 / Bend(mGain);
        for (float* side : {left, right})
            for (int i = 0; i < count; i++) side[i] = level * Bend(mGain * side[i]);
    }
};

FxSendDistortion::FxSendDistortion() : mDistortion(std::make_shared<Distortion>()) {
    SetEffect(mDistortion);
    ReplaceDry();
}

void FxSendDistortion::PushParameters() { mDistortion->mGain = DbToRatio(std::clamp(mDrive, -20.0f, 60.0f)); }

// ---- Equaliser

const Messages<FxSendEQ> FxSendEQ::kMessages = {};
const Properties<FxSendEQ> FxSendEQ::kProperties = {
    {"low_frequency", &FxSendEQ::mLowFrequency, &FxSendEQ::Changed},
    {"low_gain", &FxSendEQ::mLowGain, &FxSendEQ::Changed},
    {"high_frequency", &FxSendEQ::mHighFrequency, &FxSendEQ::Changed},
    {"high_gain", &FxSendEQ::mHighGain, &FxSendEQ::Changed},
};

// The sound splits at two frequencies into three bands that add up to itself; the outer two get their gains.
struct FxSendEQ::EQ {
    float mLowPass = 0, mHighPass = 0; // how fast each follows the sound
    float mLowGain = 1, mHighGain = 1;
    std::array<float, 2> mLow{}, mBelowHigh{};

    static float Follow(float frequency) {
        return 1 - std::exp(-2 * kPi * std::clamp(frequency, 10.0f, 20000.0f) / kAXSampleRate);
    }

    void Process(float* left, float* right, int count) {
        float* const sides[] = {left, right};
        for (int side = 0; side < 2; side++)
            for (int i = 0; i < count; i++) {
                const float sample = sides[side][i];
                mLow[side] += mLowPass * (sample - mLow[side]);
                mBelowHigh[side] += mHighPass * (sample - mBelowHigh[side]);
                sides[side][i] =
                    sample + (mLowGain - 1) * mLow[side] + (mHighGain - 1) * (sample - mBelowHigh[side]);
            }
    }
};

FxSendEQ::FxSendEQ() : mEQ(std::make_shared<EQ>()) {
    SetEffect(mEQ);
    ReplaceDry();
}

void FxSendEQ::PushParameters() {
    mEQ->mLowPass = EQ::Follow(mLowFrequency);
    mEQ->mHighPass = EQ::Follow(mHighFrequency);
    mEQ->mLowGain = DbToRatio(mLowGain);
    mEQ->mHighGain = DbToRatio(mHighGain);
}

// ---- Pitch shift

const Messages<FxSendPitchShift> FxSendPitchShift::kMessages = {};
const Properties<FxSendPitchShift> FxSendPitchShift::kProperties = {
    {"ratio", &FxSendPitchShift::mRatio, &FxSendPitchShift::Changed},
};

FxSendPitchShift::FxSendPitchShift() : mShifter(std::make_shared<PitchShifter>(kAXSampleRate)) {
    SetEffect(mShifter);
    ReplaceDry();
}

void FxSendPitchShift::SetPitchShift(float ratio) {
    mRatio = ratio;
    Changed();
}

void FxSendPitchShift::PushParameters() { mShifter->SetRatio(mRatio); }

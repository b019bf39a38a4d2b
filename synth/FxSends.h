#pragma once

// The kinds of effect sends. Each takes its settings from a plain struct, which scripts see as properties.

#include "core/Record.h"
#include "platform/AXFX.h"
#include "synth/FxSend.h"

#include <memory>

template <class Settings> class FxSendWith : public FxSend, public Settings {
public:
    void SyncRecord(Record& record) override {
        record.Revision(1);
        FxSend::SyncRecord(record);
        Settings::Sync(record);
        Changed();
    }
    void Copy(const Yrn::Object* from, CopyType type) override {
        if (const auto* other = dynamic_cast<const FxSendWith*>(from)) static_cast<Settings&>(*this) = *other;
        FxSend::Copy(from, type);
    }
};

// Effects that move may keep to the song's beat; whoever plays keeps the tempo up to date.
struct BeatSettings {
    bool mTempoSync = false;
    float mTempo = 120; // beats a minute
    float mBeats = 1;   // that one round of the effect lasts

    float SecondsOr(float seconds) const { return mTempoSync && mTempo > 1 ? mBeats * 60 / mTempo : seconds; }
    void Sync(Record& record) { record(mTempoSync, mTempo, mBeats); }
};

// ---- Added to the dry sound

struct ReverbSettings {
    float mTime = 2;       // seconds until it has died away
    float mDamping = 0.3f; // how much faster the treble dies: 0 to 1

    void Sync(Record& record) { record(mTime, mDamping); }
};

class FxSendReverb : public FxSendWith<ReverbSettings> {
    OBJECT_CLASS(FxSendReverb, "FxSendReverb", FxSend);

public:
    FxSendReverb();

private:
    void PushParameters() override;
    std::shared_ptr<AXReverb> mReverb = std::make_shared<AXReverb>();
};

struct DelaySettings : BeatSettings {
    float mTime = 0.3f; // seconds
    float mFeedback = 0.4f;
    bool mPingPong = false;

    void Sync(Record& record) {
        BeatSettings::Sync(record);
        record(mTime, mFeedback, mPingPong);
    }
};

class FxSendDelay : public FxSendWith<DelaySettings> {
    OBJECT_CLASS(FxSendDelay, "FxSendDelay", FxSend);

public:
    FxSendDelay();

private:
    void PushParameters() override;
    std::shared_ptr<AXDelay> mDelay = std::make_shared<AXDelay>();
};

// With feedback it is a flanger.
struct ChorusSettings : BeatSettings {
    float mDelay = 15; // milliseconds
    float mDepth = 3;  // milliseconds
    float mRate = 0.8f;
    float mFeedback = 0;

    void Sync(Record& record) {
        BeatSettings::Sync(record);
        record(mDelay, mDepth, mRate, mFeedback);
    }
};

class FxSendChorus : public FxSendWith<ChorusSettings> {
    OBJECT_CLASS(FxSendChorus, "FxSendChorus", FxSend);

public:
    FxSendChorus();

private:
    void PushParameters() override;
    std::shared_ptr<AXChorus> mChorus = std::make_shared<AXChorus>();
};

// ---- In place of the dry sound, which these keep silent unless told otherwise

// A resonant peak swept over the sound: by the whammy bar through "frequency", or by itself.
struct WahSettings : BeatSettings {
    float mLowest = 400;   // Hz, at rest
    float mHighest = 2200; // Hz, fully swept
    float mResonance = 4;
    float mFrequency = 0; // how far it is swept: 0 to 1, either way
    bool mAutoWah = false;
    float mRate = 1;      // sweeps a second by itself
    float mBeatFrac = -1; // where the song's beat has the sweep, 0 to 1; below 0 nobody says

    void Sync(Record& record) {
        BeatSettings::Sync(record);
        record(mLowest, mHighest, mResonance, mAutoWah, mRate);
    }
};

class FxSendWah : public FxSendWith<WahSettings> {
    OBJECT_CLASS(FxSendWah, "FxSendWah", FxSend);

public:
    FxSendWah();

private:
    struct Wah;
    void PushParameters() override;
    std::shared_ptr<Wah> mWah;
};

struct DistortionSettings {
    float mDrive = 12; // dB

    void Sync(Record& record) { record(mDrive); }
};

class FxSendDistortion : public FxSendWith<DistortionSettings> {
    OBJECT_CLASS(FxSendDistortion, "FxSendDistortion", FxSend);

public:
    FxSendDistortion();

private:
    struct Distortion;
    void PushParameters() override;
    std::shared_ptr<Distortion> mDistortion;
};

// Raises or lowers what lies below one frequency and what lies above another.
struct EQSettings {
    float mLowFrequency = 150; // Hz
    float mLowGain = 0;        // dB
    float mHighFrequency = 6000;
    float mHighGain = 0;

    void Sync(Record& record) { record(mLowFrequency, mLowGain, mHighFrequency, mHighGain); }
};

class FxSendEQ : public FxSendWith<EQSettings> {
    OBJECT_CLASS(FxSendEQ, "FxSendEQ", FxSend);

public:
    FxSendEQ();

private:
    struct EQ;
    void PushParameters() override;
    std::shared_ptr<EQ> mEQ;
};

struct PitchShiftSettings {
    float mRatio = 1; // 2 is an octave up

    void Sync(Record& record) { record(mRatio); }
};

class FxSendPitchShift : public FxSendWith<PitchShiftSettings> {
    OBJECT_CLASS(FxSendPitchShift, "FxSendPitchShift", FxSend);

public:
    FxSendPitchShift();
    void SetPitchShift(float ratio);

private:
    void PushParameters() override;
    std::shared_ptr<class PitchShifter> mShifter;
};

// Makes every kind known to the object factory.
void RegisterFxSends();

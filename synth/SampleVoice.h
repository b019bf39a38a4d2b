#pragma once

// One hardware voice that plays a sample, for as long as this object lives.

#include "platform/AX.h"
#include "synth/SynthSample.h"

#include <memory>

class SampleVoice {
public:
    SampleVoice(const SynthSample& sample, int priority, const AXEnvelope& envelope = {});
    ~SampleVoice() { AXFreeVoice(mVoice); }
    SampleVoice(const SampleVoice&) = delete;
    SampleVoice& operator=(const SampleVoice&) = delete;

    void SetLevel(float db, float pan, AXBus* bus);
    void SetTranspose(float semitones);

    void Start() { AXStartVoice(mVoice); }
    void Pause() { AXPauseVoice(mVoice); }
    void Release() { AXReleaseVoice(mVoice); } // fades it out and ends it
    bool IsPlaying() const { return AXIsVoicePlaying(mVoice); }

private:
    AXVoice* mVoice; // null once a more important sound took it
    std::shared_ptr<const SynthSample::Pcm> mData;
    double mRatio; // of the sample's rate to the mixer's
};

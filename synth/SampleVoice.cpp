#include "synth/SampleVoice.h"

#include "synth/FxSend.h"

#include <cmath>

SampleVoice::SampleVoice(const SynthSample& sample, int priority, const AXEnvelope& envelope)
    : mVoice(AXAcquireVoice(
          priority, [](AXVoice*, void* owner) { static_cast<SampleVoice*>(owner)->mVoice = nullptr; }, this)),
      mData(sample.Data()), mRatio(double(sample.SampleRate()) / kAXSampleRate) {
    AXSetVoiceSamples(mVoice, sample.Samples());
    AXSetVoiceEnvelope(mVoice, envelope);
    SetTranspose(0);
}

void SampleVoice::SetLevel(float db, float pan, AXBus* bus) {
    const PanGains gains = GainsOf(db, pan);
    AXSetVoiceSend(mVoice, 0, bus, gains.left, gains.right);
}

void SampleVoice::SetTranspose(float semitones) {
    AXSetVoiceRatio(mVoice, mRatio * std::exp2(semitones / 12));
}

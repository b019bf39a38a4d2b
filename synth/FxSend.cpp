#include "synth/FxSend.h"

#include "core/Decibels.h"
#include "core/Record.h"

#include <algorithm>
#include <cmath>
#include <utility>

const Messages<FxSend> FxSend::kMessages = {
    {"enable_updates", &FxSend::EnableUpdates},
    {"set_input_gain", &FxSend::SetInputGain},
};

const Properties<FxSend> FxSend::kProperties = {
    {"next_send", &FxSend::NextSend, &FxSend::SetNextSend},
    {"stage", &FxSend::Stage, &FxSend::SetStage},
    {"channels", &FxSend::mChannels, &FxSend::Changed},
    {"input_gain", &FxSend::mInputGain, &FxSend::Changed},
    {"dry_gain", &FxSend::mDryGain, &FxSend::Changed},
    {"wet_gain", &FxSend::mWetGain, &FxSend::Changed},
};

FxSend::FxSend()
    : mEffect([](float*, float*, int) {}),
      mBus(AXCreateBus([this](float* left, float* right, int count) { Run(left, right, count); })),
      mNextSend(this) {}

FxSend::~FxSend() { AXDestroyBus(mBus); }

void FxSend::SetNextSend(FxSend* next) {
    // A chain that bites its own tail would never come out at the speakers.
    for (const FxSend* send = next; send; send = send->mNextSend)
        if (send == this) return;
    mNextSend = next;
    AXSetBusOutput(mBus, SendBus(next), 1);
}

void FxSend::SetChannels(SendChannels channels) {
    mChannels = channels;
    Changed();
}

void FxSend::SetInputGain(float db) {
    mInputGain = db;
    Changed();
}

void FxSend::ReplaceDry() {
    mDryGain = kDbSilence;
    Changed();
}

void FxSend::EnableUpdates(bool enable) {
    mHeld = !enable;
    Changed();
}

void FxSend::Changed() {
    if (mHeld || !CanPushParameters()) return;
    FxParamAutoLock lock;
    mNow = {DbToRatio(mInputGain), DbToRatio(mDryGain), DbToRatio(mWetGain)};
    mChannelsNow = mChannels;
    PushParameters();
}

// An effect that is turned off hears nothing more, and rests once its echoes have surely died away.
void FxSend::Run(float* left, float* right, int count) {
    if (!mHeard) mBefore = mNow;
    mHeard = true;
    const Gains from = std::exchange(mBefore, mNow);
    const bool off = from.mWet == 0 && mNow.mWet == 0;
    mSilence = off ? std::min(mSilence + count, kTailSamples) : 0;
    const bool untouched = off && from.mDry == 1 && mNow.mDry == 1;
    if (untouched && mSilence == kTailSamples) return;

    float* const sides[] = {left, right};
    float wet[2][kAXBlock] = {};
    const float step = 1.0f / float(count);
    for (int side = 0; side < 2 && !off; side++)
        for (int i = 0; i < count; i++) {
            const float input = from.mInput + (mNow.mInput - from.mInput) * step * float(i);
            wet[side][i] = input * sides[side][i];
        }
    if (mSilence < kTailSamples) mEffect(wet[0], wet[1], count);
    if (untouched) return;
    for (int side = 0; side < 2; side++) {
        if (mChannelsNow != kSendAll && mChannelsNow != side) continue;
        for (int i = 0; i < count; i++) {
            const float at = step * float(i);
            const float dryGain = from.mDry + (mNow.mDry - from.mDry) * at;
            const float wetGain = from.mWet + (mNow.mWet - from.mWet) * at;
            sides[side][i] = dryGain * sides[side][i] + wetGain * wet[side][i];
        }
    }
}

void FxSend::SyncRecord(Record& record) {
    record.Revision(1);
    Yrn::Object::SyncRecord(record);
    int channels = mChannels;
    record(mNextSend, mStage, channels, mInputGain, mDryGain, mWetGain);
    if (record.Saving()) return;
    mChannels = SendChannels(std::clamp(channels, int(kSendLeft), int(kSendAll)));
    SetStage(mStage);
    FxSend* next = mNextSend;
    mNextSend = nullptr;
    SetNextSend(next);
}

void FxSend::Copy(const Yrn::Object* from, CopyType type) {
    Yrn::Object::Copy(from, type);
    const FxSend* send = dynamic_cast<const FxSend*>(from);
    if (!send) return;
    SetNextSend(send->mNextSend);
    mStage = send->mStage;
    mChannels = send->mChannels;
    mInputGain = send->mInputGain;
    mDryGain = send->mDryGain;
    mWetGain = send->mWetGain;
    Changed();
}

PanGains GainsOf(float db, float pan) {
    const float right = (std::clamp(pan, -1.0f, 1.0f) + 1) / 2; // its share of the power
    const float gain = DbToRatio(db);
    return {gain * std::sqrt(1 - right), gain * std::sqrt(right)};
}

#include "synth/FxSend.h"

#include "core/Decibels.h"
#include "core/Record.h"

#include <algorithm>
#include <cmath>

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
    PushParameters();
}

void FxSend::Run(float* left, float* right, int count) {
    float wet[2][kAXBlock];
    float* const sides[] = {left, right};
    const float step = 1.0f / float(count);
    if (!mHeard) mBefore = mNow;
    mHeard = true;
    for (int side = 0; side < 2; side++)
        for (int i = 0; i < count; i++) {
            const float input = mBefore.mInput + (mNow.mInput - mBefore.mInput) * step * float(i);
            wet[side][i] = input * sides[side][i];
        }
    mEffect(wet[0], wet[1], count);
    for (int side = 0; side < 2; side++) {
        if (mChannels != kSendAll && mChannels != side) continue;
        for (int i = 0; i < count; i++) {
            const float at = step * float(i);
            const float dryGain = mBefore.mDry + (mNow.mDry - mBefore.mDry) * at;
            const float wetGain = mBefore.mWet + (mNow.mWet - mBefore.mWet) * at;
            sides[side][i] = dryGain * sides[side][i] + wetGain * wet[side][i];
        }
    }
    mBefore = mNow;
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

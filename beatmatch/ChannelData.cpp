#include "beatmatch/ChannelData.h"

#include "synth/SlipTrack.h"

#include <cmath>

ChannelData::ChannelData(Stream* stream, int channel, float level, float pan, FXCore core)
    : mStream(stream), mChannel(channel), mBase(Faders().AddLocal("base")), mPan(pan), mInitialPan(pan),
      mCore(core) {
    mBase->SetVal(level);
    mStream->SetPan(mChannel, pan);
    mStream->SetFXCore(mChannel, core);
}

ChannelData::~ChannelData() = default;

std::unique_ptr<ChannelData> ChannelData::Copy(int channel) const {
    return std::make_unique<ChannelData>(mStream, channel, GetLevel(), mInitialPan, mCore);
}

void ChannelData::SetPlayable(bool playable) {
    if (playable && !mSlipTrack) mSlipTrack = std::make_unique<SlipTrack>(mStream, mChannel);
    if (!playable) mSlipTrack.reset();
}

void ChannelData::ForceOn() {
    if (mSlipTrack) mSlipTrack->ForceOn();
}
void ChannelData::Poll() {
    if (mSlipTrack) mSlipTrack->Poll();
}
void ChannelData::PlayChunk(float start, float end) {
    if (mSlipTrack) mSlipTrack->PlayChunk(start, end);
}

void ChannelData::SetPan(float pan) {
    mPan = pan;
    mStream->SetPan(mChannel, pan);
}
void ChannelData::SetStereo(bool stereo) { mStream->SetPan(mChannel, stereo ? mPan : 0); }

void ChannelData::SetFX(FXCore core, bool on) {
    if (core == mCore) mStream->SetFX(mChannel, on);
}

// A bend makes the channel drift away from the song; before it has gone too far, the bend ends.
void ChannelData::SetSlipTrackSpeed(float speed) {
    constexpr float kFurthestSlip = 0.9f;
    if (!mSlipTrack) return;
    if (std::abs(mSlipTrack->GetCurrentOffset()) > kFurthestSlip * mSlipTrack->MaxSlip()) speed = 1;
    if (speed == mSpeed && mSpeedScale == 1) return;
    mSlipTrack->SetSpeed(speed * mSpeedScale);
    mSpeed = speed;
    mBent = true;
}

void ChannelData::Reset(bool force) {
    if (!mSlipTrack || (mSpeedScale == 1 && !mBent && !force)) return;
    mSlipTrack->SetOffset(0);
    SetSlipTrackSpeed(1);
    mBent = false;
}

#include "synth/SlipTrack.h"

#include "core/Config.h"
#include "core/DataArray.h"

#include <algorithm>
#include <limits>

static constexpr float kNoEnd = std::numeric_limits<float>::max();

SlipTrack::SlipTrack(Stream* stream, int channel)
    : mStream(stream), mChannel(channel), mMaxSlip(250), mChunkEnd(kNoEnd) {
    if (const DataArray* config = SystemConfig("synth", "iop")) config->FindData("max_slip", mMaxSlip);
    mStream->EnableSlipStreaming(mChannel);
}

void SlipTrack::PlayChunk(float start, float end) {
    SetOffset(std::clamp(start - mStream->GetTime(), -mMaxSlip, mMaxSlip));
    mChunkEnd = end;
}

void SlipTrack::Poll() {
    if (mStream->GetTime() < mChunkEnd) return;
    mStream->SlipStop(mChannel);
    mChunkEnd = kNoEnd;
}

void SlipTrack::ForceOn() {
    mChunkEnd = kNoEnd;
    mStream->SlipPlay(mChannel);
}

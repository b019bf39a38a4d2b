#include "synth/PitchShifter.h"

#include "platform/AX.h"

#include <SoundTouch.h>

#include <algorithm>

// The library's object is a member here, so that it is made and freed by one and the same allocator.
struct PitchShifter::State {
    soundtouch::SoundTouch touch;
    float pairs[2 * kAXBlock];
};

PitchShifter::PitchShifter(int sampleRate) : mState(std::make_unique<State>()) {
    mState->touch.setSampleRate(unsigned(sampleRate));
    mState->touch.setChannels(2);
    // Short windows: a player hears the delay.
    mState->touch.setSetting(SETTING_SEQUENCE_MS, 30);
    mState->touch.setSetting(SETTING_SEEKWINDOW_MS, 12);
    mState->touch.setSetting(SETTING_OVERLAP_MS, 6);
}

PitchShifter::~PitchShifter() = default;

void PitchShifter::SetRatio(float ratio) {
    ratio = std::clamp(ratio, 0.25f, 4.0f);
    if (ratio == mRatio) return;
    if (mRatio == 1) mState->touch.clear();
    mRatio = ratio;
    mState->touch.setPitch(ratio);
}

// The shifted sound comes in bursts. Until there is enough for a whole block, silence stands in front of it.
void PitchShifter::Process(float* left, float* right, int count) {
    if (mRatio == 1) return;
    float* const pairs = mState->pairs;
    for (int i = 0; i < count; i++) {
        pairs[2 * i] = left[i];
        pairs[2 * i + 1] = right[i];
    }
    mState->touch.putSamples(pairs, unsigned(count));
    std::fill_n(pairs, 2 * count, 0.0f);
    const int ready = std::min(count, int(mState->touch.numSamples()));
    mState->touch.receiveSamples(pairs + 2 * (count - ready), unsigned(ready));
    for (int i = 0; i < count; i++) {
        left[i] = pairs[2 * i];
        right[i] = pairs[2 * i + 1];
    }
}

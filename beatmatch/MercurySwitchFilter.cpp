#include "beatmatch/MercurySwitchFilter.h"

#include "core/DataArray.h"

#include <algorithm>

// One step of smoothing for each frame that began since the last poll.
bool LowPassMercurySwitchFilter::Poll(float now, float value) {
    constexpr float kFrame = 17, kLongestPause = 100;
    value = std::clamp(value, 0.0f, 1.0f);
    for (float elapsed = std::min(now - mLastTime, kLongestPause); elapsed > 0; elapsed -= kFrame)
        mFiltered = (1 - mSensitivity) * mFiltered + mSensitivity * value;
    mOn = mOn ? mFiltered >= mOffThreshold : mFiltered > mOnThreshold;
    mLastTime = now;
    return mOn;
}

bool AnySignMercurySwitchFilter::Poll(float now, float value) {
    mCounter = value >= mThreshold ? mCounter + 1 : 0;
    if (mCounter >= mFramesNeeded) mLastOnTime = now;
    return now - mLastOnTime < mWindow;
}

void AnySignMercurySwitchFilter::Reset() {
    mCounter = 0;
    mLastOnTime = -2 * mWindow;
}

std::unique_ptr<MercurySwitchFilter> NewMercurySwitchFilter(const DataArray* config) {
    const Symbol kind = config->Sym(0);
    if (kind == "low_pass_filter")
        return std::make_unique<LowPassMercurySwitchFilter>(config->FindFloat("sensitivity"),
                                                            config->FindFloat("on_threshold"),
                                                            config->FindFloat("off_threshold"));
    if (kind == "any_sign_filter")
        return std::make_unique<AnySignMercurySwitchFilter>(1000 * config->FindFloat("window"),
                                                            config->FindInt("num_frames"),
                                                            config->FindFloat("threshold"));
    return nullptr;
}

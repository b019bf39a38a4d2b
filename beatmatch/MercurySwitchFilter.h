#pragma once
// Turns a guitar's tilt, which wavers, into a switch. The configuration chooses how.

#include <memory>

class DataArray;

class MercurySwitchFilter {
public:
    virtual ~MercurySwitchFilter() = default;
    virtual bool Poll(float now, float value) = 0; // milliseconds, tilt; answers the switch
    virtual void Reset() = 0;
};

// Smooths the tilt and switches at two thresholds.
class LowPassMercurySwitchFilter : public MercurySwitchFilter {
public:
    LowPassMercurySwitchFilter(float sensitivity, float onThreshold, float offThreshold)
        : mSensitivity(sensitivity), mOnThreshold(onThreshold), mOffThreshold(offThreshold) {}
    bool Poll(float now, float value) override;
    void Reset() override { mLastTime = 0; }

private:
    float mSensitivity;
    float mOnThreshold;
    float mOffThreshold;
    bool mOn = false;
    float mLastTime = 0;
    float mFiltered = 0;
};

// Switches on after some polls in a row above a threshold, and stays on for a while.
class AnySignMercurySwitchFilter : public MercurySwitchFilter {
public:
    AnySignMercurySwitchFilter(float windowMs, int framesNeeded, float threshold)
        : mWindow(windowMs), mFramesNeeded(framesNeeded), mThreshold(threshold) {
        AnySignMercurySwitchFilter::Reset();
    }
    bool Poll(float now, float value) override;
    void Reset() override;

private:
    float mWindow;
    float mLastOnTime;
    int mCounter;
    int mFramesNeeded;
    float mThreshold;
};

// (low_pass_filter ...) or (any_sign_filter ...); null for anything else.
std::unique_ptr<MercurySwitchFilter> NewMercurySwitchFilter(const DataArray* config);

#include "game/CrowdRating.h"

#include "game/GameHost.h"
#include "game/Scoring.h"

#include <algorithm>

CrowdRating::CrowdRating(const RovuUser* user, int difficulty) {
    const DataArray& config = TheScoring->GetCrowdConfig(difficulty, user);
    mLoseLevel = config.FindFloat("lose_level");
    mNoteWeight = config.FindFloat("note_weight");
    mPhraseWeight = config.FindFloat("phrase_weight");
    mInitialDisplayLevel = config.FindFloat("initial_display_level");
    mGreatLevel = config.FindFloat("great_level");
    mOkayLevel = config.FindFloat("okay_level");
    mBadLevel = config.FindFloat("bad_level");
    mWarningLevel = config.FindFloat("warning_level");
    mFreeRide = config.FindFloat("free_ride");
    const DataArray* range = config.FindArray("range");
    mRangeLow = range ? range->Float(1) : 0;
    mRangeHigh = range ? range->Float(2) : 1;
    Reset();
}

void CrowdRating::Reset() {
    mActive = true;
    SetDisplayValue(mInitialDisplayLevel);
    mSongFraction = 0;
    mLowestValue = 1;
}

void CrowdRating::Feed(float performance, float weight) {
    if (TheSetlist->GetNoCrowdMeter()) return;
    mRawValue = std::clamp((1 - weight) * mRawValue + weight * performance, 0.0f, 1.0f);
    CalculateValue();
}

void CrowdRating::CalculateValue() {
    if (!mActive) return;
    float value = mRawValue >= mRangeHigh ? 1 : (mRawValue - mRangeLow) / (mRangeHigh - mRangeLow);
    if (CantFailYet()) value = std::max(value, mWarningLevel);
    SetValue(value);
}

void CrowdRating::SetValue(float value) {
    mValue = value;
    mLowestValue = std::min(mLowestValue, value);
    mRawValue = mRangeLow + (mRangeHigh - mRangeLow) * value;
}

// Whoever has failed sinks here without being told.
void CrowdRating::SetRemoteDisplayValue(float value) {
    const float lowest = CantFailYet() ? mWarningLevel : mLoseLevel;
    SetValue(std::max(value * (1 - mLoseLevel) + mLoseLevel, lowest));
}

// A player who cannot fail is held exactly at the lose level, and a band's weighted sum of such players may
// fall short of it by a rounding error.
bool CrowdRating::IsBelowLoseLevel() const {
    constexpr float kRounding = 0.00001f;
    return mValue < mLoseLevel - kRounding;
}

float CrowdRating::GetThreshold(ExcitementLevel level) const {
    switch (level) {
    case kExcitementBoot:
        return mWarningLevel;
    case kExcitementBad:
        return mBadLevel;
    case kExcitementOkay:
        return mOkayLevel;
    case kExcitementGreat:
        return mGreatLevel;
    default:
        return 1;
    }
}

ExcitementLevel CrowdRating::GetExcitement() const {
    const float value = GetDisplayValue();
    int level = kExcitementBoot;
    while (level < kExcitementPeak && value >= GetThreshold(static_cast<ExcitementLevel>(level))) ++level;
    return static_cast<ExcitementLevel>(level);
}

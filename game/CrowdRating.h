#pragma once
// The crowd meter of one performer. Notes and phrases move it a little each, between a range that the
// configuration sets for the difficulty and instrument.
//
// Three scales: the raw value is the smoothed play, 0 to 1; the value is 0 and 1 at the ends of the range;
// the display value is 0 where the performer loses.

class DataArray;
class RovuUser;

enum ExcitementLevel {
    kExcitementBoot = 0,
    kExcitementBad = 1,
    kExcitementOkay = 2,
    kExcitementGreat = 3,
    kExcitementPeak = 4,
};

class CrowdRating {
public:
    CrowdRating(const RovuUser* user, int difficulty); // no user: the band's own
    void Reset();
    void Poll(float songFraction) { mSongFraction = songFraction; }

    // While inactive, results change the raw value only.
    bool IsActive() const { return mActive; }
    void SetActive(bool active) { mActive = active; }

    // One result: how well it went, 0 to 1, and how much it counts.
    void Update(float performance, float weight) { Feed(performance, weight * mNoteWeight); }
    void UpdatePhrase(float performance, float weight) { Feed(performance, weight * mPhraseWeight); }

    float GetValue() const { return mValue; }
    void SetValue(float value);
    float GetRawValue() const { return mRawValue; }
    float GetDisplayValue() const { return (mValue - mLoseLevel) / (1 - mLoseLevel); }
    void SetDisplayValue(float value) { SetValue(value * (1 - mLoseLevel) + mLoseLevel); }
    void SetRemoteDisplayValue(float value); // as another machine says: no lower than the rules let it fall

    float GetLoseLevel() const { return mLoseLevel; }
    void SetLoseLevel(float level) { mLoseLevel = level; }
    bool IsBelowLoseLevel() const;
    bool CantFailYet() const { return mSongFraction <= mFreeRide; }
    bool IsInWarning() const { return mValue < mWarningLevel; }
    bool WasNeverBad() const { return mLowestValue > GetThreshold(kExcitementBad); }

    ExcitementLevel GetExcitement() const;
    float GetThreshold(ExcitementLevel level) const; // where it ends

private:
    void Feed(float performance, float weight);
    void CalculateValue();

    bool mActive = true;
    float mRawValue = 0;
    float mValue = 0;
    float mLowestValue = 1; // since the last reset
    float mSongFraction = 0;

    // Configuration
    float mLoseLevel;
    float mRangeLow;
    float mRangeHigh;
    float mNoteWeight;
    float mPhraseWeight;
    float mInitialDisplayLevel;
    float mGreatLevel;
    float mOkayLevel;
    float mBadLevel;
    float mWarningLevel;
    float mFreeRide; // the part of the song in which the meter stops at the warning level
};

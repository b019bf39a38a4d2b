#pragma once
// The rule book of play, read from the configuration's `scoring` block: what gems are worth, how streaks
// multiply, where stars begin, how the crowd judges and what solos earn. One exists while the play screen
// does.

#include "core/DataArray.h"
#include "game/TrackType.h"

#include <array>
#include <vector>

class RovuUser;
class UserGuid;

// A block of the rules by its tags; an empty one, with a notice, when the configuration lacks it.
const DataArray& ScoringBlock(Symbol a, Symbol b = Symbol(), Symbol c = Symbol());

// A number of the singers' rules that depends on the difficulty: (key easy medium hard expert).
float VocalValue(Symbol key, int difficulty);

// What fills a player's band energy. An energy of 1 is a full meter.
struct StarPowerConfig {
    explicit StarPowerConfig(const DataArray& config);

    float mRechargeRate;
    float mStarPhrase;
    float mCommonPhrase;
    float mFillBoost;
    float mWhammyRate; // energy a beat
    float mReadyLevel;
    int mMultiplier;
    float mCrowdBoost;
};

// What the stars of a band depend on, taken out of the configuration once, for who asks every frame.
struct StarCache {
    static constexpr int kMaxStars = 7;

    int mCount = 0;                                  // of stars, counted from 1
    std::array<float, kMaxStars + 1> mMultipliers{}; // of the base points
    std::array<float, kMaxStars + 1> mBonuses{};     // of the bonus points
    std::array<int, kMaxStars + 1> mDifficulties{};  // that the band must play at on average
    int mAverageDifficulty = 0;
};

class Scoring {
public:
    enum HitType { kPoor = 0, kGood = 1, kPerfect = 2 };
    struct PointsInfo {
        int mHead = 0;
        int mTail = 0; // a beat
    };
    struct StreakItem {
        int mNotes; // the streak from which on the value holds
        float mValue;
    };
    struct StreakList {
        Symbol mName;
        std::vector<StreakItem> mItems;
    };

    Scoring();
    ~Scoring();

    // Gems
    HitType ClassifyHit(float errorMs) const;
    int GetHeadPoints(TrackType track) const;
    int GetTailPoints(TrackType track, int ticks) const;
    const StarPowerConfig& GetStarPower() const { return mStarPower; }

    // Streaks, by their type: an instrument, or "multi" for the band
    int GetStreakMult(int streak, Symbol type) const { return static_cast<int>(GetStreakData(streak, type)); }
    // Toward the next multiplier; 1 past the last.
    float GetPartialStreakFraction(int streak, Symbol type) const;
    int GetNotesPerMultiplier(Symbol type) const;

    // The crowd. The configuration is for the user's instrument, or for the band without a user.
    const DataArray& GetCrowdConfig(int difficulty, const RovuUser* user) const;
    float GetUnisonReward() const { return mUnisonReward; }
    float GetUnisonPenalty() const { return mUnisonPenalty; }
    float GetSoloGemReward() const;
    float GetSoloGemPenalty() const;

    // Stars, for a mix of instruments (bit n for track type n). With `gated`, stars may demand a difficulty.
    float GetNumStarsFloat(int score, int instruments, int base, int bonus, bool gated) const;
    int GetNumStars(int score, int instruments, int base, int bonus) const;
    void GetNumStarsFloatStore(int instruments, StarCache& cache) const;
    static float GetNumStarsFloatFast(int score, int base, int bonus, bool gated, const StarCache& cache);
    int GetScoreForStars(int stars, int instruments, int base) const;
    Symbol GetStarRating(int stars) const; // the empty symbol for none

    // The award for a solo of which so many percent were hit. Without one, the outputs stay as they are.
    void GetSoloAward(int percent, Symbol instrument, int& pointsPerGem, Symbol& award) const;

private:
    static std::vector<StreakList> ReadStreaks(const DataArray& config);
    const StreakList& GetStreakList(Symbol type) const;
    float GetStreakData(int streak, Symbol type) const; // the value of the step that the streak has reached
    const DataArray* GetMultiplierThresholds(int instruments) const;

    std::array<PointsInfo, kNumPlayedTracks> mPoints{};
    int mGoodMs = 0;
    int mPerfectMs = 0;
    std::vector<StreakList> mMultipliers;
    StarPowerConfig mStarPower;
    float mUnisonReward = 0;
    float mUnisonPenalty = 0;
};

extern Scoring* TheScoring;

int NumInstrsInBitfield(int instruments);
// Whether the list names exactly the instruments of the mask.
bool MatchInstruments(int instruments, const DataArray* list);
int GetStarsForScore(int score, const UserGuid& user);

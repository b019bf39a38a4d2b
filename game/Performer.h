#pragma once
// Who holds a score: one playing user (Player), or the band as a whole (RovuPerformer). It adds up points
// under the band's multiplier, counts streaks, follows the crowd, knows how far the song has come, and
// decides when its part of the game is finished, won or lost. Scripts, the HUD and the menus read it.
//
// A net performer mirrors a user at another machine: what happens to it arrives in messages.

#include "core/Object.h"
#include "core/Task.h"
#include "game/CrowdRating.h"
#include "game/Stats.h"

class RovuUser;
class Ruza;

class Performer : public virtual Yrn::Object {
    OBJECT_MIXIN(Performer, "Performer");

public:
    Performer(RovuUser* user, Ruza* band);

    virtual void Poll(float ms, const SongPos& position); // once a frame
    virtual void Restart();
    Ruza* GetRovu() const { return mBand; }
    virtual bool IsNet() const { return false; }

    // Score. Negative points count as none.
    virtual int GetScore() const { return static_cast<int>(mScore + kRounding); }
    virtual int GetAccumulatedScore() const { return GetScore(); } // with the setlist's earlier songs
    virtual int CodaScore() const { return 0; }
    virtual void AddPoints(float points, bool multiplied, bool individual, bool normalize);
    virtual void ForceScore(int score) { mScore = score; }
    void ForceStars(int stars) { mScore = GetScoreForStars(stars); }
    virtual int GetMultiplier(bool individual) const; // the band's; with `individual`, times the player's own
    virtual void SetMultiplierActive(bool active) { mMultiplierActive = active; }
    bool GetMultiplierActive() const { return mMultiplierActive; }

    // Stars. Store remembers what they depend on, for Fast to be asked every frame.
    virtual int GetNumStars() const = 0;
    virtual float GetNumStarsFloat(bool gated) const = 0;
    virtual void GetNumStarsFloatStore(bool gated) = 0;
    virtual float GetNumStarsFloatFast(bool gated) const = 0;
    virtual float GetTotalStars() const { return GetNumStarsFloat(false); } // with the earlier songs
    virtual int GetScoreForStars(int /*stars*/) const { return 0; }
    Symbol GetStarRating() const;

    // Hits and streaks
    virtual void Hit() { mStats.Hit(); }
    int GetTotalHits() const { return mStats.mHitCount; }
    virtual float GetNotesHitFraction() const = 0;
    virtual bool CanStreak() const { return false; }
    void BuildStreak();
    void EndStreak();
    int GetCurrentStreak() const { return mStats.mCurrentStreak; }
    int GetLongestStreak() const { return mStats.mLongestStreak; }
    int GetLongestStreakInCurrentSong() const { return mStats.mLongestSongStreak; }
    virtual Symbol GetStreakType() const; // in the rules of scoring
    float GetPartialStreakFraction() const;
    int GetNotesPerStreak() const;

    // The crowd
    CrowdRating& GetCrowd() { return mCrowd; }
    const CrowdRating& GetCrowd() const { return mCrowd; }
    float GetCrowdRating() const { return mCrowd.GetValue(); }
    float GetRawCrowdRating() const { return mCrowd.GetRawValue(); }
    float GetCrowdWarningLevel() const { return mCrowd.GetValue(); }
    bool IsInCrowdWarning() const;
    bool CrowdWasNeverBad() const { return mCrowd.WasNeverBad(); }
    int GetCrowdBoost() const;
    void SetCrowdMeterActive(bool active) { mCrowd.SetActive(active); }

    // The song and its end
    float PollMs() const { return mPollMs; }
    const SongPos& GetSongPos() const { return mSongPos; } // of the last poll
    float GetFractionComplete() const;
    int GetPercentComplete() const; // 100 only for a song played to its end
    bool ReachedEnd() const { return mReachedEnd; }
    bool IsFinished() const { return mFinished; }
    bool IsLost() const { return mLost; }
    bool IsGameOverReported() const { return mGameOverReported; }
    int GetNumRestarts() const { return mRestarts; }
    void WinGame(int stars); // above 0, the result is forced
    bool LoseGame();         // false when it cannot be lost, or is over
    void SetLost();

    // What other machines tell of their users; performers of this one take no notice.
    virtual void RemoteUpdateCrowd(float display) { mCrowd.SetRemoteDisplayValue(display); }
    void UpdateScore(int score);
    void SetRemoteStreak(int streak);
    void RemoteFinishedSong(int score);
    void SetStats(int score, const Stats& stats);

    // Statistics, complete once they are finalized
    Stats& GetStats() { return mStats; }
    const Stats& GetStats() const { return mStats; }
    void FinalizeStats();
    void SendRemoteStats(const RovuUser* user) const;
    bool GetHitAllDoubleHarmonies() const;
    bool GetHitAllTripleHarmonies() const;
    int GetSongNumVocalParts() const;

protected:
    void SendStreak();
    static int RemotePoints(int points); // as many of those that another machine tells as there can be

    CrowdRating mCrowd;
    Stats mStats;
    Ruza* mBand;
    // Held notes pay in small parts, whose sum must not fall short of the whole.
    static constexpr double kRounding = 0.001;
    double mScore = 0;

    // Which changes are told to the other machines as they happen. While a hit is worked through, none: its
    // own message tells them all.
    bool mSendScore = true;
    bool mSendStreak = true;
    bool mSendCrowd = true;

private:
    void CheckGameWon();
    void TrulyWinGame();

    SongPos mSongPos;
    float mPollMs = 0;
    float mProgressMs = 0; // stops where the song was lost
    bool mReachedEnd = false;
    bool mFinished = false;
    bool mLost = false;
    bool mGameOverReported = false;
    bool mMultiplierActive = true;
    int mRestarts = 0;
};

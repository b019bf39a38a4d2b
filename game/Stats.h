#pragma once
// How one performer played one song. The players write it while the song runs; the end-of-song screens, the
// setlist and the accomplishments read it; and it travels to the other machines of a session.

#include <vector>

class BinStream;

// How well one singer sang each vocal part. Finalize puts the best part first.
class SingerStats {
public:
    explicit SingerStats(int parts);
    void SetPartPercentage(int part, float percent);
    void Finalize();

    struct PartPercentage {
        int mPart = 0;
        float mPercent = 0;
    };
    static bool PartPercentageSorter(const PartPercentage& a, const PartPercentage& b) {
        return a.mPercent > b.mPercent;
    }
    const std::vector<PartPercentage>& Parts() const { return mParts; }

private:
    std::vector<PartPercentage> mParts;
};

class Stats {
public:
    // Counting
    void Hit() { ++mHitCount; }
    void Streak();
    void EndStreak() { mCurrentStreak = mSongStreak = 0; }
    void SetCurrentStreak(int streak); // carried over from the song before
    void FollowStreak(int streak);     // as another machine tells it
    void SetFinalized(bool finalized);
    void SetFillCount(int count);
    void UpdateBestSolo(int percent);

    // Singers. Numbers out of range change nothing and read as 0.
    void SetVocalSingerAndPartCounts(int singers, int parts);
    void SetSingerPartPercentage(int singer, int part, float percent);
    float GetSingerRankedPercentage(int singer, int place) const { return Ranked(singer, place).mPercent; }
    int GetSingerRankedPart(int singer, int place) const { return Ranked(singer, place).mPart; }
    void SetVocalPartPercentage(int part, float percent);
    float GetVocalPartPercentage(int part) const;
    void UpdateMaxVocalPhrasePercentage(int part, float percent);
    float GetMaxVocalPhrasePercentage(int part) const;
    int GetSingerCount() const { return mSingerCount; }
    int GetVocalPartCount() const { return mVocalPartCount; }

    // The record of the network. Loading answers whether it was one; a bad one changes nothing.
    void SaveForEndGame(BinStream& stream) const;
    bool LoadForEndGame(BinStream& stream);

    bool mFinalized = false; // not part of the record
    int mHitCount = 0;
    int mCurrentStreak = 0;
    int mLongestStreak = 0;
    int mSongStreak = 0; // the same two, within this song alone
    int mLongestSongStreak = 0;
    float mNotesHitFraction = 0;

    // Band energy
    bool mDeployed = false;
    bool mFailedDeploy = false;
    int mDeployCount = 0;
    int mSavedCount = 0; // players saved by deploying
    bool mMissedUnisonPhrase = false;
    bool mCompletedUnisonPhrase = false;

    // Instruments
    int mFillHitCount = 0;
    int mBestFillHitCount = 0;
    bool mFillReset = false; // a drum fill was begun and not completed
    bool mStrummedUp = false;
    bool mStrummedDown = false;
    int mSoloPercentage = 0; // the best
    bool mAllSolosPerfect = true;
    bool mPerfectSoloWithSoloButtons = false;
    bool mSoloWithoutSoloButtons = false;
    int mGemsHit = 0;        // sustained ones
    bool mMissedGem = false; // a sustained one
    int mWhammyCount = 0;    // sustains that were bent

    // Singers
    int mDoubleHarmonyHit = 0;
    int mDoubleHarmonyTotal = 0;
    int mTripleHarmonyHit = 0;
    int mTripleHarmonyTotal = 0;
    bool mTambourineFailed = false;
    bool mTambourineSucceeded = false;

    bool mPausedBySystemUI = false;

private:
    // The record's fields in order, before and after the singers' results.
    template <class Self, class Visit> static void VisitHead(Self& stats, Visit visit);
    template <class Self, class Visit> static void VisitTail(Self& stats, Visit visit);
    const SingerStats::PartPercentage& Ranked(int singer, int place) const;

    int mSingerCount = 0;
    int mVocalPartCount = 0;
    std::vector<float> mVocalPartPercentages;
    std::vector<float> mMaxVocalPhrasePercentages;
    std::vector<SingerStats> mSingers;
};

#pragma once
// Judges one vocal part of the song: the lead (0) or a harmony (1, 2). Phrase by phrase it scores what the
// singers sing against the part's notes, and rates and pays the phrase when it ends. Times are milliseconds,
// pitches MIDI note numbers.
//
// A phrase's points are counted in the weight of its notes, roughly their length. Nobody can have more of
// them than the notes reached so far allow: that is the growing cap.

#include "beatmatch/VocalNoteList.h"
#include "core/DataArray.h"

#include <vector>

class Singer;
class VocalPlayer;

// One singer's frame against one part, in points of the phrase.
struct VocalScoreCache {
    float mFrameScore = 0;     // how well the pitch fits, 0 to 1
    float mPoints = 0;         // what it adds
    float mCap = 0;            // the most that the phrase can have now
    float mRawPoints = 0;      // what it would add without the cap
    float mPossiblePoints = 0; // what a perfect frame would add
};

class VocalPart {
public:
    // What a singer can be judged by now.
    enum FrameMatchType { kSung = 0, kSpoken = 1, kFreestyle = 3, kNoPart = 4 };

    VocalPart(VocalPlayer& player, int index, VocalNoteList& notes);
    int Index() const { return mIndex; }
    void Jump(float ms);

    // A frame: Poll, ScoreSinger for every singer, AddScore for the one who sings the part, AfterPoll.
    void Poll(float now);
    void ScoreSinger(float now, float pitch, int octave, VocalScoreCache& cache, int& matchedOctave) const;
    void AddScore(const VocalScoreCache& cache) { AddPhrasePoints(cache.mPoints); }
    void AfterPoll(float now);

    // Who sings it: the singer with the best score of those offered, the first of equals.
    void ClearSingerCandidates() { mBestSinger = nullptr; }
    void AddSingerCandidate(Singer* singer, float score);
    bool HasBestSingerCandidate() const { return mBestSinger != nullptr; }
    Singer* GetBestSingerCandidate() const { return mBestSinger; }

    // Notes within the tolerance of time
    bool NearNote(float now) const;
    bool CouldScoreAgainstPart(float now, float pitch, float margin, float& target) const;
    const VocalNoteList& Notes() const { return mNotes; }
    FrameMatchType GetFrameMatchType() const { return mFrameMatchType; }

    // The phrase of the moment
    bool AtPhraseEnd(float now) const;
    struct PhraseResult {
        int mRating = -1; // -1: not rated
        float mNextEnd = 0;
        float mAfterNextEnd = 0;
        int mPoints = 0;
    };
    PhraseResult HandlePhraseEnd();
    const VocalPhrase* CurrentPhrase() const { return PhraseAt(mPhrase); } // null after the last
    const VocalPhrase* GetFirstPhraseMarker() const { return PhraseAt(0); }
    const VocalPhrase* GetNextPhraseMarker() const { return PhraseAt(mPhrase + 1); }
    bool IsPhraseMarkerAtEnd() const { return !CurrentPhrase(); }
    bool InEmptyPhrase() const { return IsEmptyPhrase(mPhrase); }
    bool IsEmptyPhrase(int phrase) const;
    bool InPlayablePhrase() const;
    bool InTambourinePhrase() const { return CurrentPhrase() && CurrentPhrase()->mTambourine; }
    float PhrasePoints() const { return mPhrasePoints; }
    float PhraseMaximum() const { return mMaximum; }
    float FramePhraseMeterFrac() const;                                             // how full the phrase is
    static bool FramePhraseMeterFracSorter(const VocalPart* a, const VocalPart* b); // the fuller one first
    int GetSpotlightPhrase() const { return mSpotlightPhrase; } // its energy phrase, or -1
    int CalculateRemainingTambourineTicks() const; // of this and the tambourine phrases that follow
    void ForcePhrasePointDelta(float points) { mPhrasePoints += points; }
    void SetPhraseScoreMultiplier(float multiplier) { mScoreMultiplier = multiplier; }
    void SetRemotePhraseMeterFrac(float fraction) { mRemoteMeter = fraction; }
    void ResetScoring() { mMaximum = CalcPhraseScoreMax(mPhrase); }

    void EnableScoring(bool enable) { mScoringEnabled = enable; }
    bool ScoringEnabled() const { return mScoringEnabled; }

    // Freestyle sections, where loud singing deploys band energy
    bool InFreestyleSection() const { return mInFreestyle; }
    bool DeployedInFreestyle() const { return mDeployedInFreestyle; }
    void LocalDeployRovuEnergy() { mDeployedInFreestyle = mInFreestyle; }

    // The phrases so far
    float GetOverallPartHitPercentage() const;
    int NumPracticePhrases(const std::vector<VocalPhrase>& phrases) const {
        return mNotes.GetNumPracticePhrases(phrases);
    }
    float GetPartHitPercentage(const std::vector<VocalPhrase>& practicePhrases) const;

    // For the vocal track: the pitches to show, and the colour that it gives the part (-1: none)
    struct PitchRange {
        float mLow = 0;
        float mHigh = 0;
    };
    const PitchRange& GetDisplayRange() const { return mDisplayRange; }
    const PitchRange& GetSongRange() const { return mSongRange; } // empty where nothing is sung
    int mHUDColor = -1;

private:
    struct NoteRange {
        int mFirst = -1;
        int mEnd = -1; // one past the last; both are -1 when no note is near
    };
    struct Match {
        float mScore = 0;
        int mOctave = 0;
        const VocalNote* mNote = nullptr;
    };
    struct Config {
        explicit Config(int difficulty);

        float mSlop; // tolerance of time
        float mPitchMargin;
        float mPitchWidth; // of the score's bell curve
        int mPhraseValue;
        float mPitchMultiplier;
        float mSpokenMultiplier;
        float mEasySpokenMultiplier;
        float mCapGrowth;
        float mShortNoteMs;
        float mShortNoteMultiplier;
    };

    const VocalPhrase* PhraseAt(int phrase) const;
    bool IsPlayable(const VocalPhrase& phrase) const;
    void CalcNoteWeights();
    float CalcPhraseScoreMax(int phrase) const;
    NoteRange GetNoteRange(float now) const;
    float GetSloppyPitch(const VocalNote& note, float now, float pitch) const;
    float ScoreNote(float now, const VocalNote& note, float pitch, int& octave) const;
    void CalculateScore(float now, const VocalNote& note, VocalScoreCache& cache) const;
    void AddPhrasePoints(float points);
    void UpdateFreestyle(float now);
    void GrowCap(const NoteRange& near);
    void UpdateSmoothScore();
    int PayPhrase();
    void ClearPhrase();
    void ClearSong();
    PitchRange RangeFrom(int phrase, bool toBreak) const;
    void UpdateMinMaxPitch();
    void UpdateSongMinMaxPitch() { mSongRange = RangeFrom(0, false); }

    VocalPlayer& mPlayer;
    const int mIndex;
    VocalNoteList& mNotes;
    const Config mConfig;
    std::vector<float> mNoteWeights;

    float mPreviousMs = 0; // of the last poll
    int mNoteCursor = 0;   // the first note near it
    FrameMatchType mFrameMatchType = kSung;
    Singer* mBestSinger = nullptr;
    float mBestScore = 0;
    bool mScoringEnabled = true;

    int mPhrase = 0;
    float mMaximum = 0;
    float mCap = 0;
    int mCapCursor = 0; // the next note to raise it
    float mPhrasePoints = 0;
    float mEnergyPoints = 0; // the same, times the band's multiplier when they were earned
    float mPaid = 0;         // points paid while they were sung
    float mScoreMultiplier = 1;
    float mRemoteMeter = 0;
    int mSpotlightPhrase = -1;

    float mMeterSum = 0; // of the phrases so far
    int mMeterCount = 0;

    size_t mFreestyleSection = 0; // the next or current one
    bool mInFreestyle = false;
    bool mDeployedInFreestyle = false;
    PitchRange mDisplayRange;
    PitchRange mSongRange;
};

// The octave at which a pitch comes closest to the target, when that is close; `distance` is what then
// remains.
bool MatchOctave(float pitch, float target, int& octave, float& distance);

#pragma once
// One microphone of a vocal player. Every frame it gives the pitch and energy that are sung, from the
// microphone, from a part when the game sings it, or from what another machine tells of its singer; and it
// keeps score against each part, so that the player can tell which one is being sung.
//
// Two parts often have the same notes for a while. What is sung there counts for the part the singer is on,
// and moves to the other if that turns out to be the one meant.

#include "core/Dir.h"
#include "game/MondicMic.h"
#include "game/VocalPart.h"
#include "game/VocalScoreHistory.h"
#include "synth/MicClientMapper.h"

#include <array>
#include <memory>
#include <vector>

class VocalPlayer;

class Singer {
public:
    Singer(VocalPlayer& player, int index);
    ~Singer();
    Singer(const Singer&) = delete;
    Singer& operator=(const Singer&) = delete;

    void PostLoad(int parts);
    void Restart();
    void Jump();

    // The microphone
    void LeaveMic();   // if it is somebody else's now
    void RefreshMic(); // it may be another one now
    MicClientID GetMicClientID() const;
    Mic* GetMic() const { return mCapture ? mCapture->GetMyMic() : nullptr; }
    void EnableController(); // the singer is heard
    void DisableController();
    void StartController(); // the microphone listens
    void StopController();
    void SetMuted(bool muted); // over the speakers; strikes at the microphone still count
    void SetMicSpecialFx(bool special, bool deploying);

    // What is sung in this frame. After the parts are matched the pitch is the one to show, in the part's
    // octave.
    void Poll(float now, float tuning);
    float GetFrameMicPitch() const { return mPitch; } // 0 for none
    void SetFrameMicPitch(float pitch) { mPitch = pitch; }
    float GetFrameMicEnergy() const { return mEnergy; }
    int GetOctaveOffset() const { return mOctaveOffset; }
    float GetFrameTargetPitch() const { return mShownTarget; }
    float GetFrameScore() const { return mFrameScore; }

    // Scoring a frame: the result against every part; the part that the singer gets, if any; the end
    VocalScoreCache& AccessScoreCache(int part) { return mParts[part].mCache; }
    VocalScoreHistory& AccessScoreHistory(int part) { return mParts[part].mHistory; }
    void AppendToScoreHistory(float now, int part, float score, int octave);
    float GetHistoricalScore(int part) const { return mParts[part].mHistory.CalculateSum(); }
    void AddAmbiguousPart(int a, int b);     // they score the same
    void DisableAmbiguousPart(int a, int b); // they differ
    // The best match among these parts, with its pitch; null when nothing fits.
    VocalPart* FindBestPart(float now, const std::vector<VocalPart*>& parts, float margin, float& score);
    void SetAssignedPart(int part, float bias);
    bool HasAssignedPart() const { return mAssignedPart != -1; }
    int GetAssignedPart() const { return mAssignedPart; } // -1 for none
    VocalPart::FrameMatchType GetFrameMatchType() const;
    void AllScoresAreIn(unsigned assignedParts); // a bit for each part that got a singer
    void ResolveAmbiguity();

    // What is shown of the frame
    void ShowMatch();                        // an assigned singer
    void ShowAlone(float bottom, float top); // one without a part, within the pitches shown
    void ShowSpoken(int part);               // one who speaks with a part
    void UpdateGhostPitch(float now);
    void UpdatePitchHistory();

    // Phrases
    void HandlePhraseEnd(const std::vector<float>& maxima);
    float GetPartPercentage(int part) const;
    void ClearScoreHistories();

    // Loud singing in a freestyle section; answers how long it has lasted.
    float AddToFreestyleDeployment(float now);
    void ClearFreestyleDeployment() { mLoudSinceMs = mLoudMs = 0; }
    bool HasMatch() const { return mTarget != 0; }
    bool HasScreamed() const { return mScreamed; }
    int GetGhostOctave() const { return mGhostOctave; } // the last sudden jump of the pitch
    float GetGhostMs() const { return mGhostMs; }

    // The game sings
    void SetAutoplayToPart(int part) { mAutoplayPart = part; } // -1: the singer does
    int GetAutoplayToPart() const { return mAutoplayPart; }
    void SetAutoplayVariationMagnitude(float semitones) { mAutoplayVariation = semitones; }
    float GetAutoplayVariationMagnitude() const { return mAutoplayVariation; }
    void SetAutoplayOffset(float semitones) { mAutoplayOffset = semitones; }
    float GetAutoplayOffset() const { return mAutoplayOffset; }

    // Another machine's singer
    void SetIsSinging(bool singing) { mRemoteSinging = singing; }
    void Detune(float share) { mRemoteDetune = share * mMaxDetune; } // -1 to 1

private:
    // A singer's results against one part
    struct SingerResultsData {
        VocalScoreHistory mHistory;
        VocalScoreCache mCache;       // of this frame
        float mAssignedPoints = 0;    // of this phrase, while the singer had the part
        float mPossiblePoints = 0;    // the same for a perfect singer
        float mFrameScores = 0;       // their sum
        float mPossibleFractions = 0; // of the phrases so far
        int mPhrases = 0;
    };
    // Two parts with equal scores
    struct AmbiguousData {
        int mPartA;
        int mPartB;
        bool mBroken = false; // they differ now
        int mHolder = -1;     // the part that has the points
        float mPoints = 0;
    };

    int FindMic() const;
    void ReleaseMic();
    void Simulate(float now);
    void DetectScream(float now);
    void CollectVibrato();

    void Resolve(AmbiguousData& pair);
    void ShowInOctave(int octaves);
    int SuddenOctaveShift(float pitch) const;
    void ClearPitchHistory();

    VocalPlayer& mPlayer;
    const int mIndex;
    const float mMaxDetune;
    const float mScreamThreshold;
    const float mVolumeClamp;

    int mMic = -1;
    bool mHeard = false; // over the speakers
    std::unique_ptr<MondicMic> mCapture;
    ObjDirPtr<ObjectDir> mEffects;
    bool mSpecialFx = true, mDeployFx = true; // as last sent to the effects; they begin unknown

    float mPitch = 0;
    float mEnergy = 0;
    float mTarget = 0;      // the note that was matched
    float mShownTarget = 0; // the same while the singer has the part
    float mFrameScore = 0;
    int mAssignedPart = -1;
    int mOctaveOffset = 0;
    std::vector<SingerResultsData> mParts;
    std::vector<AmbiguousData> mAmbiguities;

    // Vibrato pays back what its swings lose, a little each frame.
    VibratoDetector mVibrato;
    std::array<float, 100> mPossible{}; // of the latest frames
    size_t mPossibleNext = 0;
    float mVibratoBank = 0;
    float mVibratoPayout = 0;

    float mLoudSinceMs = 0;
    float mLoudMs = 0;
    float mScreamStartMs = -1;
    bool mScreamed = false;

    // The latest shown pitches, to notice a jump by octaves
    std::array<float, 5> mPitches{};
    size_t mPitchNext = 0;
    int mPitchCount = 0;
    float mPitchMean = 0;
    int mGhostOctave = 0;
    float mGhostMs = 0;

    int mAutoplayPart = -1;
    float mAutoplayVariation = 0;
    float mAutoplayOffset = 0;
    bool mRemoteSinging = false;
    float mRemoteDetune = 0;
};

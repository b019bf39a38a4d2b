#pragma once
// The player of the vocals: one user with up to three singers, who may each sing any of the song's parts.
// Every frame it scores the singers against the parts and decides who sings what; at the end of a phrase it
// rates it and pays. Loud singing between phrases deploys band energy, and a scream ends the coda.

#include "game/Player.h"
#include "game/Singer.h"
#include "game/Tambourine.h"
#include "game/VocalPart.h"
#include "render/Overlay.h"

#include <memory>
#include <optional>
#include <vector>

class VocalPlayer : public Player, public RndOverlay::Callback {
    OBJECT_MIXIN(VocalPlayer, "VocalPlayer", Player);

public:
    VocalPlayer(RovuUser* user, BeatMaster* conductor, Ruza* band, int track, int singers);
    ~VocalPlayer() override;

    // The life of a song
    void ConfigureBehavior() override;
    void SetTrack(int track) override;
    void PostLoad() override;
    bool IsReady() const override { return true; }
    void Start() override;
    void StartIntro() override { EnableController(); }
    void Poll(float ms, const SongPos& position) override;
    void Restart() override;
    void Jump(float ms, bool matcherToo) override;
    void SetPaused(bool paused) override;
    void HookupTrack() override;
    void UnHookTrack() override { mTrack = nullptr; }
    void LocalSetEnabledState(EnabledState state, int tick, RovuUser* by) override;

    // Control
    void SetAutoplay(bool autoplay) override;
    bool IsAutoplay() const override { return mAutoplay; }
    void EnableController() override;
    void DisableController() override { OnDisableController(); }
    void UpdateVocalStyle() override;
    void ClearScoreHistories() override;
    bool HasTutorialArrow() const { return mTutorialArrow; } // a lesson points at the pitch

    // Singers and parts
    int NumSingers() const { return static_cast<int>(mSingers.size()); }
    Singer* GetSinger(int i) const { return i >= 0 && i < NumSingers() ? mSingers[i].get() : nullptr; }
    int NumVocalParts() const { return static_cast<int>(mParts.size()); }
    VocalPart* GetVocalPart(int i) const { return i >= 0 && i < NumVocalParts() ? mParts[i].get() : nullptr; }
    void EnablePartScoring(int part, bool enable);
    void ResetScoring();

    // The phrase of the moment; all parts share its times
    const VocalPhrase* CurrentPhrase() const { return mParts.empty() ? nullptr : mParts[0]->CurrentPhrase(); }
    const VocalPhrase* GetNextPhraseMarker() const {
        return mParts.empty() ? nullptr : mParts[0]->GetNextPhraseMarker();
    }
    bool AtFirstPhrase() const {
        return !mParts.empty() && CurrentPhrase() == mParts[0]->GetFirstPhraseMarker();
    }
    bool AtLastPhrase() const { return !CurrentPhrase(); } // it is over
    bool InEmptyPhrase() const;                            // nobody sings
    bool IgnorePhrase() const;                             // it is another player's turn
    float FramePhraseMeterFrac(int part) const;
    float PhraseScore() const { return mParts.empty() ? 0 : mParts[0]->PhrasePoints(); }
    int GetSpotlightPhraseID() const;
    int CalculatePhraseRating(float fraction) const; // 4 is good
    bool CanRatePhrase(const VocalPhrase& phrase) const;
    bool IsScoringActive() const { return mScoringActive; }
    // What is played when that is only some sections of the song.
    std::optional<ExtentMs> SongSectionOnly() const;
    // Moves points that turned out to belong to another part.
    void SwapAmbiguousPoints(float points, int from, int to);

    // Places to improvise
    bool InFreestyleSection() const override;
    bool Freestyling() const;
    bool InTambourinePhrase() const override { return mTambourine.InSection(); }
    const std::vector<int>& TambourineGems() const { return mTambourine.Gems(); }
    int LocalDeployRovuEnergy() override;

    // The coda
    bool AutoplaysCoda() const override { return mAutoplay && !IsNet(); }
    bool NeedsToSetCodaEnd() const override { return true; }
    void SetCodaEndMs(float ms) override { mCodaEndMs = ms; }
    bool CanScream(float now) const { return InCoda() && (mCodaEndMs == 0 || now <= mCodaEndMs); }
    void FinishCoda();

    // Results
    float GetNotesHitFraction() const override;
    int GetBaseMaxPoints() const override { return mScorablePhrases * mPhraseValue; }
    int GetBaseMaxStreakPoints() const override;
    int GetBaseBonusPoints() const override { return mTambourine.GetSoloPoints(); }
    bool NeedsToCorrectBasePoints() const override { return true; }
    void RemoteUpdateCrowd(float display) override;

    float UpdateOverlay(RndOverlay* overlay, float y) override;

protected:
    bool ShouldDrainEnergy() const override;

private:
    static constexpr int kAnyPart = -1;

    float GetCompensatedTime(float ms) const;
    void OnDisableController();
    void KeepControllerAwake(bool awake);
    void RefreshMics();
    void OnGameOver();
    void ResetSong();

    // A frame
    void UpdateScoringActive(float now);
    void UpdateTuning(float ms);
    void PollParts(float now);
    void PollSingers(float now);
    void ScoreSinger(Singer& singer, float now);
    void AssignParts(float now);
    void ShowSingers(float now);
    void DeployBySinging(float now);
    bool PressingToTalk() const;
    void PollChat();

    // Phrases
    struct PhraseSummary {
        int mRating = -1; // the best part's, 5 and 6 for two and three good ones; -1: none was rated
        int mPoints = 0;
        int mGoodParts = 0;
        float mBestMeter = -1;
        float mNextEnd = 0;
        float mAfterNextEnd = 0;
        std::vector<float> mMaxima;                           // by part
        std::vector<bool> mNextParts = {false, false, false}; // who has something to do next
        int mNextVoices = 0; // who sings then, and doesn't shake the tambourine
    };
    void HandlePhraseEnd();
    void RankParts();
    PhraseSummary EndPhraseOfParts();
    void CountHarmonies(const PhraseSummary& phrase);
    void UpdateCrowdMeter(int rating);
    void ShowPhraseResult(int rating, const std::vector<bool>& nextParts, bool spotlight);
    void CountScorablePhrases();

    // Scripts and other machines
    float GetHitPercentage(int part) const;
    float GetBestPercentage(int part) const;
    float GetPracticeHitPercentage(int part, int startTick, int endTick) const;
    int GetNumPhrases(int startTick, int endTick, int part) const;
    template <class Value> float BestOfParts(int part, Value value) const;
    void RotateAutoplayPart(int singer);
    void RotateAutoplayVariation(int singer);
    void SendVocalState(float now);
    void RemoteVocalState(int detune, int singing, int meter);
    void PollFinale();
    void LocalEndgameEnergy(int level);
    void OnButtonDown(Args args);
    void OnMidiParser(Symbol event);
    void ToggleOverlay() { mOverlay->SetShowing(!mOverlay->Showing()); }

    struct Config {
        explicit Config(int difficulty);

        float mWrappingMargin; // around the pitches shown
        float mPitchMargin;    // within which a singer can be matched to a part
        float mDeploymentMs;   // of loud singing
        float mMaxDetune;      // that other machines are told
        float mPacketMs;
        std::vector<float> mPartMultipliers;  // the best part first
        std::vector<float> mRatingThresholds; // of the phrase, for 1 and up
    };

    const Config mConfig;
    const int mPhraseValue;
    TrackDisplay* mTrack = nullptr;
    std::vector<std::unique_ptr<Singer>> mSingers;
    std::vector<std::unique_ptr<VocalPart>> mParts;
    Tambourine mTambourine{*this};

    bool mAutoplay = false;
    bool mSpoofed = false; // as if from another machine: the track never falls silent
    bool mTutorialArrow = false;
    bool mPlaying = false;
    bool mScoringActive = true; // not outside the sections that are practised
    float mScoringStartMs = 0;  // phrases that begin earlier are not rated
    float mPartBias = 1.25f;    // for the part that a singer is on
    float mTuning;              // of the song, in semitones
    float mCodaEndMs = 0;       // 0 while unknown

    // This frame
    std::vector<VocalPart*> mNearParts; // with notes about now
    VocalPart* mSpokenPart = nullptr;
    unsigned mAssignedParts = 0;

    int mScorablePhrases = 0;
    int mNextPartCount = 0; // that sing in the phrase
    float mMeterSum = 0;    // of the best parts' phrases so far
    int mMeterCount = 0;
    int mEndgameLevel = -1; // how loud they sing after the story's last song, 0 to 3; -1 before that

    float mNextPacketMs = 0;
    bool mCanChat = false;
    RndOverlay* mOverlay;
};

// How the vocal state travels: up to four values, a byte each, the first in the lowest.
int PackFloats(const std::vector<float>& values, float low, float high);
std::vector<float> UnpackFloats(int packed, float low, float high);
int PackBools(const std::vector<bool>& flags);
std::vector<bool> UnpackBools(int packed);

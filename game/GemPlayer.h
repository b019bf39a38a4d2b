#pragma once
// The player of an instrument: guitar, bass or drums. Its beat matcher judges the controller against the
// gems; here every result becomes points, streaks, crowd, statistics and pictures, and a message for scripts
// and other machines.
//
// The sources go by subject: GemPlayer.cpp judges gems, GemPlayerSustain.cpp holds notes and whammy,
// GemPlayerSolo.cpp solos, GemPlayerFill.cpp fills and the coda, GemPlayerScript.cpp answers scripts and
// other machines.

#include "beatmatch/BeatMatchController.h"
#include "beatmatch/BeatMatchSink.h"
#include "beatmatch/BeatMatcher.h"
#include "game/GemStatus.h"
#include "game/GuitarFx.h"
#include "game/HeldNote.h"
#include "game/Player.h"

#include <array>
#include <memory>

class FxSendPitchShift;

class GemPlayer : public Player, public BeatMatchSink {
    OBJECT_MIXIN(GemPlayer, "GemPlayer", Player);

public:
    GemPlayer(RovuUser* user, BeatMaster* conductor, Ruza* band, int track);
    ~GemPlayer() override;

    // The life of a song
    void ConfigureBehavior() override;
    void SetTrack(int track) override;
    void PostLoad() override;
    bool IsReady() const override { return mMatcher->IsReady(); }
    void Start() override;
    void Poll(float now, const SongPos& position) override;
    void Restart() override;
    void Jump(float now, bool matcherToo) override;
    void SetPaused(bool paused) override;
    void PollTrack() { Display().SetPlayerState(GetPlayerState()); }
    void HookupTrack() override;
    void UnHookTrack() override { mDisplay = nullptr; }
    void ResetGemStates(float now);

    // Control
    void SetAutoplay(bool autoplay) override;
    bool IsAutoplay() const override { return mMatcher->IsAutoplay(); }
    void SetAutoOn(bool on) override { mMatcher->SetAutoOn(on); }
    void EnableController() override;
    void DisableController() override;
    void ResetController(bool disabled) override;
    void EnableSwings(bool enable) override { mMatcher->EnableController(enable); }
    void UpdateLeftyFlip() override;
    void EnterAnnoyingMode() override { SetAnnoyingMode(true); }
    void OverrideDrumSamples(DataArray* samples) { mMatcher->OverrideDrumSamples(samples); }
    void ResetDrumSamples() { mMatcher->ResetDrumSamples(); }
    // Shows and sounds a pad; `slot` is the lane and `virtualSlot` the drum that it stands for.
    void PlayDrum(int virtualSlot, int slot, float db, Symbol sound, int velocityBucket);
    void SetPitchShiftRatio(float ratio); // practice: slowed songs keep their pitch

    PlayerState GetPlayerState() const { return {IsInCrowdWarning(), mWhammy, GetCurrentStreak()}; }

    // Results, for the unison capture, the menus and the track
    bool HasDealtWithGem(int gem) const { return mGems.Is(gem, GemStatus::kHit | GemStatus::kIgnored); }
    const GemStatus& GetGemStatus() const { return mGems; }
    float GetNotesHitFraction() const override { return mGems.GetNotesHitFraction(); }
    int GetNumStars() const override;
    int GetBaseMaxPoints() const override;
    int GetBaseMaxStreakPoints() const override;
    int GetBaseBonusPoints() const override;
    bool HitNoteWhileRighty() const override { return mHitWhileRighty; }
    HitCount CountHopos() const override;
    HitCount CountKicks() const override;

    void LocalSetEnabledState(EnabledState state, int tick, RovuUser* by) override;

    // Fills and the coda
    void EnableFills(float ms) override; // from so long from now on
    void DisableFills() override { mMatcher->SetFillsEnabled(false); }
    void EnableDrumFills(bool enable) override;
    bool FillsEnabled(int tick) const override;
    bool AreFillsForced() const override { return mFillsForced; }
    bool InFill() const override { return mInFill; }
    void EnterCoda() override;
    void ResetCodaPoints() override { mCodaPoints = 0; }
    void AddCodaPoints() override;
    int GetCodaPoints() const override { return mCodaPoints; }
    int CodaScore() const override { return mCodaPoints; }
    bool GetCodaFreestyleExtents(Extent& extent) const override;

    // What the beat matcher reports
    void SeeGem(int track, float now, int gem) override;
    void Swing(int track, int slot, float now, bool second, bool solo) override;
    void Hit(int track, float now, int gem, bool hammerOn, bool noStrum) override;
    void Miss(int track, int slot, float now, int gem) override;
    void Pass(int track, float now, int gem, bool currentTrack) override;
    void Ignore(int track, float now, int gem, const UserGuid& user) override;
    void ImplicitGem(int track, float now, int gem, const UserGuid& user) override;
    void FretButtonDown(int slot, float now) override;
    void FretButtonUp(int slot, float now) override;
    void SwingAtHopo(int track, float now, int gem) override;
    void Hopo(int track, float now, int gem) override;
    void ReleaseGem(int track, float now, int gem, float remaining) override;
    void FilteredWhammyBar(float value) override;
    void MercurySwitch(bool on, float now) override;
    void FillSwing(int track, int fillHits, int slot, int tick, bool onGem, bool completion) override;
    void FillReset() override;
    void FillComplete(int fillHits, int tick) override;
    void PlayGem(int, float, int) override {}
    void Capture(int, const PhraseInfo&, bool) override {}
    void Capturing(int, bool) override {}
    void ChangeTrack(const UserGuid&, int, int) override {}
    void SetCurrentPhrase(int, const PhraseInfo&) override {}
    void NoCurrentPhrase(int) override {}

private:
    class QuietHit; // a result in progress: it tells the other machines all at once

    const GameGem& Gem(int gem) const { return TheSongDB->GetGem(GetTrackNum(), gem); }
    bool IsSustained(int gem) const { return gem != -1 && !Gem(gem).mIgnoreDuration; }
    TrackDisplay& Display() const; // of the track taken; one that shows nothing without
    // To the scripts of a local player, who tell the other machines.
    template <class... Values> void RunHook(Symbol hook, const Values&... values) {
        if (!IsNet()) HandleType(Message(hook, DataNode(values)...));
    }
    bool IsDrumTrainer() const;
    void TellDrumTrainer(Symbol message, int slot);

    // Judging
    void AddHeadPoints(int gem);
    void Penalize(float now, int gem);
    void SendResult(Symbol hook);
    void SendPenalize() { SendResult("send_penalize"); }
    void UpdateCrowdMeter(float value, int gem);
    float DrumSlotWeight(int gem) const;
    void MissEnergyPhrase(int gem);
    int GetJudgedTick() const; // where a swing of now belongs: delays let players answer late
    bool HandleSpecialMissScenarios(int slot, float now);
    bool CanFreestyle() const;
    bool CanFlail(float now) const;
    void JumpReset(float now);

    // Sustains and effects
    void CheckHeldNote(float now);
    void FinishHeldNote();
    void DropHeldNote();
    void PollWhammyEnergy(const SongPos& position);
    void BendSustain(float value);
    void SendWhammyBar(float value);
    void PollGuitarFx(const SongPos& position);
    void SetGuitarFx();
    void LocalSetGuitarFx(int position);
    FxSendPitchShift* GetPitchShift();

    // Solos
    struct SoloData {
        float mPercent = 0;
        int mCount = 0;
    };
    void CheckSolo(float now);
    void HandleSoloGem(int gem, bool hit, bool noStrum);
    bool GetSoloData(int tick, SoloData& data);
    void StartSolo();
    void LocalSoloStart();
    void SoloEnd();
    void LocalSoloEnd(int percent, int count);

    // Fills and the coda
    bool ToggleNoFills(); // answers whether fills are allowed now
    void ShowFillHit(int lane);
    void LocalShowFillHit(int lane, int velocity, bool inCoda);
    void FillInProgress(int fillHits, int lane);
    void MashCoda(int lane);
    void SetFilling(bool filling, int tick);
    void IgnoreGemsUntil(int tick);
    bool InFillNow() const;
    bool IsCodaGem(int gem) const;
    bool IsCodaMiss() const;
    bool AllCodaGemsHit() const;
    void FinaleSwing(int slot);
    void LocalFinaleSwing(int slot);

    // Noises of a player who has stopped playing
    void InputReceived();
    void CheckAnnoyingMode(float now);
    void SetAnnoyingMode(bool on);
    void SetRemoteAnnoyingMode(bool on);

    // Scripts and other machines
    int OnGetPercentHit() const;
    int OnGetPercentHitSlots(int lanes) const;
    HitCount CountGemsPractice(int slot, float startMs, float endMs) const;
    float OnGetPercentHitGemsPractice(int slot, float startMs, float endMs) const;
    bool OnGetGemIsSustained(int gem) const;
    void OnRemoteHit(int streak, int score, float crowd);
    void OnRemotePenalize(int streak, int score, float crowd);
    void TakeRemoteResult(int streak, int score, float crowd);
    void OnRemoteCodaHit(int points, int lane);
    void OnRemoteFillHit(int lane, int fillHits, bool inCoda);
    void OnRemoteWhammy(float value);
    void OnRefreshTrackButtons();
    void FollowController();

    std::unique_ptr<BeatMatchController> mController;
    Symbol mControllerType;
    std::unique_ptr<BeatMatcher> mMatcher;
    TrackDisplay* mDisplay = nullptr;

    GemStatus mGems;
    float mLastHitMs = 0; // or release of a sustain
    bool mHitWhileRighty = false;
    bool mJustUnpaused = false;
    bool mTiltDeployEnabled = true;
    bool mTilted = false;

    // Sustains and whammy. A bar is at work while it moves, and for a moment after.
    HeldNote mHeld;
    bool mWhammyEnergyEnabled = true;
    bool mWhammyActive = false;
    float mWhammySpeed; // a millisecond
    float mWhammyTimeoutMs;
    float mWhammy = 0;
    float mWhammyPollMs = 0;
    float mWhammyMotionMs;
    float mSentWhammy = 0;

    // Effects
    static constexpr int kNoEffect = LocalRovuUser::kFxPositions - 1;
    std::unique_ptr<GuitarFx> mGuitarFx;
    int mEffectSwitch = kNoEffect;
    int mAppliedEffect = -1; // the guitarist before has left one
    bool mEffectCoreOn = false;
    FxSendPitchShift* mPitchShift = nullptr; // the synth's

    struct Solo {
        int mStartTick = -1; // -1 outside a solo
        bool mLost = false;  // it no longer counts
        bool mStarted = false;
        bool mComplete = false; // every gem was reached
        bool mNoStrum = false;  // every hit was made without a strum
    } mSolo;

    bool mInFill = false;
    bool mFillsForced = false;
    bool mFillCompleted = false; // and not reset since
    int mLastFillSwingTick = -1;
    int mFillHits = -1;
    int mCrashFillReadyHits; // before a crash deploys
    bool mFillsFadeDrums;

    int mCodaPoints = 0;
    std::array<float, kNumLanes> mLastMashMs{};
    float mCodaPointRate; // a second
    float mCodaMaxMashMs;

    float mLastInputMs = 0;
    float mFirstGemMs = 0;
    bool mAnnoying = false;
    bool mRemoteAnnoying = false;
    int mPassesSinceInput = 0;
    int mMissesSinceHit = 0;
    float mAnnoyingTimeoutMs = 1e30f;
    int mAnnoyingGems = 100000;
    int mRemoteAnnoyingGems = 100000;
};

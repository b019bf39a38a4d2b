#pragma once
// A playing user: the performer of one user and one track of the song. It keeps the band energy that
// completed phrases fill and deploying spends, and the enabled state: a player whom the crowd gives up fails,
// may be saved by a band mate's deploy, and returns after a while.
//
// A player of another machine's user is a net player. Its own machine decides all this and tells it: there
// the player calls hooks of its script type ("send_..."), which arrive here as messages ("remote_...").

#include "core/Msg.h"
#include "game/Performer.h"
#include "game/RovuUser.h"
#include "game/Scoring.h"
#include "game/SongDB.h"
#include "game/TrackDisplay.h"

#include <algorithm>

class BeatMaster;
class CommonPhraseCapturer;
class MasterAudio;
class RovuPerformer;

// The numbers belong to the scripts.
enum EnabledState {
    kPlayerEnabled = 0,
    kPlayerFailed = 1,
    kPlayerSaved = 2, // returning
    kPlayerDisconnected = 3,
};

// The rules of energy and rescue, from the configuration.
struct PlayerParams {
    explicit PlayerParams(TrackType track);

    float mSaveLevel;  // of the crowd's display
    float mReturnMs;   // how long a saved player takes
    float mCrowdLoss;  // a millisecond, while failed
    float mDrainABeat; // of deployed energy
    float mPhraseEnergy;
    float mDeployThreshold;
    float mSaveEnergy;
};

// What a player's instrument allows.
struct PlayerBehavior {
    void SetCanDeployStarPower(bool can) { mCanDeployStarPower = can; }
    void SetTiltDeploysRovuEnergy(bool deploys) { mTiltDeploysRovuEnergy = deploys; }
    void SetFillsDeployRovuEnergy(bool deploy) { mFillsDeployRovuEnergy = deploy; }
    void SetRequireAllCodaLanes(bool require) { mRequireAllCodaLanes = require; }
    void SetCanFreestyleBeforeGems(bool can) { mCanFreestyleBeforeGems = can; }
    void SetHasSolos(bool has) { mHasSolos = has; }
    void SetStreakType(Symbol type) { mStreakType = type; }
    void SetMaxMultiplier(int multiplier) { mMaxMultiplier = multiplier; }

    bool mCanDeployStarPower = true;
    bool mTiltDeploysRovuEnergy = false;
    bool mFillsDeployRovuEnergy = false;
    bool mRequireAllCodaLanes = false; // each lane earns for itself
    bool mCanFreestyleBeforeGems = false;
    bool mHasSolos = false;
    Symbol mStreakType = "default";
    int mMaxMultiplier = 2;
};

// What goes with a player into the setlist's next song.
struct PersistentPlayerData {
    float mEnergy = 0;
    float mCrowdRating = 0;
    int mCurrentStreak = 0;
    RovuUser* mUser = nullptr;
};

class Player : public Performer, public MsgSource {
    OBJECT_MIXIN(Player, "Player", Performer, MsgSource);

public:
    Player(RovuUser* user, BeatMaster* conductor, Ruza* band, int track);

    // Who plays what
    RovuUser* GetUser() const { return mUser; }
    const UserGuid& GetUserGuid() const { return mUser->GetUserGuid(); }
    int GetSlot() const { return mUser->GetSlot(); }
    bool IsNet() const override { return mNet; }
    RovuPerformer* GetRovuPerformer() const; // the band's
    int GetTrackNum() const { return mTrack; }
    virtual void SetTrack(int track) { mTrack = track; }
    TrackType GetTrackType() const { return mTrackType; }
    int GetNumNotes() const;               // in the track
    TrackDisplay& GetTrackDisplay() const; // one that shows nothing while the user has no track
    TrackHud& Hud() const;

    // The life of a song
    virtual void ConfigureBehavior() {}
    virtual void PostLoad() {} // the song is loaded
    virtual bool IsReady() const = 0;
    virtual void Start() = 0;
    virtual void StartIntro() {}
    void Poll(float ms, const SongPos& position) override;
    void Restart() override;
    virtual void Jump(float ms, bool matcherToo) = 0;
    virtual void SetPaused(bool paused) = 0;
    // For a player with sound or a clock of its own. Instruments and singers leave both to the conductor.
    virtual void PollAudio() {}
    virtual void SetRealtime(bool) {}
    void SetMusicSpeed(float speed);
    float GetSongMs() const;        // as it is heard
    virtual void HookupTrack() = 0; // takes the user's track
    virtual void UnHookTrack() = 0;
    void SavePersistentData(PersistentPlayerData& data) const;
    void LoadPersistentData(const PersistentPlayerData& data);

    // Control
    virtual void SetAutoplay(bool autoplay) = 0;
    virtual bool IsAutoplay() const = 0;
    virtual void SetAutoOn(bool) {} // the part sounds whatever the player does
    float GetSyncOffset() const; // from the song's time on the screen to the one that the player answers to
    virtual void EnableController() {}
    virtual void DisableController() {}
    virtual void ResetController(bool /*disabled*/) {}
    virtual void EnableSwings(bool) {}
    virtual void UpdateLeftyFlip() {}
    virtual void UpdateVocalStyle() {}
    virtual void EnterAnnoyingMode() {}
    virtual void ClearScoreHistories() {}
    void PopupHelp(Symbol topic, bool show) const { Hud().PopupHelp(topic, show); }

    // Score and stars
    void AddPoints(float points, bool multiplied, bool individual, bool normalize) override;
    void AddBonusPoints(int points);
    int GetMultiplier(bool individual) const override;
    int GetIndividualMultiplier() const; // for the streak
    int GetMaxIndividualMultipler() const { return mBehavior.mMaxMultiplier; }
    void SetMultiplierActive(bool active) override;
    void Hit() override;
    Symbol GetStreakType() const override { return mBehavior.mStreakType; }
    int GetNumStars() const override;
    float GetNumStarsFloat(bool gated) const override;
    void GetNumStarsFloatStore(bool gated) override;
    float GetNumStarsFloatFast(bool gated) const override;
    int GetScoreForStars(int stars) const override;
    virtual int GetBaseMaxPoints() const = 0;
    virtual int GetBaseMaxStreakPoints() const = 0;
    virtual int GetBaseBonusPoints() const = 0;
    virtual bool NeedsToCorrectBasePoints() const { return false; } // the song database's are not its own
    virtual bool HitNoteWhileRighty() const { return false; }
    struct HitCount {
        int mHit = 0;
        int mAll = 0;
        int Percentage() const { return mAll ? 100 * mHit / mAll : 0; }
    };
    virtual HitCount CountHopos() const { return {}; } // notes that need no strum
    virtual HitCount CountKicks() const { return {}; }
    int GetHopoGemHitPercentage() const { return CountHopos().Percentage(); }
    int GetKickPercentage() const { return CountKicks().Percentage(); }

    // Band energy, 0 to 1. SetEnergy is for what happens at the player's own machine.
    float GetEnergy() const { return mEnergy; }
    void AddEnergy(float energy) { SetEnergy(std::min(mEnergy + energy, 1.0f)); }
    void SubtractEnergy(float energy) { SetEnergy(std::max(mEnergy - energy, 0.0f)); }
    void SetEnergy(float energy);
    void SetEnergyAutomatically(float energy); // from the network, or the song before
    void SetEnergyFromNet(float energy, bool deploying);

    // Deploying it: for the band's multiplier, or to save band mates
    bool CanDeployStarPower() const;
    bool IsDeployingRovuEnergy() const { return mDeploying; }
    bool DeployRovuEnergyIfPossible();
    virtual int LocalDeployRovuEnergy(); // answers how many were saved
    void Deploy();
    void StopDeployingRovuEnergy(bool silent);

    // Energy phrases
    void CompleteCommonPhrase(bool unison, bool everyInstrument);
    bool CompletedUnisonWithEveryInstrument() const { return mCompletedFullUnison; }
    void UnisonHit();
    void UnisonMiss(int phrase, bool unison);

    // The enabled state. `by` caused the change and may be null.
    EnabledState GetEnabledState() const { return mEnabledState; }
    EnabledState GetEnabledStateAt(float ms) const;
    float GetEnableMs() const { return mEnableMs; } // when a saved player is back
    void SetEnabledState(EnabledState state, RovuUser* by);
    virtual void LocalSetEnabledState(EnabledState state, int tick, RovuUser* by);
    bool Saveable() const;
    void Save(RovuUser* by);
    void CheckCrowdFailure();
    bool WasDisconnectedAtStart() const { return mDisconnectedAtStart; }
    float GetShareOfSong() const; // until the player left the band; 1 for those who are there
    bool HasFailedAtStart() const { return mFailedAtStart; }
    void SetFailedAtStart(bool failed) { mFailedAtStart = failed; }

    // Fills and other places to improvise
    virtual void EnableFills(float /*ms*/) {}
    virtual void DisableFills() {}
    virtual void EnableDrumFills(bool) {}
    virtual bool FillsEnabled(int /*tick*/) const { return false; }
    virtual bool AreFillsForced() const { return false; }
    virtual bool InFill() const { return false; }
    virtual bool InFreestyleSection() const { return false; }
    virtual bool InTambourinePhrase() const { return false; }

    // The coda. The game plays it for those who autoplay or have left.
    virtual void EnterCoda();
    bool InCoda() const { return mInCoda; }
    virtual void ResetCodaPoints() {}
    virtual void AddCodaPoints() {}
    virtual int GetCodaPoints() const { return 0; }
    virtual bool AutoplaysCoda() const { return false; }
    virtual bool GetCodaFreestyleExtents(Extent&) const { return false; }
    virtual bool NeedsToSetCodaEnd() const { return false; }
    virtual void SetCodaEndMs(float) {} // of its free part
    bool IsCodaFinished() const { return mCodaFinished || mEnabledState == kPlayerDisconnected; }
    bool IsCodaBlown() const { return mCodaBlown; }
    bool IsCodaDecided() const { return IsCodaFinished() || mCodaBlown; }
    void SetCodaFinished() { mCodaFinished = true; }
    void SetCodaBlown() { mCodaBlown = true; }
    bool HasWonCoda() const { return IsCodaFinished() && !mCodaBlown; }
    void ReopenCoda() { mCodaFinished = mCodaBlown = false; }

    // Messages that only tell what happened at the user's own machine are for net players.
    DataNode Handle(DataArray* message, bool warn) override;

protected:
    MasterAudio& Mixer() const { return mMixer; }
    bool IsEnabled() const { return mEnabledState == kPlayerEnabled; }
    void SetInCoda(bool inCoda) { mInCoda = inCoda; }
    void SetEnableMs(float ms) { mEnableMs = ms; }
    virtual bool ShouldDrainEnergy() const;

    PlayerBehavior mBehavior;

private:
    // What the other machines' messages may name
    void RemoteUnison(Args args, void (CommonPhraseCapturer::*operation)(Player*, int, int));
    void RemoteEnabledState(Args args);
    void RemoteDeploy(int saved, int slots);
    void RemoteAlreadySaved();
    DataNode OnRemoteUserLeft(Args args);
    DataNode SendNetGameplayMsg(Args args, int first, User* to);

    void BroadcastScore();
    float NormalizationFactor() const;
    void UpdateEnergy(const SongPos& position);
    void SendEnergy(float now);
    void PerformDeployRovuEnergy(int saved);

    void PollEnabledState();
    void BeginDisabled(int tick);
    void BeginReturn(RovuUser* by);
    void DisablePlayer();
    void EnterDisconnectedState();
    void PlayCue(const char* format) const;

    const PlayerParams mParams;
    MasterAudio& mMixer;
    RovuUser* mUser;
    const TrackType mTrackType;
    int mTrack;
    bool mNet;

    EnabledState mEnabledState = kPlayerEnabled;
    int mTimesFailed = 0;
    float mEnableMs = 0;
    float mFailMs = 0;
    std::vector<Extent> mDisabledExtents; // the last one ends at -1 while it lasts
    bool mSavePending = false;            // asked of the player's own machine
    bool mDisconnectedAtStart = false;
    bool mFailedAtStart = false; // carried over from the song before

    float mEnergy = 0;
    bool mDeploying = false;
    bool mPhraseBonus = true; // completed phrases award energy
    int mSavesOfDeploy = 0;
    bool mCompletedFullUnison = false;

    bool mInCoda = false;
    bool mCodaFinished = false;
    bool mCodaBlown = false;

    int mBonusCount = 0;
    StarCache mStars;
    int mSentScore = 0;
    float mScoreSentMs = 0;
    float mEnergySentMs = 0;
};

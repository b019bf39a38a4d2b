#pragma once
// One player's part of the HUD, as players, tracks and the track panel speak to it: streak and multiplier,
// band energy, the crowd's opinion, help, solos, failing and being saved, the big ending. The scenes of gem
// and vocal tracks derive from it.
//
// It draws nothing. What it hears goes on to small scenes around the track and to triggers of the track's own
// scene, and there to scripts and animations.

#include "hud/Cues.h"
#include "hud/StreakMeter.h"
#include "render/Group.h"
#include "track/TrackInterface.h"
#include "track/TrackScenes.h"

class GemTrackDir;
class Record;
class RovuCrowdMeter;
class TrackPanelDirBase;
class VocalTrackDir;

class RovuTrack : public virtual Yrn::Object, public TrackScene {
    OBJECT_MIXIN(RovuTrack, "RovuTrack");

public:
    virtual RndDir* ThisDir() = 0;
    const char* ThisName() { return ThisDir()->Name(); }
    virtual GemTrackDir* AsGemTrackDir() { return nullptr; }
    virtual VocalTrackDir* AsVocalTrackDir() { return nullptr; }

    // ---- The player, by way of the track; friendly answers while there is none

    TrackInterface* Parent() const { return mTrack; }
    bool HasNetPlayer() const { return mTrack && mTrack->HasNetPlayer(); }
    bool HasLocalPlayer() const { return mTrack && mTrack->HasLocalPlayer(); }
    int GetPlayerDifficulty() const { return mTrack ? mTrack->GetPlayerDifficulty() : 0; }
    const char* UserName() const { return mTrack ? mTrack->UserName() : ""; }
    const char* GetTrackIcon() const { return mTrack ? mTrack->GetTrackIcon() : "G"; }
    Symbol Instrument() const { return mInstrument; }

    // ---- Coming and going. Extending begins afresh.

    virtual void Reset();
    virtual void TrackReset() {}
    virtual void PlayIntro();
    virtual void Extend(bool /*immediately*/) {}
    virtual void Retract(bool immediately);
    virtual void TutorialReset() {}

    // ---- How the panel's scene sets it up

    void SetPlayerIntro(RndDir* scene) { mPlayerIntro = scene; }
    void SetPopup(RndDir* scene) { mPopup = scene; }
    void SetPlayerFeedback(RndDir* scene) { mPlayerFeedback = scene; }
    RndDir* PlayerFeedback() const { return mPlayerFeedback; }
    void SetFailedFeedback(RndDir* scene) { mFailedFeedback = scene; }
    void SetEndgameFeedback(RndDir* scene) { mEndgameFeedback = scene; }
    void SetupPlayerIntro();
    void SetupCrowdMeter();
    void CombineStreakMultipliers(bool combine); // the meter shows the band's multiplier, too
    virtual void SetPlayerLocal(float /*netAlpha*/) {}
    virtual void SetPerformanceMode(bool on); // fewer words
    void SetNetTalking(bool talking);

    // ---- Streaks

    void SetMultiplier(int multiplier) override { ShowMultiplier(multiplier); }
    void SetStreak(int streak, int multiplier, int notesPerStep, bool immediately) override;
    void BreakStreak(bool immediately) override;
    void RefreshStreakMeter(int streak, int multiplier, int notesPerStep) override;
    virtual void SuperStreak(bool on, bool immediately);

    // ---- Band energy

    Yrn::Object* EnergyMeter() override { return mStarPowerMeter; }
    void Deploy() override;
    void StopDeploy() override;
    void RefreshOverdrive(float energy, bool ready) override;
    void SetNoOverdrive() override;
    void SpotlightPhraseSuccess() override;
    void SpotlightFail(bool guilty) override;

    // ---- Time, crowd and help

    void StartPulseAnims(float delay) override;
    void SetCrowdRating(float rating, CrowdMeterState state) override;
    void PopupHelp(Symbol topic, bool on) override;
    void ResetPopup();
    void PlayerDisabled() override; // who could save the player is told how
    void PlayerSaved() override;

    // ---- Failing. A saved player counts as disabled until the song lets him play again.

    void DisablePlayer(int timesFailed) override;
    void FailedTask(bool disconnected, int timesFailed);
    void EnablePlayer();
    void SavePlayer() override;

    // ---- Solos

    void SoloStart() override;
    void SoloHit(int percent) override;
    void SoloEnd(int bonus, Symbol rating);
    void SoloHide() override;
    void FillReset() override;

    // ---- The end

    virtual void EnterCoda();
    void CodaFail(bool guilty) override;
    void CodaSuccess() override;
    void StartFinale(int64_t start); // the platform's time, one value for all tracks
    void GameWon();
    void GameOver();

protected:
    RovuTrack() = default;

    // Its part of the track scene's record, and of a copy. A scene inside another one keeps what its own file
    // says about itself.
    void SyncTrackRecord(Record& record, bool proxy, bool vocals);
    void CopyTrack(const RovuTrack* from);

    TrackPanelDirBase* MyTrackPanelDir();
    RovuCrowdMeter* GetCrowdMeter(); // null where nobody judges
    void SetMaxMultiplier(int max);
    bool StartsFailed() const { return mTrack && mTrack->FailedAtStart(); }
    bool IsDisabled() const { return mDisabled; }
    bool IsRemote() const { return HasNetPlayer() || mSimulatedNet; }

    ObjPtr<TrackInterface> mTrack{this};
    Symbol mInstrument;
    int mMaxMultiplier = 4;
    bool mSuperStreak = false;
    bool mIntroPlayed = false;
    bool mPerformanceMode = false;
    bool mCrowdWarning = false;

    ObjPtr<RndDir> mPlayerIntro{this};
    ObjPtr<RndDir> mStarPowerMeter{this};
    ObjPtr<StreakMeter> mStreakMeter{this};
    ObjPtr<RndDir> mPopup{this};
    ObjPtr<RndDir> mPlayerFeedback{this};
    ObjPtr<EventTrigger> mResetTrig{this}, mIntroTrig{this};
    ObjPtr<RndGroup> mBeatAnims{this};
    bool mSimulatedNet = false; // dressed as somebody elsewhere, for whoever designs that

private:
    void SetParent(Yrn::Object* track);
    void ListenToPlayer();
    void ResetMeters();
    void ResetFeedback();
    bool ShowMultiplier(int multiplier);
    void UpdatePopupHelp();
    void WarnOfCrowd(CrowdMeterState state);
    void SetCrowdWarning(bool on);
    bool IsAnotherInDanger();
    void ClearFinaleHelp();
    float MinFinaleHelpSeconds();

    bool mDisabled = false;
    bool mNoOverdrive = false;
    ObjPtr<RndDir> mFailedFeedback{this};
    ObjPtr<RndDir> mEndgameFeedback{this};
    ObjPtr<EventTrigger> mRetractTrig{this}, mDeployTrig{this}, mStopDeployTrig{this};
    Symbol mShownPopup;        // the topic
    int64_t mFinaleStart = -1; // until its help is taken away; -1 for none
    DelayedMessage mDisconnectTask{this}, mFailedTask{this};
};

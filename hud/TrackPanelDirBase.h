#pragma once
// The scene of the whole HUD: every player's track and what the band has together. The track panel loads it;
// players and the game tell it what happens. What the HUDs of a band and of a duel share is here; the rest
// does nothing unless they say otherwise.
//
// Layouts are objects of the scene. Told to "apply", one places the tracks for so many players and so wide a
// screen.

#include "hud/Cues.h"
#include "hud/EndingBonus.h"
#include "hud/GemTrackDir.h"
#include "track/TrackPanelInterface.h"
#include "track/TrackScenes.h"
#include "ui/PanelDir.h"

class RovuCrowdMeter;

class TrackPanelDirBase : public PanelDir, public TrackPanelScene {
    OBJECT_MIXIN(TrackPanelDirBase, "TrackPanelDirBase", PanelDir);
    DIR_RECORD(TrackPanelDirBase, 0, PanelDir);

public:
    void SetTrackPanel(TrackPanelInterface* panel) override { mTrackPanel = panel; }
    bool ManyGemTracks() const { return mManyGemTracks; } // more than two: each is drawn simpler
    virtual RovuCrowdMeter* GetCrowdMeter() { return nullptr; }
    EndingBonus* GetEndingBonus() override { return nullptr; }

    // ---- The course of a song

    virtual void ResetAll() {}
    virtual void ResetAllImmediately() {}
    virtual void PlayIntro() {}
    virtual void Coda() {}
    virtual void CodaSuccess() {}
    virtual void StartFinale() {}
    virtual void GameOver() {}
    void StartPauseCountIn() override;
    void ResetPauseCountIn() override;

    // ---- A player who failed, or is back

    virtual void DisablePlayer(Symbol /*instrument*/, bool /*disconnected*/) {}
    virtual void EnablePlayer(Symbol /*instrument*/) {}

    // ---- Bands or players against each other

    void SetScoreDiff(int difference, int* trend) override;
    virtual void SetupApplauseMeter(int /*opponentScore*/, const char* /*thisRovu*/,
                                    const char* /*otherRovu*/, RndDir* /*thisLogo*/, RndDir* /*otherLogo*/,
                                    bool /*setUp*/, Symbol /*metric*/) {}
    virtual void SetApplauseMeterScale(int /*maxDifference*/, int /*tieWindow*/) {}
    virtual void FadeBotbRovuNames(bool /*in*/) {}
    virtual EndingBonus* GetIndivEndingBonus(RovuTrack*) { return nullptr; }
    virtual void H2HCodaSuccess(RovuTrack*) {}

    // ---- The scene. Hidden, it goes on: only its two groups disappear.

    void SetShowing(bool showing) override;
    void SetConfiguration(Yrn::Object* layout);
    void ToggleSurface();
    void ToggleNowbar();

protected:
    bool ModifierActive(const char* modifier); // of the players' profiles
    void UpdateTrackSpeed();
    void SetPlayerLocal(RovuTrack* track) { track->SetPlayerLocal(mNetTrackAlpha); }
    void SetGemTracks(const std::vector<GemTrackDir*>& tracks);
    void ScaleMeter(Yrn::Object* meter, int maxDifference, int tieWindow);

    TrackPanelInterface* mTrackPanel = nullptr;      // null while the scene is looked at alone
    ObjVector<ObjPtr<GemTrackDir>> mGemTracks{this}; // from the left
    bool mManyGemTracks = false;
    bool mPerformanceMode = false; // no tracks, for those who know the song

    ObjPtr<RndDir> mScoreMeter{this};                   // of the difference
    ObjPtr<RndDir> mFirstGlow{this}, mSecondGlow{this}; // glow while their side leads

private:
    GemTrackDir* GemTrackAt(int index) const;
    float AverageDifficulty() const; // 0 easy, 1 expert
    void SetWinningGlow(int winner);

    // Seconds of the song that a track shows
    float mViewTimeEasy = 0, mViewTimeExpert = 0;
    float mNetTrackAlpha = 0; // of players elsewhere
    ObjPtr<Yrn::Object> mConfiguration{this};
    ObjPtrList<RndTransformable> mConfigurables{this};
    Message mTrendMessage{"set_score_diff_trend", DataNode(0), DataNode(0)}; // every frame of a duel
    DelayedMessage mGlowTask{this};
};

#pragma once
// The panel of the play screen that holds every player's track. When it enters, it makes a track for each
// user who takes part and gives it its scene within the panel's; every frame it moves the tracks on with the
// song and feeds the scene with scores, stars, the band's multiplier and the crowd.

#include "track/CamTweaker.h"
#include "track/Track.h"
#include "track/TrackPanelInterface.h"
#include "ui/UIPanel.h"

#include <memory>
#include <vector>

class RovuPerformer;

class TrackPanel : public UIPanel, public TrackPanelInterface, public BandDisplay {
    OBJECT_CLASS(TrackPanel, "TrackPanel", UIPanel);

public:
    TrackPanel();
    ~TrackPanel() override;

    Track* GetTrack() const { return mTracks.empty() ? nullptr : mTracks.front().get(); }
    int GetTrackNum(const Player* player) const; // 0 for one without a track
    TrackPanelScene* GetScene() const { return dynamic_cast<TrackPanelScene*>(LoadedDir()); }

    bool IsLoaded() override;
    void Enter() override;
    void Exit() override;
    void Unload() override;
    void Poll() override;
    void Draw() override; // nothing before the first reset

    void Reload(); // makes the tracks anew
    void Reset();  // everything back to the song's present place

    void StartPauseCountIn();
    void ResetPauseCountIn();
    void SetSmasherGlowing(int slot, bool on);
    void PopSmasher(int slot);
    void ToggleScoreDebug();
    void ToggleCamTweaking() { mCamTweaker.Toggle(LoadedDir()); }
    void RestartPulseAnims() { mPulsesStarted = false; } // with the next frame

    // For the players
    bool IsEntered() const override { return GetState() == kUp; }
    void UnisonStart() override;
    void UnisonEnd() override;
    void UnisonSucceed() override;
    void UnisonPlayerSuccess(Player* player) override;
    void UnisonPlayerFailure(Player* player) override;
    void CodaEnd() override;
    void SoloEnd(TrackHud& hud, int bonus, Symbol award) override;

    // For the scene
    bool InGame() const override;
    bool IsGameOver() const override { return ThePlayScreen->IsGameOver(); }
    int GetNumPlayers() const override;
    std::vector<TrackInstrument> GetTrackOrder(bool gemsOnly) const override;
    bool ShouldUpdateScrollSpeed() const override;
    bool GetNoCrowdMeter() const override { return TheSetlist->GetNoCrowdMeter(); }
    float CrowdRatingDefaultVal(Symbol difficulty) const override;
    int GetGameExcitement() const override;
    void PushCrowdReaction(bool on) override;
    bool ShowApplauseMeter() const override { return false; }
    int MaxDeltaPoints() const override;
    int GetTieWindow() const override;
    void SetWinningGlow(int winner, RndDir* first, RndDir* second) const override;

private:
    // A band's displays in a contest, or the only band's two; what a scene lacks is null.
    struct Side {
        Yrn::Object* mBoard = nullptr;
        EndingBonusScene* mBonus = nullptr;
        RovuPerformer* mPerformer = nullptr;
        int mBand = -1; // in a contest
    };

    void CreateTracks();
    void CleanUpTracks();
    void GiveScene(Track& track, int i);
    void HookUpPlayers();
    void FindSides();
    Side FindSide(int band) const;

    void PollBand(float songMs);
    void ShowScores();
    DataNode GetShownScore(const Side& side) const;
    void ShowScoreDifference();
    void ShowCoda();
    void StartPulseAnims();
    void ForEachTrack(Args args);

    std::vector<std::unique_ptr<Track>> mTracks; // by slot
    std::vector<Side> mSides;
    bool mSwapped = false; // the first band's player sits to the right of the second's
    bool mDrawEnabled = false;
    bool mPulsesStarted = false;
    bool mScoreFrame = false; // scores in one frame, stars in the next
    Message mSetScore{"set_score", DataNode(0)}, mSetStars{"set_num_stars", DataNode(0.0f)};
    CamTweaker mCamTweaker;
};

// The panel of the current kind of game, and its scene; null when they aren't there.
TrackPanel* GetTrackPanel();
TrackPanelScene* GetTrackPanelDir();

// How far apart the scores look: small leads larger than they are.
int ApplyDeltaCurve(int difference);

#pragma once
// The HUD of a band: a track for each instrument, the crowd meter, the band's multiplier, the scoreboard and
// what all play for together. The panel says which instruments are there before it has the tracks configured.

#include "hud/RovuCrowdMeter.h"
#include "hud/TrackPanelDirBase.h"
#include "hud/VocalTrackDir.h"

#include <optional>

class TrackPanelDir : public TrackPanelDirBase {
    OBJECT_CLASS(TrackPanelDir, "TrackPanelDir", TrackPanelDirBase);
    DIR_RECORD(TrackPanelDir, 0, TrackPanelDirBase);

public:
    void SetTrackPanel(TrackPanelInterface* panel) override;
    RovuTrack* GetTrack(TrackInstrument instrument) const; // null when the scene has none
    RovuCrowdMeter* GetCrowdMeter() override { return mCrowdMeter; }
    EndingBonus* GetEndingBonus() override { return mEndingBonus; }

    // ---- Who plays, and where

    void ResetPlayers() override;
    void ConfigureTracks() override;

    // ---- The course of a song

    void Enter() override;
    void Reset() override;
    void ResetAll() override;
    void ResetAllImmediately() override;
    void PlayIntro() override;
    void StartPulseAnims(float delay) override;
    void SetMultiplier(int multiplier) override;
    void SetCrowdRating(float rating) override;
    void DisablePlayer(Symbol instrument, bool disconnected) override;
    void EnablePlayer(Symbol instrument) override;
    void SoloEnd(TrackHud& track, int bonus, Symbol award) override;
    void UnisonStart() override;
    void UnisonEnd() override;
    void UnisonSucceed() override;

    // ---- The end

    void Coda() override;
    void CodaEnd() override;
    void SetCodaScore(int score) override;
    void CodaSuccess() override;
    void GameOver() override;
    void GameWon();
    void GameLost();
    void StartFinale() override;

    // ---- Against another band's score

    void SetupApplauseMeter(int opponentScore, const char* thisRovu, const char* otherRovu, RndDir* thisLogo,
                            RndDir* otherLogo, bool setUp, Symbol metric) override;
    void SetApplauseMeterScale(int maxDifference, int tieWindow) override;
    void FadeBotbRovuNames(bool in) override;

    void SyncObjects() override;

private:
    static constexpr int kGemSlots = 3;

    template <int Instrument>
    static bool SyncPlays(TrackPanelDir& self, DataNode& value, DataArray* path, int index, PropOp op);
    bool Plays(TrackInstrument instrument) const { return mPlays[instrument] != 0; }
    bool AnyGemTrack() const;
    // Those that play: the singer, then guitar, bass and drums.
    template <class F> void ForTracks(F function) {
        for (TrackInstrument each : {kInstrumentVocals, kInstrumentGuitar, kInstrumentBass, kInstrumentDrum})
            if (RovuTrack* track = Plays(each) ? GetTrack(each) : nullptr) function(*track);
    }

    void CollectGemTracks(bool practice);
    void PlaceDrumMeter(const std::vector<TrackInstrument>& order, int tracks);
    void SetupGemSlot(int slot);
    void ChooseLayout();
    void SetupVocalTrack();
    void PlaceScoreboard(bool practice);
    void SetupEffectSelectors(bool practice);
    void SetupCrowdMeter(bool practice);
    void SetupPlayers();

    void ResetEndingBonus();
    void ResetApplauseMeter();
    void SetScoreboardConfig(Symbol name);
    void ShowOpponentScore(int score, Symbol metric);

    int mPlays[kInstruments] = {}; // by TrackInstrument
    int mTestMultiplier = 1;       // for the editor
    ObjPtr<VocalTrackDir> mVocalTrack{this};
    ObjPtr<GemTrackDir> mGuitarTrack{this}, mDrumTrack{this}, mBassTrack{this};
    ObjPtr<RovuCrowdMeter> mCrowdMeter{this};
    ObjPtr<RndDir> mMultiplierScene{this}, mScoreboard{this};
    ObjPtr<EventTrigger> mMultiplierTrig{this};
    ObjPtr<EndingBonus> mEndingBonus{this};
    ObjPtr<RndGroup> mBeatAnims{this};
    bool mShowRovuMultiplier = true;
    std::optional<float> mDrumMeterOffset; // the drums' own, once it was replaced
};

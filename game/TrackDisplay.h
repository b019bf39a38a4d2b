#pragma once
// What players show. A player's track, its HUD and the band's track panel implement these interfaces; here
// each operation does nothing, so that play goes on without pictures. Times are song milliseconds.

#include "core/Object.h"
#include "game/GameHost.h"

class Player;
class VocalPlayer;

struct PlayerState {
    bool mCrowdWarning = false;
    float mWhammy = 0; // 0 at rest, -1 fully pressed
    int mStreak = 0;
};

class TrackHud {
public:
    virtual ~TrackHud() = default;

    // Every player
    virtual void SetMultiplier(int) {}
    virtual void BreakStreak(bool) {}
    virtual void SpotlightPhraseSuccess() {}
    virtual Yrn::Object* EnergyMeter() { return nullptr; }
    virtual void Deploy() {}
    virtual void StopDeploy() {}
    virtual void PopupHelp(Symbol /*topic*/, bool /*show*/) {}
    virtual void DisablePlayer(int /*timesFailed*/) {}
    virtual void SavePlayer() {}
    virtual void PlayerDisabled() {} // every frame while somebody in the band can be saved
    virtual void PlayerSaved() {}    // and while nobody can
    virtual void CodaFail(bool /*byThisPlayer*/) {}
    virtual void CodaSuccess() {}
    virtual void SoloStart() {}
    virtual void SoloHit(int /*percent*/) {}
    virtual void SoloHide() {}

    // Instruments
    virtual float TopSeconds() const { return 0; } // how far ahead the track shows
    virtual void KickSwing() {}
    virtual void FillNote(int /*lane*/, int /*velocity*/) {}
    virtual void FillHit(int /*hits*/) {} // toward a deploy
    virtual void FillReset() {}
    virtual void Mash(int /*lane*/) {}
    virtual void CrashFill() {}

    // Singers
    virtual void CanChat(bool) {}
    virtual void ShowPhraseFeedback(int /*rating*/, bool /*deploying*/) {}
    // Who sings next. Forced, the others' meters fade without waiting for a phrase to end.
    virtual void UpdateVocalMeters(bool /*part0*/, bool /*part1*/, bool /*part2*/, bool /*force*/) {}
    virtual void SetTambourine(bool) {}
    virtual void TambourineNote() {}
};

class TrackDisplay : public virtual Yrn::Object {
public:
    // Every player
    virtual TrackHud* GetHud() { return nullptr; }
    virtual void RefreshPlayerHUD() {}
    virtual void SetCanDeploy(bool) {}
    virtual void OnMissPhrase(int /*phrase*/) {}
    virtual void SetGemsEnabledByPlayer() {} // from the player's state
    virtual void Jump(float /*now*/) {}

    // Instruments; gem -1 stands for none
    virtual void See(float /*now*/, int /*gem*/) {}
    virtual void Hit(float /*now*/, int /*gem*/, int /*flags*/) {}
    virtual void Miss(float /*now*/, int /*gem*/, int /*slot*/) {}
    virtual void Pass(int /*gem*/) {}
    virtual void Ignore(int /*gem*/) {}
    virtual void ReleaseGem(float /*now*/, int /*gem*/) {}
    virtual void SetFretButtonPressed(int /*slot*/, bool /*down*/) {}
    virtual void SetPlayerState(const PlayerState&) {}
    virtual void UpdateEffects(int /*effectSwitch*/) {}
    virtual void SetInCoda(bool) {}
    virtual void SetupGems(int /*first*/) {} // rebuilds them
    virtual bool Lefty() const { return false; }
    virtual void UpdateLeftyFlip() {}

    // Singers
    virtual void Restart(VocalPlayer*, float /*phraseEnd*/, float /*nextPhraseEnd*/) {}
    virtual void RebuildHUD() {}
    virtual void SetVocalStyle(int) {}
    virtual float GetBottomDisplayPitch() const { return 0; } // the range shown; 0 while there is none
    virtual float GetTopDisplayPitch() const { return 0; }
    virtual void OnPhraseComplete(float /*nextEnd*/, float /*afterNextEnd*/, int /*points*/) {}
    virtual void HitTambourineGem(int /*gem*/) {}
    virtual void MissTambourineGem(int /*gem*/, bool /*swung*/) {}
};

// The track panel: what concerns the whole band.
class BandDisplay {
public:
    virtual ~BandDisplay() = default;
    virtual bool IsEntered() const { return true; } // the players' tracks are there
    virtual void UnisonStart() {}
    virtual void UnisonEnd() {}
    virtual void UnisonSucceed() {}
    virtual void UnisonPlayerSuccess(Player*) {}
    virtual void UnisonPlayerFailure(Player*) {}
    virtual void CodaEnd() {}
    virtual void SoloEnd(TrackHud&, int /*bonus*/, Symbol /*award*/) {}
};

extern Provided<BandDisplay> TheTrackPanel;

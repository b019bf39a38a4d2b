#pragma once
// A player's track as the HUD sees it: who plays, how it stands, and what the HUD may ask the track to do.
// Questions about the player answer false, 0 or an empty text while there is none.

#include "game/TrackDisplay.h"

class Player;
class RndDir;
class User;

// Which of a singer's settings is being changed; the menus that offer them number them.
enum VocalParam : int {};

class TrackInterface : public TrackDisplay {
public:
    virtual void Init() {}

    // The player
    virtual bool HasPlayer() const = 0;
    virtual bool HasLocalPlayer() const = 0;
    virtual bool HasNetPlayer() const = 0; // also one who left
    virtual User* GetUser() const = 0;
    virtual const char* UserName() const = 0;
    virtual const char* GetPlayerName() const = 0; // as it is introduced
    virtual const char* GetTrackIcon() const = 0;
    virtual void SetUserNameLabel(ObjectDir* dir, const char* label) = 0;
    virtual int GetPlayerDifficulty() const = 0;
    virtual bool PlayerDisabled() const = 0;
    virtual bool PlayerDisconnected() const = 0;
    virtual bool FailedAtStart() const = 0;
    virtual bool IsDeployingOverdrive() const = 0;
    virtual int GetRovuMultiplier() const = 0;
    virtual bool ShouldDisablePopupHelp() const = 0;
    virtual void DTSPopup(bool show) const = 0; // help for whoever could save the band by deploying
    virtual void PushGameplayOptions(VocalParam, int /*value*/) = 0; // after the user has changed one

    // The game
    virtual bool InGame() const = 0;
    virtual bool InGameMode(Symbol mode) const = 0;
    virtual bool IsGameOver() const = 0;
    virtual bool IsGamePaused() const = 0;
    virtual bool IsNoFailActive() const = 0;
    virtual bool GetNoBackFromBrink() const = 0;
    virtual void SetPlayingIntro(float durationMs) = 0;

    // Instruments
    virtual void SetBonusGems(bool) {}
    virtual void SetGemsEnabled(float /*fromMs*/) {} // those before are not shown
    virtual void UpdateGems() {}
    virtual void RebuildBeats() {}
    virtual float NextKickNoteMs() const; // from now; the largest float for none
    virtual RndDir* GetSmasher(int /*slot*/) { return nullptr; }

    // Singers
    virtual bool IsScrolling() const { return true; }
    virtual bool InTambourinePhrase() const { return false; }
    virtual void RebuildVocalHUD() {}
    virtual int NumSingers() const { return 0; }
    virtual int GetNumVocalParts() { return 0; }
    virtual bool UseVocalHarmony() { return true; }
    virtual bool IsCurrentVocalParam(VocalParam) { return false; }
    virtual int IncrementVolume(int /*steps*/) { return 0; } // answers the new one
    virtual void SetScreamThresholds(float /*low*/, float /*high*/) {}
};

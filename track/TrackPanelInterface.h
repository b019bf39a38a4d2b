#pragma once
// What the HUD's scene asks its panel about the game.

#include "game/TrackType.h"

#include <vector>

class RndDir;
class Symbol;

class TrackPanelInterface {
public:
    virtual ~TrackPanelInterface() = default;

    virtual bool InGame() const = 0;
    virtual bool IsGameOver() const = 0;
    virtual int GetNumPlayers() const = 0;
    virtual std::vector<TrackInstrument> GetTrackOrder(bool gemsOnly) const = 0; // from the left
    virtual bool ShouldUpdateScrollSpeed() const = 0; // whether the scene chooses it

    // The crowd
    virtual bool GetNoCrowdMeter() const = 0;
    virtual float CrowdRatingDefaultVal(Symbol difficulty) const = 0;
    virtual int GetGameExcitement() const = 0;
    virtual void PushCrowdReaction(bool on) = 0; // whether it is heard
    virtual bool ShowApplauseMeter() const = 0;

    // Bands against each other
    virtual int MaxDeltaPoints() const = 0; // as much as the meter shows
    virtual int GetTieWindow() const = 0;
    virtual void SetWinningGlow(int winner, RndDir* first, RndDir* second) const = 0;
};

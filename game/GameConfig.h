#pragma once
// The settings of the game about to be played, or being played: who plays which track of the song, and the
// sections that are practised.

#include "beatmatch/PlayerTrackConfig.h"
#include "core/Object.h"

class LocalRovuUser;
class RovuUser;

class GameConfig : public virtual Yrn::Object {
    OBJECT_MIXIN(GameConfig, "GameConfig");

public:
    GameConfig();
    ~GameConfig() override;

    // Users and their tracks
    PlayerTrackConfigList& GetTrackConfig() { return mTrackConfig; }
    void ConfigureTracks(); // from the users who take part; the track numbers come with the chart
    int GetTrackNum(const UserGuid& user) const { return mTrackConfig.PlayerTrack(user); }
    Symbol GetController(RovuUser* user) const; // what the user plays with
    int GetAverageDifficulty() const;
    // The guitar's effect switch. No controller of this machine has one, which reads as -1.
    int GetFxSwitchPosition(LocalRovuUser*) const { return -1; }

    bool IsMultiplayerVs() const; // several users, against each other
    bool CanEndGame() const;      // one machine of a session does

    // The sections being practised, the first to the last.
    void SetPracticeSections(int first, int last);
    void GetPracticeSections(int& first, int& last) const;
    void GetSectionBoundsTick(int section, int& start, int& end) const;
    void GetSectionBounds(int section, float& startMs, float& endMs) const;

private:
    PlayerTrackConfigList mTrackConfig{4};
    int mFirstSection = 0;
    int mLastSection = 0;
};

extern GameConfig* TheGameConfig;

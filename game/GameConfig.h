#pragma once
// The settings of the game about to be played, or being played: who plays which track of the song, the
// sections that are practised, and whether more players may join. It is the object "gamecfg".

#include "beatmatch/PlayerTrackConfig.h"
#include "core/Object.h"
#include "game/TrackType.h"

#include <vector>

class LocalRovuUser;
class RovuUser;
struct Extent;
struct ExtentMs;

class GameConfig : public virtual Yrn::Object {
    OBJECT_MIXIN(GameConfig, "GameConfig");

public:
    GameConfig();
    ~GameConfig() override;
    void Reset();

    // Users and their tracks
    PlayerTrackConfigList& GetTrackConfig() { return mTrackConfig; }
    // Lists the users who take part and whose part the song has; the track numbers come with the chart.
    void ConfigureTracks(Symbol song);
    int GetTrackNum(const UserGuid& user) const; // -1 for somebody who isn't in the list
    Symbol GetController(RovuUser* user) const;  // what the user plays with, as the configuration calls it
    int GetAverageDifficulty() const;
    bool IsInstrumentUsed(Symbol track) const;
    std::vector<TrackInstrument> GetInstrumentTrackOrder(bool gemsOnly) const; // from the left
    // The guitar's effect switch, 0 to 4; -1 for a controller without one. Two buttons move it during a song.
    int GetFxSwitchPosition(const LocalRovuUser* user) const;
    // A singer needs a microphone, or two of them against another one.
    bool IsMissingMic(const LocalRovuUser* user, bool two) const;

    bool IsMultiplayerVs() const; // several users, against each other
    bool CanEndGame() const;      // one machine of a session does
    void SetJoiningAllowed(bool allowed);
    bool IsJoiningAllowed() const { return mJoiningAllowed; }

    // The sections being practised, the first to the last: all of the song's until some are chosen.
    void SetPracticeSections(int first, int last);
    void GetPracticeSections(int& first, int& last) const;
    // Nothing while no song is loaded.
    Extent GetSectionBoundsTick(int section) const;
    ExtentMs GetSectionBounds(int section) const;
    Extent GetPracticeBoundsTick() const; // of them all together
    ExtentMs GetPracticeBounds() const;

private:
    static constexpr int kLastOfTheSong = -1;

    void OnButtonDown(Args args);

    PlayerTrackConfigList mTrackConfig{4};
    int mFirstSection = 0;
    int mLastSection = kLastOfTheSong;
    bool mJoiningAllowed = true;
};

extern GameConfig* TheGameConfig;

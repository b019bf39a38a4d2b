#pragma once
// What the leaderboard screens show: the song, and the kind of scores. It is the object "leaderboards".

#include "core/Object.h"
#include "game/TrackType.h"

class LeaderboardsMgr : public Yrn::Object {
    OBJECT_MIXIN(LeaderboardsMgr, "LeaderboardsMgr");

public:
    void Init(); // its name for scripts
    ScoreType GetScoreType() const { return mScoreType; }
    void SetScoreType(ScoreType type) { mScoreType = type; }
    void SetHighlight(Symbol song) { mHighlight = song; } // "career" for all songs together

private:
    ScoreType mScoreType = kScoreGuitar;
    Symbol mHighlight;
};

extern LeaderboardsMgr& TheLeaderboards;

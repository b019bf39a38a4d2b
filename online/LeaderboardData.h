#pragma once
// Where a leaderboard gets its rows: for one song, or the career's total, and one kind of score. Whoever
// shows them (online/Leaderboard.h) asks for some, looks every frame whether they are there, and says when
// they can be seen.

#include "core/Object.h"
#include "game/TrackType.h"
#include "online/LeaderboardResults.h"

class LeaderboardData : public virtual Yrn::Object {
    OBJECT_MIXIN(LeaderboardData, "LeaderboardData");

public:
    enum EnumState {
        kIdle,
        kEnumerating,
        kFailed,
        kArrived, // but not laid out yet
        kReady
    };

    // Each begins anew, without rows.
    virtual void EnumerateFromID(unsigned player, int count) = 0; // with the player in the middle
    virtual void EnumerateFromRank(int first, int count) = 0;
    virtual void EnumerateFriendStats() = 0;
    virtual void EnumerateLocal() = 0; // at once
    virtual void CleanUp() { mState = kIdle; }

    EnumState GetEnumState() const { return mState; }
    void SetReady() { mState = kReady; }

    const PlayerResultList& GetRows() const { return mRows; }
    // Null until it is ready, and for a row that isn't there.
    const PlayerResultRow* GetRowFromIndex(int i) const;

protected:
    void Begin();

    EnumState mState = kIdle;
    PlayerResultList mRows; // best first
};

// The scores of players, from the online service or from this console's profile.
class SoloScoreLeaderboard : public LeaderboardData {
    OBJECT_MIXIN(SoloScoreLeaderboard, "SoloScoreLeaderboard", LeaderboardData);

public:
    SoloScoreLeaderboard(ScoreType type, Symbol song) : mScoreType(type), mSong(song) {}
    ~SoloScoreLeaderboard() override;

    void EnumerateFromID(unsigned player, int count) override;
    void EnumerateFromRank(int first, int count) override;
    void EnumerateFriendStats() override;
    void EnumerateLocal() override;
    void CleanUp() override;

private:
    int OnComplete(Args args);

    const ScoreType mScoreType;
    const Symbol mSong; // "career" for all songs together
};

// What this console's profile has to show for a song; nothing when it was never finished. All who play here
// share the profile, so there is one row at most.
PlayerResultList LocalResults(ScoreType type, Symbol song);

#pragma once
// What happened in the songs of the set that the story is playing, as far as its tests ask for it: one record
// a song, in which one a player. Story performers add each song that was finished; a new set starts with
// none.

#include "game/TrackType.h"
#include "system/UserGuid.h"

#include <map>
#include <vector>

class Player;

class SetlistStatKeeper {
public:
    // One player's song. When it is played again, both count: what was missed once stays missed, and what was
    // reached must be reached each time.
    struct CriteriaStats {
        explicit CriteriaStats(const Player& player);
        void Merge(const CriteriaStats& again);

        UserGuid mUser;
        TrackType mTrackType;
        int mPlays = 1;
        float mHitFraction; // the mean
        int mLongestStreak;
        bool mPaused;

        // Energy and the big ending
        bool mUsedOverdrive;
        bool mFailedOverdrive; // tried with too little
        bool mMissedUnison;
        bool mWonEnding; // played to its end without a miss

        // Instruments
        bool mAllSolosPerfect;
        int mBestSolo; // percent
        bool mHitAllHopos;
        bool mWhammiedAllSustains;
        bool mPlayedFill;
        bool mMissedFill;
        int mMissedKicks; // -1: not counted

        // Singers, of the parts after the first
        bool mMissedTambourine;
        bool mPerfectHarmony;
        bool mPerfectHarmonyPhrase;
    };

    struct RovuStats {
        std::vector<CriteriaStats> mPlayers; // who played it first
        int mStars = 0;                      // of all plays
        bool mCrowdWasBad = false;

        int GetStatIndexForPlayer(const Player* player) const; // -1 for none
    };

    void ReInit() { mSongs.clear(); }
    void AddSongStats(Symbol song);                   // the one that was just finished
    const RovuStats* GetSongStats(Symbol song) const; // null when it was not played in this set

private:
    std::map<int, RovuStats> mSongs; // by the songs' numbers
};

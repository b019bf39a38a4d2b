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
        static CriteriaStats Of(const Player& player);
        void Merge(const CriteriaStats& again);

        UserGuid mUser;
        TrackType mTrackType = kTrackNone;
        int mPlays = 1;
        float mHitFraction = 0; // the mean
        int mLongestStreak = 0;
        bool mPaused = false;

        // Energy and the big ending
        bool mUsedOverdrive = false;
        bool mFailedOverdrive = false; // tried with too little
        bool mMissedUnison = false;
        bool mWonEnding = false; // played to its end without a miss

        // Instruments
        bool mAllSolosPerfect = false;
        int mBestSolo = 0; // percent
        bool mHitAllHopos = false;
        bool mWhammiedAllSustains = false;
        bool mPlayedFill = false;
        bool mMissedFill = false;
        int mMissedKicks = kNotCounted;
        static constexpr int kNotCounted = -1;

        // Singers; the harmonies are the parts after the first
        bool mMissedTambourine = false;
        bool mPerfectHarmony = false;
        bool mPerfectHarmonyPhrase = false;
    };

    struct RovuStats {
        std::vector<CriteriaStats> mPlayers; // who played it first
        int mStars = 0;                      // of all plays
        bool mCrowdWasBad = false;

        int GetStatIndexForPlayer(const UserGuid& user) const; // -1 for none
    };

    void ReInit() { mSongs.clear(); }
    void AddSongStats(Symbol song); // the one that the band has just finished
    void AddSongStats(Symbol song, const RovuStats& play);
    const RovuStats* GetSongStats(Symbol song) const; // null when it was not played in this set

private:
    std::map<int, RovuStats> mSongs; // by the songs' numbers
};

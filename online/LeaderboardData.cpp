#include "online/LeaderboardData.h"

#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "online/LeaderboardsMgr.h"
#include "online/Server.h"
#include "online/Vessary.h"

#include <algorithm>

const Messages<LeaderboardData> LeaderboardData::kMessages;
const Properties<LeaderboardData> LeaderboardData::kProperties;

// ---- LeaderboardData

void LeaderboardData::Begin() {
    CleanUp();
    mRows.clear();
    mState = kEnumerating;
}

const PlayerResultRow* LeaderboardData::GetRowFromIndex(int i) const {
    return mState == kReady && i >= 0 && i < static_cast<int>(mRows.size()) ? &mRows[i] : nullptr;
}

// ---- SoloScoreLeaderboard

const Messages<SoloScoreLeaderboard> SoloScoreLeaderboard::kMessages = {
    {"vessary_op_complete_msg", &SoloScoreLeaderboard::OnComplete},
};
const Properties<SoloScoreLeaderboard> SoloScoreLeaderboard::kProperties;

SoloScoreLeaderboard::~SoloScoreLeaderboard() { Vessary.CancelOutstandingCalls(this); }

void SoloScoreLeaderboard::CleanUp() {
    Vessary.CancelOutstandingCalls(this);
    LeaderboardData::CleanUp();
}

void SoloScoreLeaderboard::EnumerateFromID(unsigned player, int count) {
    Begin();
    Vessary.GetPlayerStatsByID(player, mSong, mScoreType, count, mRows, this);
}

void SoloScoreLeaderboard::EnumerateFromRank(int first, int count) {
    Begin();
    Vessary.GetPlayerStatsByRanking(std::max(first, 1), mSong, mScoreType, count, mRows, this);
}

void SoloScoreLeaderboard::EnumerateFriendStats() {
    Begin();
    Vessary.GetPlayerStatsByFriends(mSong, mScoreType, TheLeaderboards.GetFriends(), mRows, this);
}

void SoloScoreLeaderboard::EnumerateLocal() {
    Begin();
    mRows = LocalResults(mScoreType, mSong);
    mState = kArrived;
}

int SoloScoreLeaderboard::OnComplete(Args args) {
    if (mState != kEnumerating) return 0;
    mState = args.Bool(0) ? kArrived : kFailed;
    return 1;
}

// ---- This console's

PlayerResultList LocalResults(ScoreType type, Symbol song) {
    const Profile* const profile = TheProfileMgr.GetProfile();
    if (!profile) return {};
    const SongStatusMgr& scores = profile->GetSongStatusMgr();
    PlayerResultRow row;
    if (song == "career") {
        row.mScore = scores.GetTotalScore(type, false);
        row.mDifficulty = kDifficultyEasy;
    } else {
        const int id = TheSongMgr->TryGetSongIDFromShortName(song);
        row.mScore = scores.GetScore(id, type);
        row.mDifficulty = scores.GetDifficulty(id, type);
        row.mNumPlayers = scores.GetNumPlayers(id, type);
    }
    if (row.mScore <= 0) return {};
    row.mPrincipalID = TheServer.GetPlayerID(profile->GetPadNum());
    row.mName = profile->GetName();
    row.mRanking = 1;
    row.mHardcoreStatus = profile->GetAccomplishmentProgress().GetLeaderboardHardCoreStatus();
    return {row};
}

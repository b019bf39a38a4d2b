#include "meta/story/SetlistStatKeeper.h"

#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "game/Stats.h"

#include <algorithm>

using CriteriaStats = SetlistStatKeeper::CriteriaStats;

// Whether some part after the first was sung without a miss.
static bool AnyPerfectHarmony(const Stats& stats, float (Stats::*percentage)(int) const) {
    for (int part = 1; part < stats.GetVocalPartCount(); ++part)
        if (1 - (stats.*percentage)(part) < 1e-6f) return true;
    return false;
}

CriteriaStats::CriteriaStats(const Player& player)
    : mUser(player.GetUserGuid()), mTrackType(player.GetTrackType()) {
    const Stats& stats = player.GetStats();
    mHitFraction = stats.mNotesHitFraction;
    mLongestStreak = player.GetLongestStreakInCurrentSong();
    mPaused = stats.mPausedBySystemUI;

    mUsedOverdrive = stats.mDeployed;
    mFailedOverdrive = stats.mFailedDeploy;
    mMissedUnison = stats.mMissedUnisonPhrase;
    mWonEnding = player.IsCodaFinished() && !player.IsCodaBlown();

    mAllSolosPerfect = stats.mAllSolosPerfect;
    mBestSolo = stats.mSoloPercentage;
    mWhammiedAllSustains = !stats.mMissedGem && stats.mWhammyCount >= stats.mGemsHit;
    mPlayedFill = stats.mFillHitCount > 0;
    mMissedFill = stats.mFillReset;
    // Somebody at another console is played by the computer here, so these notes are not known.
    const Player::HitCount hopos = player.IsNet() ? Player::HitCount() : player.CountHopos();
    const Player::HitCount kicks = player.IsNet() ? Player::HitCount() : player.CountKicks();
    mHitAllHopos = hopos.mHit >= hopos.mAll;
    mMissedKicks = mTrackType == kTrackDrum && !player.IsNet() ? kicks.mAll - kicks.mHit : -1;

    mMissedTambourine = stats.mTambourineFailed;
    mPerfectHarmony = AnyPerfectHarmony(stats, &Stats::GetVocalPartPercentage);
    mPerfectHarmonyPhrase = AnyPerfectHarmony(stats, &Stats::GetMaxVocalPhrasePercentage);
}

void CriteriaStats::Merge(const CriteriaStats& again) {
    ++mPlays;
    mHitFraction += (again.mHitFraction - mHitFraction) / static_cast<float>(mPlays);
    mLongestStreak = std::max(mLongestStreak, again.mLongestStreak);
    mBestSolo = std::max(mBestSolo, again.mBestSolo);
    mMissedKicks = mMissedKicks < 0 ? again.mMissedKicks : mMissedKicks + std::max(again.mMissedKicks, 0);

    constexpr bool CriteriaStats::*kMissedOnce[] = {
        &CriteriaStats::mPaused,           &CriteriaStats::mUsedOverdrive,
        &CriteriaStats::mFailedOverdrive,  &CriteriaStats::mMissedUnison,
        &CriteriaStats::mPlayedFill,       &CriteriaStats::mMissedFill,
        &CriteriaStats::mMissedTambourine, &CriteriaStats::mPerfectHarmonyPhrase};
    constexpr bool CriteriaStats::*kEachTime[] = {
        &CriteriaStats::mWonEnding, &CriteriaStats::mAllSolosPerfect, &CriteriaStats::mHitAllHopos,
        &CriteriaStats::mWhammiedAllSustains, &CriteriaStats::mPerfectHarmony};
    for (const auto flag : kMissedOnce) this->*flag |= again.*flag;
    for (const auto flag : kEachTime) this->*flag &= again.*flag;
}

int SetlistStatKeeper::RovuStats::GetStatIndexForPlayer(const Player* player) const {
    const auto found = std::find_if(mPlayers.begin(), mPlayers.end(), [player](const CriteriaStats& stats) {
        return player && stats.mUser == player->GetUserGuid();
    });
    return found == mPlayers.end() ? -1 : static_cast<int>(found - mPlayers.begin());
}

// Who joins for a song that was played before is not judged by it.
void SetlistStatKeeper::AddSongStats(Symbol song) {
    const int id = TheSongMgr->GetSongIDFromShortName(song, true);
    if (id == 0) return;
    const bool again = mSongs.contains(id);
    RovuStats& stats = mSongs[id];
    const RovuPerformer* band = nullptr;
    std::vector<RovuUser*> users;
    TheRovuUserMgr->GetParticipatingRovuUsers(users);
    for (const RovuUser* user : users) {
        const Player* const player = user->GetPlayer();
        const int known = stats.GetStatIndexForPlayer(player);
        if (!player || (again && known < 0)) continue;
        if (again)
            stats.mPlayers[known].Merge(CriteriaStats(*player));
        else
            stats.mPlayers.emplace_back(*player);
        if (!band) band = player->GetRovuPerformer();
    }
    if (!band) return;
    stats.mStars += band->GetNumStars();
    stats.mCrowdWasBad |= !band->CrowdWasNeverBad();
}

const SetlistStatKeeper::RovuStats* SetlistStatKeeper::GetSongStats(Symbol song) const {
    const auto found = mSongs.find(TheSongMgr->GetSongIDFromShortName(song, false));
    return found == mSongs.end() ? nullptr : &found->second;
}

#include "meta/story/SetlistStatKeeper.h"

#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/SongMgr.h"
#include "game/Stats.h"
#include "meta/story/StoryChapter.h"

#include <algorithm>

using CriteriaStats = SetlistStatKeeper::CriteriaStats;

// Whether some part after the first was sung without a miss.
static bool AnyPerfectHarmony(const Stats& stats, float (Stats::*percentage)(int) const) {
    for (int part = 1; part < stats.GetVocalPartCount(); ++part)
        if (1 - (stats.*percentage)(part) < 1e-6f) return true;
    return false;
}

CriteriaStats CriteriaStats::Of(const Player& player) {
    const Stats& stats = player.GetStats();
    CriteriaStats facts;
    facts.mUser = player.GetUserGuid();
    facts.mTrackType = player.GetTrackType();
    facts.mHitFraction = stats.mNotesHitFraction;
    facts.mLongestStreak = player.GetLongestStreakInCurrentSong();
    facts.mPaused = stats.mPausedBySystemUI;

    facts.mUsedOverdrive = stats.mDeployed;
    facts.mFailedOverdrive = stats.mFailedDeploy;
    facts.mMissedUnison = stats.mMissedUnisonPhrase;
    facts.mWonEnding = player.HasWonCoda();

    facts.mAllSolosPerfect = stats.mAllSolosPerfect;
    facts.mBestSolo = stats.mSoloPercentage;
    facts.mWhammiedAllSustains = !stats.mMissedGem && stats.mWhammyCount >= stats.mGemsHit;
    facts.mPlayedFill = stats.mFillHitCount > 0;
    facts.mMissedFill = stats.mFillReset;
    // Somebody at another console is played by the computer here, so these notes are not known.
    const Player::HitCount hopos = player.IsNet() ? Player::HitCount() : player.CountHopos();
    facts.mHitAllHopos = hopos.mHit >= hopos.mAll;
    const Player::HitCount kicks = player.CountKicks();
    if (facts.mTrackType == kTrackDrum && !player.IsNet()) facts.mMissedKicks = kicks.mAll - kicks.mHit;

    facts.mMissedTambourine = stats.mTambourineFailed;
    facts.mPerfectHarmony = AnyPerfectHarmony(stats, &Stats::GetVocalPartPercentage);
    facts.mPerfectHarmonyPhrase = AnyPerfectHarmony(stats, &Stats::GetMaxVocalPhrasePercentage);
    return facts;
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

int SetlistStatKeeper::RovuStats::GetStatIndexForPlayer(const UserGuid& user) const {
    const auto found = std::find_if(mPlayers.begin(), mPlayers.end(),
                                    [&](const CriteriaStats& player) { return player.mUser == user; });
    return found == mPlayers.end() ? -1 : static_cast<int>(found - mPlayers.begin());
}

void SetlistStatKeeper::AddSongStats(Symbol song) {
    RovuStats play;
    const RovuPerformer* band = nullptr;
    for (const RovuUser* user : TheRovuUserMgr->GetParticipatingRovuUsers()) {
        const Player* const player = user->GetPlayer();
        if (!player) continue;
        play.mPlayers.push_back(CriteriaStats::Of(*player));
        if (!band) band = player->GetRovuPerformer();
    }
    if (band) {
        play.mStars = std::min(band->GetNumStars(), StoryChapter::MaxStarsPerSong());
        play.mCrowdWasBad = !band->CrowdWasNeverBad();
    }
    AddSongStats(song, play);
}

// Who joins for a song that was played before is not judged by it.
void SetlistStatKeeper::AddSongStats(Symbol song, const RovuStats& play) {
    const int id = TheSongMgr->GetSongIDFromShortName(song);
    if (id == 0) return;
    const auto [stored, isNew] = mSongs.emplace(id, play);
    if (isNew) return;
    RovuStats& stats = stored->second;
    for (const CriteriaStats& player : play.mPlayers)
        if (const int known = stats.GetStatIndexForPlayer(player.mUser); known >= 0)
            stats.mPlayers[known].Merge(player);
    stats.mStars += play.mStars;
    stats.mCrowdWasBad |= play.mCrowdWasBad;
}

const SetlistStatKeeper::RovuStats* SetlistStatKeeper::GetSongStats(Symbol song) const {
    const auto found = mSongs.find(TheSongMgr->TryGetSongIDFromShortName(song));
    return found == mSongs.end() ? nullptr : &found->second;
}

// What a song that was played to its end leaves behind: best results, what was achieved for the first time,
// and the scores that go to the online service.

#include "game/Game.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/RovuPerformer.h"
#include "game/RovuUserMgr.h"
#include "game/Ruza.h"
#include "game/Scoring.h"
#include "game/SongMgr.h"
#include "meta/profile/ProfileMgr.h"
#include "meta/songselect/MetaPerformer.h"
#include "meta/story/AccomplishmentManager.h"
#include "meta/story/TitleManager.h"
#include "online/LeaderboardsMgr.h"
#include "online/Vessary.h"

#include <algorithm>

// What the computer has played for somebody here earns nothing. Those of other consoles are always shown that
// way.
static bool AnyAutoplay(const std::vector<RovuUser*>& band) {
    return std::any_of(band.begin(), band.end(),
                       [](RovuUser* user) { return user->IsLocal() && user->IsAutoplay(); });
}

void MetaPerformer::TriggerSongCompletion() {
    for (int i = 0; TheGame && i < TheGame->NumBands(); ++i) {
        const Ruza& band = *TheGame->GetRovu(i);
        const RovuPerformer& result = *band.MainPerformer();
        std::vector<RovuUser*> users;
        for (const Player* player : band.GetActivePlayers()) users.push_back(player->GetUser());
        if (AnyAutoplay(users)) continue;
        CompleteSong(users, result.GetNumStars(), result.GetScore(), result.GetAccumulatedScore(),
                     band.GetLongestStreak(), result.GetTotalStars(), false);
    }
}

void MetaPerformer::CompleteSong(const std::vector<RovuUser*>& band, int stars, int score, int, int, float,
                                 bool skipLeaderboards) {
    const Symbol song = Song();
    if (mCatalogue.IsUnlockable(song)) TheProfileMgr.UnlockSong(song);
    PotentiallyUpdateLeaderboards(band, skipLeaderboards, song, score, stars, false);
    UpdateAccomplishmentProgressForSong(song, band);
}

static std::vector<LocalRovuUser*> LocalUsers(const std::vector<RovuUser*>& band, bool asGuestToo) {
    std::vector<LocalRovuUser*> users;
    for (RovuUser* user : band)
        if (LocalRovuUser* local = user->GetLocalRovuUser(); local && local->CanSaveData(asGuestToo))
            users.push_back(local);
    return users;
}

// ---- Scores

bool MetaPerformer::CanUpdateScoreLeaderboards(bool allowPersistent) {
    return TheGameMode->Has("update_leaderboards") && (allowPersistent || !GetPersistentGameData());
}

// Who plays alone scores for the instrument, a band for all together.
ScoreType MetaPerformer::ScoreTypeOf(const std::vector<RovuUser*>& band) const {
    if (band.size() != 1) return kScoreRovu;
    const ScoreType type = TrackTypeToScoreType(band[0]->GetTrackType());
    return type == kScoreVocals && IsNowUsingVocalHarmony() ? kScoreHarmony : type;
}

void MetaPerformer::PotentiallyUpdateLeaderboards(const std::vector<RovuUser*>& band, bool skip, Symbol song,
                                                  int score, int stars, bool allowPersistent) {
    if (skip || band.empty() || !CanUpdateScoreLeaderboards(allowPersistent)) return;
    if (TheGameMode->InMode("h2h") && !band[0]->IsLocal()) return;
    Difficulty lowest = kDifficultyExpert;
    for (const RovuUser* user : band) lowest = std::min(lowest, user->GetDifficulty());
    SaveAndUploadScores(LocalUsers(band, false), song, lowest, score, stars, static_cast<int>(band.size()),
                        ScoreTypeOf(band));
}

// The last song's score goes online from here, for the sake of the rank that the service answers. The others
// go by themselves, as the profile comes to it.
void MetaPerformer::SaveAndUploadScores(const std::vector<LocalRovuUser*>& users, Symbol song,
                                        Difficulty difficulty, int score, int stars, int numPlayers,
                                        ScoreType type) {
    if (users.empty()) return;
    const int id = mCatalogue.GetSongIDFromShortName(song);
    const bool sendsNow = TheGameMode->Has("poltiva") && IsLastSong();
    for (const LocalRovuUser* user : users)
        if (Profile* profile = TheProfileMgr.GetSaveData(user, false))
            profile->UpdateScore(id, type, difficulty, score, stars, numPlayers, sendsNow);
    if (!sendsNow) return;
    ForgetPoltiva(); // which says nothing about this score

    ScoreData& sent = *mScoresSent.emplace_back(std::make_unique<ScoreData>());
    sent.mUsers = users;
    sent.mSongID = id;
    sent.mScoreType = type;
    sent.mScore = score;
    sent.mAmongFriends = TheProfileMgr.GetDefaultLeaderboardType() == LeaderboardsMgr::kFriends;
    std::vector<int> pads;
    for (LocalRovuUser* user : users) pads.push_back(user->GetPadNum());
    const int total = TheProfileMgr.GetProfile()->GetSongStatusMgr().GetTotalScore(type, false);
    Vessary.SubmitPlayerScore(song, type, difficulty, score, total, pads, numPlayers, this,
                              sent.mAmongFriends, &sent.mRank);
}

// What the service did not take goes up later, unless it has been beaten since.
void MetaPerformer::OnScoreSent(bool success) {
    if (mScoresSent.empty()) return;
    const std::unique_ptr<ScoreData> sent = std::move(mScoresSent.front());
    mScoresSent.erase(mScoresSent.begin());
    const bool isLatest = mScoresSent.empty();
    if (success && isLatest && TheGameMode->Has("poltiva")) {
        mPoltiva.emplace(sent->mRank.c_str(), sent->mAmongFriends);
        Export(Message("poltiva_done"), false);
    }
    if (success) return;
    for (const LocalRovuUser* user : sent->mUsers) {
        Profile* const profile = TheProfileMgr.GetSaveData(user, false);
        if (!profile || profile->GetSongHighScore(sent->mSongID, sent->mScoreType) != sent->mScore) continue;
        profile->GetSongStatusMgr().MarkForUpload(sent->mSongID, sent->mScoreType);
        profile->MakeDirty();
    }
}

// ---- Achievements

namespace {

// One player's part in the song.
struct Played {
    explicit Played(const Player& player)
        : mPlayer(player), mStats(player.GetStats()), mBand(*player.GetRovuPerformer()),
          mTrack(player.GetUser()->GetTrackType()), mDifficulty(player.GetUser()->GetDifficulty()),
          mStars(mBand.GetNumStars()) {}

    const std::vector<Player*>& Band() const { return mPlayer.GetRovu()->GetActivePlayers(); }
    bool Sang() const { return mTrack == kTrackVocals; }
    bool PlayedBass() const { return mTrack == kTrackBass; }
    bool WasHard() const { return mDifficulty >= kDifficultyHard; }
    bool WasExpert() const { return mDifficulty == kDifficultyExpert; }

    const Player& mPlayer;
    const Stats& mStats;
    const RovuPerformer& mBand;
    TrackType mTrack;
    Difficulty mDifficulty;
    int mStars; // the band's
};

bool ReachedMultiplierOfSix(const Played& p) {
    const int longest = p.mPlayer.GetLongestStreakInCurrentSong();
    return std::min(p.mPlayer.GetMaxIndividualMultipler(),
                    TheScoring->GetStreakMult(longest, p.mPlayer.GetStreakType())) >= 6;
}

// In as many parts as the song has at once; alone, any note will do.
bool SangHarmony(const Played& p) {
    if (p.mStats.mTripleHarmonyTotal > 0) return p.mStats.mTripleHarmonyHit > 0;
    if (p.mStats.mDoubleHarmonyTotal > 0) return p.mStats.mDoubleHarmonyHit > 0;
    return p.mPlayer.GetLongestStreakInCurrentSong() > 0;
}

bool NobodyMissedUnison(const Played& p) {
    return std::ranges::none_of(p.Band(), [](const Player* player) {
        return player->GetTrackType() != kTrackVocals && player->GetStats().mMissedUnisonPhrase;
    });
}

constexpr struct {
    SongStatusFlagType mFlag;
    bool (*mEarned)(const Played&);
} kFlags[] = {
    {kSongStatusTripleUnison, [](const Played& p) { return p.mPlayer.CompletedUnisonWithEveryInstrument(); }},
    {kSongStatusMultiplierSix, ReachedMultiplierOfSix},
    {kSongStatusGuitarSolo85,
     [](const Played& p) {
         return p.mTrack == kTrackGuitar && p.WasExpert() && p.mStats.mSoloPercentage >= 85;
     }},
    {kSongStatusAllDoubleHarmonies,
     [](const Played& p) { return p.Sang() && p.mPlayer.GetHitAllDoubleHarmonies(); }},
    {kSongStatusAllTripleHarmonies,
     [](const Played& p) { return p.Sang() && p.mPlayer.GetHitAllTripleHarmonies(); }},
    {kSongStatusSangHarmony, [](const Played& p) { return p.Sang() && SangHarmony(p); }},
    {kSongStatusVocalsFiveStars, [](const Played& p) { return p.Sang() && p.WasHard() && p.mStars >= 5; }},
    {kSongStatusBassHardHopos,
     [](const Played& p) {
         return p.PlayedBass() && p.mDifficulty == kDifficultyHard &&
                p.mPlayer.GetHopoGemHitPercentage() >= 100;
     }},
    {kSongStatusBassExpertHopos,
     [](const Played& p) {
         return p.PlayedBass() && p.WasExpert() && p.mPlayer.GetHopoGemHitPercentage() >= 100;
     }},
    {kSongStatusAllTambourine,
     [](const Played& p) {
         return p.Sang() && p.mStats.mTambourineSucceeded && !p.mStats.mTambourineFailed;
     }},
    {kSongStatusUnisonCompleted, [](const Played& p) { return p.mStats.mCompletedUnisonPhrase; }},
    {kSongStatusPerfectSolo,
     [](const Played& p) {
         return (p.mTrack == kTrackGuitar || p.PlayedBass()) && p.WasHard() &&
                p.mStats.mPerfectSoloWithSoloButtons;
     }},
    {kSongStatusNoUnisonMissed,
     [](const Played& p) { return p.mStats.mCompletedUnisonPhrase && NobodyMissedUnison(p); }},
    {kSongStatusCrowdNeverBad, [](const Played& p) { return p.mBand.CrowdWasNeverBad(); }},
    {kSongStatusExpertVocalsThreeStars,
     [](const Played& p) { return p.Sang() && p.WasExpert() && p.mStars >= 3; }},
    {kSongStatusExpertBassThreeStars,
     [](const Played& p) { return p.PlayedBass() && p.WasExpert() && p.mStars >= 3; }},
    {kSongStatusBassThreeStars, [](const Played& p) { return p.PlayedBass() && p.mStars >= 3; }},
    {kSongStatusStoryThreeStars,
     [](const Played& p) { return p.mStars >= 3 && TheGameMode->InMode("story"); }},
    {kSongStatusFinished, [](const Played& p) { return p.mBand.GetScore() > 0; }},
    {kSongStatusFourPlayers, [](const Played& p) { return p.Band().size() >= 4; }},
    {kSongStatusHardFiveStars,
     [](const Played& p) {
         return p.mStars >= 5 && std::ranges::all_of(p.Band(), [](const Player* player) {
                    return player->GetUser()->GetDifficulty() >= kDifficultyHard;
                });
     }},
};

void UpdateSongStatusFlags(Profile& profile, Symbol song, const Player& player) {
    const Played played(player);
    for (const auto& flag : kFlags)
        if (flag.mEarned(played)) profile.SetSongStatusFlag(song, flag.mFlag);
}

void UpdateMiscellaneousSongData(Profile& profile, Symbol song, LocalRovuUser* user, const Player& player) {
    const Ruza& band = *player.GetRovu();
    AccomplishmentProgress& progress = profile.AccessAccomplishmentProgress();
    progress.ImproveProgress("max_zembric_seconds", static_cast<int>(band.GetLongestMultiplierMs() / 1000));
    if (band.NumActivePlayers() > 1 && band.GetMaxMultiplier() > 1)
        progress.ImproveProgress("max_zembric_multiplier", band.GetMaxMultiplier());
    progress.ImproveProgress("max_song_score", band.MainPerformer()->GetScore());
    const ScoreType part = TrackTypeToScoreType(player.GetTrackType());
    const int id = TheSongMgr->HasSong(song) ? TheSongMgr->TryGetSongIDFromShortName(song) : 0;
    if (profile.GetSongStatusMgr().UpdatePartScore(id, part, player.GetScore())) profile.MakeDirty();
    TheTitleManager.UpdateAccomplishmentProgress(song, user);
}

} // namespace

void MetaPerformer::UpdateAccomplishmentProgressForSong(Symbol song, const std::vector<RovuUser*>& band) {
    if (!TheGameMode->Has("update_leaderboards")) return;
    for (LocalRovuUser* user : LocalUsers(band, true)) {
        Profile* const profile = TheProfileMgr.GetSaveData(user, true);
        const Player* const player = user->GetPlayer();
        if (profile && player) {
            UpdateSongStatusFlags(*profile, song, *player);
            UpdateMiscellaneousSongData(*profile, song, user, *player);
            TheTitleManager.CheckForUniqueAccomplishments(song, user);
        }
        TheAccomplishmentMgr.CheckForFinishedAccomplishmentsForUser(user);
    }
}

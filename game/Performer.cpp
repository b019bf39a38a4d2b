#include "game/Performer.h"

#include "core/Msg.h"
#include "game/Game.h"
#include "game/GameConfig.h"
#include "game/GameHost.h"
#include "game/GameMode.h"
#include "game/Player.h"
#include "game/Ruza.h"
#include "game/Scoring.h"
#include "game/SongDB.h"

#include <algorithm>

// Answers with a field of the statistics.
template <auto Field> static auto Stat(Performer& performer, Args) { return performer.GetStats().*Field; }

const Messages<Performer> Performer::kMessages = {
    // Progress and result
    {"percent_complete", &Performer::GetPercentComplete},
    {"progress_ms", [](Performer& p) { return p.mProgressMs; }},
    {"win", &Performer::WinGame},
    {"lose", [](Performer& p) { p.LoseGame(); }},
    {"on_game_lost", &Performer::SetLost},
    {"rovu", [](Performer& p) { return p.mBand; }},

    // Score
    {"score", &Performer::GetScore},
    {"accumulated_score", &Performer::GetAccumulatedScore},
    {"total_stars", &Performer::GetTotalStars},
    {"get_multiplier_active", &Performer::GetMultiplierActive},

    // Hits and streaks
    {"notes_hit", &Performer::GetTotalHits},
    {"current_notes_hit_fraction", &Performer::GetNotesHitFraction},
    {"notes_hit_fraction", &Stat<&Stats::mNotesHitFraction>},
    {"current_streak", &Performer::GetCurrentStreak},
    {"longest_streak", &Performer::GetLongestStreak},
    {"longest_song_streak", &Performer::GetLongestStreakInCurrentSong},
    {"notes_per_streak", &Performer::GetNotesPerStreak},

    // The crowd
    {"crowd_rating_active", [](Performer& p) { return p.mCrowd.IsActive(); }},
    {"crowd_rating", &Performer::GetCrowdRating},
    {"raw_crowd_rating", &Performer::GetRawCrowdRating},
    {"display_crowd_rating", [](Performer& p) { return p.mCrowd.GetDisplayValue(); }},
    {"set_crowd_rating_active", &Performer::SetCrowdMeterActive},
    {"set_crowd_rating", [](Performer& p, Args args) { p.mCrowd.SetValue(args.Float(0)); }},
    {"was_never_bad", &Performer::CrowdWasNeverBad},

    // Statistics
    {"finalize_stats", &Performer::FinalizeStats},
    {"stats_finalized", &Stat<&Stats::mFinalized>},
    {"send_remote_stats", [](Performer& p, Args args) { p.SendRemoteStats(args.Obj<RovuUser>(0)); }},
    {"failed_deploy", &Stat<&Stats::mFailedDeploy>},
    {"deploy_count", &Stat<&Stats::mDeployCount>},
    {"saved_count", &Stat<&Stats::mSavedCount>},
    {"fill_hit_count", &Stat<&Stats::mFillHitCount>},
    {"strummed_down", &Stat<&Stats::mStrummedDown>},
    {"strummed_up", &Stat<&Stats::mStrummedUp>},
    {"solo_percentage", &Stat<&Stats::mSoloPercentage>},
    {"perfect_solo_with_solo_buttons", &Stat<&Stats::mPerfectSoloWithSoloButtons>},
    {"get_singer_count", [](Performer& p) { return p.mStats.GetSingerCount(); }},
    {"get_singer_ranked_percentage",
     [](Performer& p, Args args) { return p.mStats.GetSingerRankedPercentage(args.Int(0), args.Int(1)); }},
    {"get_singer_ranked_part",
     [](Performer& p, Args args) { return p.mStats.GetSingerRankedPart(args.Int(0), args.Int(1)); }},
    {"get_vocal_part_percentage",
     [](Performer& p, Args args) { return p.mStats.GetVocalPartPercentage(args.Int(0)); }},
    {"get_double_harmony_hit", &Stat<&Stats::mDoubleHarmonyHit>},
    {"get_double_harmony_total", &Stat<&Stats::mDoubleHarmonyTotal>},
    {"get_triple_harmony_hit", &Stat<&Stats::mTripleHarmonyHit>},
    {"get_triple_harmony_total", &Stat<&Stats::mTripleHarmonyTotal>},
    {"get_song_num_vocal_parts", &Performer::GetSongNumVocalParts},

    // From the machine of the performer's user
    {"remote_update_score", &Performer::UpdateScore},
    {"remote_update_crowd",
     [](Performer& p, Args args) { p.RemoteUpdateCrowd(std::clamp(args.Float(0), -1.0f, 1.0f)); }},
    {"remote_streak", &Performer::SetRemoteStreak},
    {"remote_finished_song", &Performer::RemoteFinishedSong},
};
const Properties<Performer> Performer::kProperties;

Performer::Performer(RovuUser* user, Ruza* band)
    : mCrowd(user, user ? user->GetDifficulty() : TheGameConfig->GetAverageDifficulty()), mBand(band) {}

void Performer::Restart() {
    mScore = 0;
    mPollMs = mProgressMs = 0;
    mReachedEnd = mFinished = mLost = mGameOverReported = false;
    mStats = Stats();
    mCrowd.Reset();
    ++mRestarts;
}

void Performer::Poll(float ms, const SongPos& position) {
    mCrowd.Poll(GetFractionComplete());
    if (TheGameMode->Has("end_with_song")) {
        if (!mFinished && !mLost && ms > TheSongDB->GetSongDurationMs()) {
            mReachedEnd = true;
            WinGame(0);
        }
        CheckGameWon();
    }
    mPollMs = ms;
    if (!mLost) mProgressMs = ms;
    mSongPos = position;
}

// ---- Score

void Performer::AddPoints(float points, bool multiplied, bool individual, bool) {
    const int multiplier = multiplied ? GetMultiplier(individual) : 1;
    mScore += static_cast<double>(std::max(points, 0.0f)) * multiplier;
}

int Performer::GetMultiplier(bool) const { return mMultiplierActive ? mBand->EnergyMultiplier() : 1; }

Symbol Performer::GetStarRating() const { return TheScoring->GetStarRating(GetNumStars()); }

// ---- Streaks

void Performer::BuildStreak() {
    if (IsNet()) return;
    mStats.Streak();
    SendStreak();
}

void Performer::EndStreak() {
    if (IsNet()) return;
    mStats.EndStreak();
    SendStreak();
}

void Performer::SendStreak() {
    if (mSendStreak) Offer(Message("send_streak"));
}

Symbol Performer::GetStreakType() const {
    static const Symbol sDefault("default");
    return sDefault;
}

float Performer::GetPartialStreakFraction() const {
    return TheScoring->GetPartialStreakFraction(GetCurrentStreak(), GetStreakType());
}

int Performer::GetNotesPerStreak() const { return TheScoring->GetNotesPerMultiplier(GetStreakType()); }

// ---- The crowd

bool Performer::IsInCrowdWarning() const { return mCrowd.IsInWarning() && !TheGameConfig->IsMultiplayerVs(); }
int Performer::GetCrowdBoost() const { return mBand->EnergyCrowdBoost(); }

// ---- The song and its end

float Performer::GetFractionComplete() const {
    const float duration = TheSongDB->GetSongDurationMs();
    return duration > 0 ? std::min(mProgressMs / duration, 1.0f) : 0;
}

int Performer::GetPercentComplete() const {
    return mReachedEnd && !mLost ? 100 : std::min(static_cast<int>(100 * GetFractionComplete()), 99);
}

void Performer::WinGame(int stars) {
    if (stars > 0) {
        mBand->ForceStars(stars);
        if (!IsNet()) {
            mFinished = true;
            for (Player* player : mBand->GetActivePlayers()) player->mFinished = true;
        }
        TrulyWinGame();
    }
    if (IsNet()) return;
    mFinished = true;
    Offer(Message("send_finished_song"));
}

void Performer::CheckGameWon() {
    const auto& players = TheGame->GetActivePlayers();
    if (mFinished &&
        std::all_of(players.begin(), players.end(), [](const Player* p) { return p->mFinished; }))
        TrulyWinGame();
}

void Performer::TrulyWinGame() {
    if (mGameOverReported || !TheGameConfig->CanEndGame()) return;
    ThePlayScreen->SetGameOver(true);
    mGameOverReported = true;
}

bool Performer::LoseGame() {
    if (mGameOverReported || !TheGameConfig->CanEndGame() || !TheGameMode->Has("can_lose")) return false;
    mCrowd.SetActive(false);
    ThePlayScreen->SetGameOver(false);
    TheSetlist->SetAttemptedChapter();
    SetLost();
    return true;
}

void Performer::SetLost() { mLost = mGameOverReported = true; }

// ---- What other machines tell

int Performer::RemotePoints(int points) {
    constexpr int kMost = 10'000'000; // of a song; a band adds up those of a whole set
    return std::clamp(points, 0, kMost);
}

void Performer::UpdateScore(int score) {
    if (IsNet()) mScore = RemotePoints(score);
}

void Performer::SetRemoteStreak(int streak) {
    constexpr int kLongestStreak = 100'000; // no song has as many notes
    if (IsNet()) mStats.FollowStreak(std::clamp(streak, 0, kLongestStreak));
}

void Performer::RemoteFinishedSong(int score) {
    UpdateScore(score);
    mFinished = true;
}

void Performer::SetStats(int score, const Stats& stats) {
    if (!IsNet()) return;
    mStats = stats;
    mStats.SetFinalized(true);
    UpdateScore(score);
}

// ---- Statistics

void Performer::FinalizeStats() {
    mStats.mNotesHitFraction = GetNotesHitFraction();
    mStats.SetFinalized(true);
}

void Performer::SendRemoteStats(const RovuUser* user) const {
    if (user) TheSession->SendStats(*user, GetScore(), mStats);
}

bool Performer::GetHitAllDoubleHarmonies() const {
    return mStats.mDoubleHarmonyHit > 0 && mStats.mDoubleHarmonyHit == mStats.mDoubleHarmonyTotal;
}

bool Performer::GetHitAllTripleHarmonies() const {
    return mStats.mTripleHarmonyHit > 0 && mStats.mTripleHarmonyHit == mStats.mTripleHarmonyTotal;
}

int Performer::GetSongNumVocalParts() const { return TheSongDB->GetVocalNoteListCount(); }

#include "game/RovuPerformer.h"

#include "game/GameHost.h"
#include "game/Player.h"
#include "game/Ruza.h"

#include <algorithm>

const Messages<RovuPerformer> RovuPerformer::kMessages = {
    {"num_stars", &RovuPerformer::GetNumStars},
    {"star_rating", &RovuPerformer::GetStarRating},
};
const Properties<RovuPerformer> RovuPerformer::kProperties;

RovuPerformer::RovuPerformer(Ruza* band)
    : Performer(nullptr, band), mCrowdWeights(ScoringBlock("crowd", "weights")) {
    mCrowd.SetLoseLevel(ScoringBlock("crowd").FindFloat("multiplayer_lose_level"));
}

void RovuPerformer::Poll(float ms, const SongPos& position) {
    Performer::Poll(ms, position);
    SetCrowdMeter();
}

bool RovuPerformer::IsNet() const {
    const auto& players = mBand->GetActivePlayers();
    return std::any_of(players.begin(), players.end(), [](const Player* player) { return player->IsNet(); });
}

// ---- Score

int RovuPerformer::ComputePoints() const {
    int score = 0;
    for (const Player* player : mBand->GetActivePlayers()) score += player->GetScore();
    return score;
}

int RovuPerformer::GetAccumulatedScore() const { return GetScore() + mBand->GetAccumulatedScore(); }

int RovuPerformer::CodaScore() const {
    int score = 0;
    for (const Player* player : mBand->GetActivePlayers()) score += player->CodaScore();
    return score;
}

void RovuPerformer::ForceScore(int score) {
    for (Player* player : mBand->GetActivePlayers()) {
        player->ForceScore(score);
        score = 0;
    }
}

// ---- Stars

RovuPerformer::ScoreData RovuPerformer::ComputeScoreData() const {
    ScoreData data;
    for (const Player* player : mBand->GetActivePlayers()) {
        const float share = player->GetShareOfSong(); // nobody asks more of the band
        if (player->GetTrackType() == kTrackNone || share == 0) continue;
        data.mBase += static_cast<int>(share * static_cast<float>(player->GetBaseMaxPoints()));
        data.mBonus += static_cast<int>(share * static_cast<float>(player->GetBaseBonusPoints()));
        data.mInstruments |= 1 << player->GetTrackType();
    }
    return data;
}

int RovuPerformer::GetNumStars() const { return static_cast<int>(GetNumStarsFloat(true)); }

float RovuPerformer::GetNumStarsFloat(bool gated) const {
    const ScoreData data = ComputeScoreData();
    return TheScoring->GetNumStarsFloat(GetScore(), data.mInstruments, data.mBase, data.mBonus, gated);
}

void RovuPerformer::GetNumStarsFloatStore(bool) {
    ComputeScoreDataStore();
    TheScoring->GetNumStarsFloatStore(mCachedData.mInstruments, mStars);
}

float RovuPerformer::GetNumStarsFloatFast(bool gated) const {
    return Scoring::GetNumStarsFloatFast(GetScore(), mCachedData.mBase, mCachedData.mBonus, gated, mStars);
}

float RovuPerformer::GetTotalStars() const { return mBand->GetTotalStars() + GetNumStarsFloat(false); }

int RovuPerformer::GetScoreForStars(int stars) const {
    const ScoreData data = ComputeScoreData();
    return TheScoring->GetScoreForStars(stars, data.mInstruments, data.mBase);
}

// ---- Streaks and notes

Symbol RovuPerformer::GetStreakType() const {
    static const Symbol sMulti("multi");
    return sMulti;
}

float RovuPerformer::GetNotesHitFraction() const {
    int hits = 0, notes = 0;
    for (const Player* player : mBand->GetActivePlayers()) {
        hits += player->GetTotalHits();
        notes += player->GetNumNotes();
    }
    return notes ? static_cast<float>(hits) / static_cast<float>(notes) : 0;
}

// ---- The crowd

// The first weight goes to the weakest player, whoever that is. Players who have left the band count no more.
float RovuPerformer::WeightedCrowdLevel() const {
    std::vector<const Player*> players;
    for (const Player* player : mBand->GetActivePlayers())
        if (player->GetEnabledState() != kPlayerDisconnected) players.push_back(player);
    if (std::all_of(players.begin(), players.end(),
                    [](const Player* player) { return player->GetEnabledState() == kPlayerFailed; }))
        return 0;
    std::vector<float> ratings;
    for (const Player* player : players) ratings.push_back(player->GetCrowdRating());
    std::sort(ratings.begin(), ratings.end());

    const DataArray* entry = mCrowdWeights.FindArray(static_cast<int>(players.size()));
    const DataArray* weights = entry ? entry->Array(1) : nullptr;
    float level = 0;
    for (size_t i = 0; weights && i < ratings.size(); ++i)
        level += ratings[i] * weights->Float(static_cast<int>(i));
    return level;
}

void RovuPerformer::SetCrowdMeter() {
    mCrowd.SetValue(WeightedCrowdLevel());
    if ((!TheSetlist->IsNoFailActive() && mCrowd.IsBelowLoseLevel()) || AllPlayersDisconnected()) Lose();
}

void RovuPerformer::Lose() {
    if (!LoseGame()) return;
    for (Player* player : mBand->GetActivePlayers()) player->SetLost();
}

bool RovuPerformer::AllPlayersDisconnected() const {
    const auto& players = mBand->GetActivePlayers();
    return std::all_of(players.begin(), players.end(),
                       [](const Player* player) { return player->GetEnabledState() == kPlayerDisconnected; });
}

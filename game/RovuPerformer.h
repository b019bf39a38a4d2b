#pragma once
// The performer of a band as a whole. Its score is its players' together, its stars follow from what all
// their parts are worth, and its crowd is a blend of theirs that counts the weakest most; when that falls too
// low, the band has lost.

#include "game/Performer.h"
#include "game/Scoring.h"

class RovuPerformer : public Performer {
    OBJECT_MIXIN(RovuPerformer, "RovuPerformer", Performer);

public:
    explicit RovuPerformer(Ruza* band);

    void Poll(float ms, const SongPos& position) override; // after the players
    bool IsNet() const override;                           // some player is

    int GetScore() const override { return ComputePoints(); }
    int GetAccumulatedScore() const override;
    int CodaScore() const override;
    void ForceScore(int score) override;    // the first player gets it all
    int GetGhostScore() const { return 0; } // no band plays against a recorded one

    int GetNumStars() const override;
    float GetNumStarsFloat(bool gated) const override;
    void GetNumStarsFloatStore(bool gated) override;
    float GetNumStarsFloatFast(bool gated) const override;
    float GetTotalStars() const override;
    int GetScoreForStars(int stars) const override;

    float GetNotesHitFraction() const override;
    Symbol GetStreakType() const override;

    float WeightedCrowdLevel() const;
    void Lose();
    bool AllPlayersDisconnected() const;

private:
    struct ScoreData {
        int mBase = 0;
        int mBonus = 0;
        int mInstruments = 0; // a bit a track type
    };
    int ComputePoints() const;
    ScoreData ComputeScoreData() const;
    void ComputeScoreDataStore() { mCachedData = ComputeScoreData(); }
    void SetCrowdMeter();

    const DataArray& mCrowdWeights; // (players (weight ...)) ...
    ScoreData mCachedData;
    StarCache mStars;
};

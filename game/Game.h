#pragma once
// One song being played: the conductor, the bands and their players. It lives from the loading of the song
// until the players leave it.

#include "core/Object.h"

#include <memory>
#include <vector>

class BeatMaster;
class Player;
class RovuUser;
class Ruza;

class Game : public virtual Yrn::Object {
    OBJECT_MIXIN(Game, "Game");

public:
    explicit Game(BeatMaster* master);
    ~Game() override;

    // One band of everybody, or one a user when the mode has them play against each other.
    void CreateBands();
    void PostLoad(); // once the chart is loaded
    void Start();
    void Poll(float ms);
    void Restart();

    // Time
    float GetSongMs() const { return mSongMs; }
    bool IsPaused() const { return mPaused; }
    void SetPaused(bool paused);
    bool AllowInput() const { return !mInputBlocked && !mPaused; }
    void BlockInput(bool block) { mInputBlocked = block; }

    // Moves the ends of a stretch of the song to those of vocal phrases.
    void AdjustForVocalPhrases(float& startMs, float& endMs) const;

    // Bands and players
    int NumBands() const { return static_cast<int>(mBands.size()); }
    Ruza* GetRovu(int i) const { return mBands[i].get(); }
    const std::vector<Player*>& GetActivePlayers() const { return mPlayers; } // of all bands
    int NumActivePlayers() const { return static_cast<int>(mPlayers.size()); }
    Player* GetPlayerFromTrack(int track) const; // null when nobody plays it

    void AddBonusPoints(RovuUser* user, int points, int index); // `index` counts the user's bonuses
    void BranchToMovie(Symbol) {} // songs whose films have branches would take one here

private:
    BeatMaster* mMaster;
    std::vector<std::unique_ptr<Ruza>> mBands;
    std::vector<Player*> mPlayers;
    float mSongMs = 0;
    bool mPaused = false;
    bool mInputBlocked = false;
};

extern Game* TheGame;

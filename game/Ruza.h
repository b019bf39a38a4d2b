#pragma once
// A band: the players that score together. It makes a player for each of its users, polls them every frame,
// keeps the multiplier that deployed band energy raises, lets a deploying player save those who failed, and
// judges the song's big ending (the coda). Scripts know it as "rovu_0" and so on.

#include "core/Object.h"
#include "core/Task.h"
#include "game/CommonPhraseCapturer.h"

#include <memory>
#include <vector>

class BeatMaster;
class Player;
class RovuPerformer;
class RovuUser;

class Ruza : public virtual Yrn::Object {
    OBJECT_MIXIN(Ruza, "Ruza");

public:
    // All users who take part, or the given one alone where every user is a band.
    Ruza(bool separate, int index, RovuUser* user, BeatMaster* conductor);
    ~Ruza() override;

    void Poll(float ms, const SongPos& position);
    void Restart();
    void Jump(float ms, bool matcherToo);

    // Who plays
    RovuPerformer* MainPerformer() const { return mPerformer.get(); }
    const std::vector<Player*>& GetActivePlayers() const { return mActivePlayers; }
    Player* GetActivePlayer(int i) const; // null beyond the last
    int NumActivePlayers() const { return static_cast<int>(mActivePlayers.size()); }
    bool HasPlayer(const Player* player) const;
    int GetInstrumentBitfield() const; // a bit a track type
    CommonPhraseCapturer& GetCapturer() { return mCapturer; }

    // Band energy: its multiplier grows with the number of players who deploy at once.
    int EnergyMultiplier() const { return mMultiplier; }
    int EnergyCrowdBoost() const;
    int GetMaxMultiplier() const { return mMaxMultiplier; }
    float GetLongestMultiplierMs() const { return mLongestMultiplierMs; }
    void UpdateBonusLevel(float ms); // somebody may have begun or stopped
    void SetMultiplierActive(bool active);
    bool AnyoneDisabled() const; // failed
    bool AnyoneSaveable() const;
    int SaveableSlots() const;            // a bit each
    int DeployRovuEnergy(RovuUser* user); // saves all who can be; answers how many

    // The coda's bonus is paid when everybody hit their last gems. It is blown for all by the first who does
    // not. Local: what happens at every machine, once a player's own has decided, which it does only once.
    void DealWithCodaGem(Player* player, bool hit, bool last);
    void BlowCoda(Player* player);
    void LocalBlowCoda(Player* player);
    void FinishedCoda(Player* player);
    void LocalFinishedCoda(Player* player);
    void EndCoda(const SongPos& position); // with the song: who has not finished it by now has blown it

    // After the song, the results of each player come from that player's own machine, once the coda is
    // decided. Answers whether all have come; until then, to be asked in every frame.
    bool SettleResults(const SongPos& position);

    // The rest
    int GetLongestStreak() const;
    void SetCrowdMeterActive(bool active);
    void ForceStars(int stars);
    // From the setlist's earlier songs
    int GetAccumulatedScore() const { return mAccumulatedScore; }
    void SetAccumulatedScore(int score) { mAccumulatedScore = score; }
    float GetTotalStars() const { return mTotalStars; }
    void SetTotalStars(float stars) { mTotalStars = stars; }
    void SetLongestStreak(int streak) { mLongestStreak = streak; }

private:
    enum CodaState { kCodaOpen, kCodaWon, kCodaBlown };

    std::unique_ptr<Player> NewPlayer(BeatMaster* conductor, RovuUser* user);
    void NamePlayer(Player& player, RovuUser& user) const;

    void ShowRescueHelp() const;
    void CheckCoda(const SongPos& position); // pays the bonus, once all have decided
    bool HasCodaBegun(const SongPos& position) const;
    bool IsEndOfCoda(int tick) const;
    bool EveryoneFinishedCoda() const;
    void WinCoda();
    void ReopenCoda();
    void TellScreen(Symbol message) const;

    CommonPhraseCapturer mCapturer;
    std::unique_ptr<RovuPerformer> mPerformer;
    std::vector<std::unique_ptr<Player>> mPlayers;
    std::vector<Player*> mActivePlayers; // the same

    const DataArray& mBonuses;
    int mBonusLevel = 0; // players deploying
    int mMultiplier = 1;
    int mMaxMultiplier = 1;
    float mLongestMultiplierMs = 0;
    float mDeployStartMs = 0;
    bool mMultiplierActive = true;

    bool mCodaDone = false;
    CodaState mCodaState = kCodaOpen;
    bool mResultsSent = false;

    int mAccumulatedScore = 0;
    float mTotalStars = 0;
    int mLongestStreak = 0;
};

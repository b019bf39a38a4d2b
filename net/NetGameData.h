#pragma once
// What the session must know of the game: how many may play, whom the host lets in, who won, and what begins
// anew with the session.

#include "core/Object.h"

#include <vector>

class BinStream;
class User;

// One player's result of a duel, for the leaderboard that it counts for.
struct UserStat {
    User* mUser;
    int mSlot;
    int mWon;
    unsigned mLeaderboard;
};

class NetGameData {
public:
    virtual ~NetGameData() = default;
    virtual void Reset() = 0;
    virtual int GetNumPlayersAllowed() const = 0;
    virtual bool IsLocalNetwork() const = 0; // the mode is played at one machine
    virtual void GetEndGameStats(std::vector<UserStat>& stats) const = 0;
    virtual int PublicID() const = 0;
    // What a joiner declares: for all users of this console, or for one who is added.
    virtual void AuthenticationData(BinStream& stream, const User* user) const = 0;
    // Whether the host lets `joining` users in who declare this. The custom error says why not.
    virtual bool AuthenticateJoin(BinStream& stream, int joining, int& customError) const = 0;
};

class RovuNetGameData : public NetGameData, public Yrn::Object {
    OBJECT_MIXIN(RovuNetGameData, "RovuNetGameData");

public:
    enum JoinError { kJoiningForbidden = 0, kPrivate = 2, kNoRoomForInstrument = 4 };

    RovuNetGameData(); // becomes the session's
    ~RovuNetGameData() override;

    void Reset() override;
    int GetNumPlayersAllowed() const override;
    bool IsLocalNetwork() const override;
    bool IsRanked() const;
    void GetEndGameStats(std::vector<UserStat>& stats) const override;
    int PublicID() const override;
    void AuthenticationData(BinStream& stream, const User* user) const override;
    bool AuthenticateJoin(BinStream& stream, int joining, int& customError) const override;

    User* WinningUser() const; // of a duel; null for a tie
    unsigned LeaderboardID() const;
    void DefaultRankedMatch(bool localLoses); // a result that doesn't depend on play

private:
    void OnRemovingRemoteUser();
};

#pragma once
// What a game that is played asks of the session.

#include "game/GameHost.h"

class PlaySession : public SessionHost {
public:
    PlaySession() { TheSession.Provide(this); }
    ~PlaySession() override { TheSession.Provide(nullptr); }

    bool IsLocal() const override;
    bool IsInGame() const override;
    bool HasUser(const User* user) const override;
    RovuUser* GetLeaderUser() const override;
    void SetInvitesAllowed(bool allowed) override;
    bool EndGame(int result) override;
    void SetUserTrackType(RovuUser* remote, Symbol track) override;
    void SetUserDifficulty(RovuUser* remote, Symbol difficulty) override;
    void ReassignUserTrackType(RovuUser* user, TrackType track) override;
    void SendDuelTracks() override;
    MsgSource* GetSource() const override;

    void SendGameplay(User* to, const RovuUser& player, bool reliable, int opcode, int a, int b,
                      int c) override;
    void SendSongsToLeader(const std::vector<Symbol>& own) override;
    void SendSharedSongs(const std::vector<Symbol>& shared) override;
    void UpdateUserData(User* user, unsigned groups) override;
    void SendStats(const RovuUser& player, int score, const Stats& stats) override;
};

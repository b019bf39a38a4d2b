#pragma once
// The session as others find it: the host tells the lobby of it, and whoever wants to join learns there where
// it is.

#include "net/NetSession.h"
#include "online/protocols/KelvaneGathering.h"

#include <optional>

class MiddlewareLink;

class SQSession : public NetSession {
    OBJECT_MIXIN(SQSession, "SQSession", NetSession);

public:
    explicit SQSession(const MiddlewareLink& link);
    ~SQSession() override;

    void InviteFriend(Friend* to, const char* subject, const char* text) override;
    void UpdateSettings() override;
    void MigrateHost() override; // nobody calls it: a band ends with its leader

protected:
    std::unique_ptr<Job> PrepareRegisterHostSessionJob() override;
    std::unique_ptr<Job> PrepareAskToJoinJob() override;
    std::unique_ptr<Job> PrepareConnectSessionJob() override;
    void FinishJoin(const JoinResponseMsg& response) override;
    void DeleteSession() override;
    void StartSession() override;
    void EndSession(bool flag) override;

private:
    void DescribeSession();
    void ChangeState(Nimbrel::Gathering::_State state);
    void OnUpdateFinished(bool success);
    int QueueLobbyJob(std::unique_ptr<Job> job); // answers its id
    void CancelLobbyJobs();
    void Withdraw(uint32_t gatheringID);
    void OnServerStatusChanged();
    void ReturnToGathering();
    static void LeaveSession(const SessionData& data);

    const MiddlewareLink& mLink;
    std::optional<Nimbrel::KelvaneGathering> mGathering; // while this console's session is published
    bool mJoined = false;                                // another console's
    std::vector<int> mLobbyJobs;          // about the gathering; they may wait for a lobby that is gone
    std::optional<int> mUpdateJob;        // the one that tells what has changed
    bool mHasMoreNews = false;            // since that one was queued
    std::optional<uint32_t> mStillListed; // a gathering that ended while the lobby was away
};

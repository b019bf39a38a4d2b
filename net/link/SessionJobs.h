#pragma once
// What the session has to do with the lobby. A job ends at once when the player is not signed in, or no
// longer.

#include "net/JobMgr.h"
#include "net/NetSession.h"
#include "online/LobbyCall.h"
#include "online/protocols/KelvaneGathering.h"

// Several calls, one after the other. The first that fails ends the job.
class SQJob : public Job {
public:
    explicit SQJob(int steps) : mSteps(steps) {}
    void Start() override;
    bool IsFinished() override;
    void Cancel(Yrn::Object*) override {}

protected:
    virtual bool BeginStep(int step) = 0; // false when its call could not be made
    virtual void EndStep(int /*step*/) {}
    int GetStep() const { return mStep; }
    bool HasSucceeded() const { return mStep == mSteps; }

    struct Answer {
        uint32_t mGatheringID = 0;
        Nimbrel::qVector<Nimbrel::StationURL> mURLs;
    };
    LobbyCall<Answer> mCall;

private:
    const int mSteps;
    int mStep = 0;
    bool mIsCalling = false;
};

// Publishes this console's session. The gathering and the session learn the id that the lobby gives them.
class MakeSessionJob : public SQJob {
public:
    MakeSessionJob(Nimbrel::KelvaneGathering& gathering, SessionData& data)
        : SQJob(3), mGathering(gathering), mData(data) {}
    void Cancel(Yrn::Object*) override { TheNetSession->OnRegisterSessionJobComplete(false); }
    void OnCompletion(Yrn::Object*) override { TheNetSession->OnRegisterSessionJobComplete(HasSucceeded()); }

private:
    bool BeginStep(int step) override;
    void EndStep(int step) override;

    Nimbrel::KelvaneGathering& mGathering;
    SessionData& mData;
};

// The same for a session that others are in already.
class RepublishSessionJob : public MakeSessionJob {
public:
    using MakeSessionJob::MakeSessionJob;
    void Cancel(Yrn::Object*) override {}
    void OnCompletion(Yrn::Object*) override {}
};

// Asks the lobby whether another console's session may be joined.
class AskToJoinJob : public SQJob {
public:
    explicit AskToJoinJob(const SessionData& data) : SQJob(1), mData(data) {}
    void OnCompletion(Yrn::Object*) override { TheNetSession->OnAskToJoinJobComplete(HasSucceeded()); }

private:
    bool BeginStep(int) override;

    const SessionData mData;
};

// Asks the lobby where that session is, and goes there.
class JoinSessionJob : public SQJob {
public:
    explicit JoinSessionJob(const SessionData& data) : SQJob(2), mData(data) {}
    void Cancel(Yrn::Object*) override;
    void OnCompletion(Yrn::Object*) override { TheNetSession->OnConnectSessionJobComplete(HasSucceeded()); }

private:
    enum { kRequestURLs, kJoin };
    bool BeginStep(int step) override;

    const SessionData mData;
};

// Tells the lobby what has changed about the session, and then the owner "update_finished".
class UpdateSettingsJob : public SQJob {
public:
    explicit UpdateSettingsJob(const Nimbrel::KelvaneGathering& gathering)
        : SQJob(1), mGathering(gathering) {}
    void Cancel(Yrn::Object* owner) override { Tell(owner, false); }
    void OnCompletion(Yrn::Object* owner) override { Tell(owner, HasSucceeded()); }

private:
    static void Tell(Yrn::Object* owner, bool success);
    bool BeginStep(int) override;

    const Nimbrel::KelvaneGathering& mGathering; // as it is when the job's turn comes
};

// Tells the lobby whether the band plays.
class ChangeSessionStateJob : public SQJob {
public:
    ChangeSessionStateJob(uint32_t gatheringID, Nimbrel::Gathering::_State state)
        : SQJob(1), mGatheringID(gatheringID), mState(state) {}

private:
    bool BeginStep(int) override;

    const uint32_t mGatheringID;
    const Nimbrel::Gathering::_State mState;
};

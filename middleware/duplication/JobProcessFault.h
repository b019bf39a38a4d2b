#pragma once

// A station has failed: finds a new master for everything that it had, object by object, or drops what cannot
// do without it. All stations that are left do the same.

#include "middleware/duplication/PromotionReferee.h"
#include "middleware/runtime/Job.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

class Station;

class JobProcessFault : public Job {
public:
    static void Start(DOHandle faultyStation);
    explicit JobProcessFault(DOHandle faultyStation);

    // When set, a station that loses another of a lower number gives up all others, too: they are on that
    // one's side.
    static inline bool s_bTreatFaultAsPartial = false;

protected:
    void Execute() override;
    void SetDefaultPostExecutionState() override {}

private:
    // One object that is being recovered.
    struct Recovery {
        enum State { kBegins, kElects, kIsElected, kConfirms, kDeclines, kOver };

        DOHandle mObject;
        State mState = kBegins;
        PromotionReferee::Election mElection;
        Ref<RMCContext> mCall;
        Time mRetry; // not before
    };

    bool ShouldStop() const;
    bool BeginNextPhase();
    void Begin(DuplicatedObject& object);
    void SignalPartialFault() const;

    // ---- The steps of a recovery
    void Work(Recovery& recovery);
    void Elect(Recovery& recovery, DuplicatedObject& object);
    void PollElection(Recovery& recovery);
    void Complete(Recovery& recovery, DuplicatedObject& object);
    void PollConfirmation(Recovery& recovery);

    const DOHandle mFaultyStation;
    const Ref<SystemComponent> mFaultState;
    const SystemComponent::Use mFaultUse;
    qList<Recovery> mRecoveries;
};

} // namespace Nimbrel

#pragma once

// Makes the duplication spaces of a station match in time: every so often, and when an object arrives, goes
// or gets another master. It also sends away the duplicas that nothing here needs.

#include "middleware/duplication/DuplicationSpace.h"
#include "middleware/runtime/Job.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

// A match that waits for its turn, so that it does not run in the middle of an operation on an object.
class MatchOperation : public Operation {
public:
    enum _MatchType {
        kRelevance, // of all duplicas; the others need a space
        kSingleObject,
        kAcrossPublishers,
        kAcrossSubscribers,
        kAcrossCells,
        kAcrossPS,
    };

    static void Queue(DuplicationSpace* space, _MatchType type, DOHandle object, int32_t delay = 0);

    uint32_t GetType() const override { return DOOperation::kMatch; }

private:
    MatchOperation(DuplicationSpace* space, _MatchType type, DOHandle object);
    void Execute();

    DuplicationSpace* const mSpace;
    const _MatchType mType;
    const DOHandle mObject;
};

class DuplicationSpaceTable : public PseudoSingleton<DuplicationSpaceTable> {
public:
    ~DuplicationSpaceTable() { Stop(); }

    void Start();
    void Stop();

    void CheckRelevance();
    void OperationEndMatchTrigger(const DOOperation& operation);

    // Those of the relevance check.
    static MatchOperationTriggers& GetGlobalTriggers();

private:
    void CheckPeriodicMatch();
    void QueueRelevanceCheck();
    static bool MayStay(RootDO& duplica);

    Ref<Job> mPeriodicJob; // null: not started
    bool mCheckIsQueued = false;
    SmoothedAverage mCheckTime;
};

class DupSpaceExtension : public SystemComponent, private OperationCallback {
public:
    DupSpaceExtension() : SystemComponent("DupSpace extension"), OperationCallback(500) {}

protected:
    bool BeginInitialization() override;
    bool BeginTermination() override;

private:
    void CallMethod(Operation& operation) override {
        mSpaces.OperationEndMatchTrigger(static_cast<DOOperation&>(operation));
    }

    DuplicationSpaceTable mSpaces;
};

} // namespace Nimbrel

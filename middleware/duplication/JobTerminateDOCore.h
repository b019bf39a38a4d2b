#pragma once

// Takes this station out of its session in good order: what it masters goes to others or is deleted, the
// session itself last but one, and the stations last.

#include "middleware/duplication/DOCallContext.h"
#include "middleware/runtime/Job.h"

#include <functional>

namespace Nimbrel {

class DuplicatedObject;

class JobTerminateDOCore : public StepSequenceJob {
public:
    JobTerminateDOCore();

    static inline uint32_t s_uiMaximumStepDuration =
        30'000; // milliseconds, and then the core is corrupted; 0: any

private:
    // ---- The steps
    void WaitUntilReadyToTerminate();
    void SyncTermination();
    void SetTerminatingState();
    void ClearUserDOs();
    void SetStationLeavingFlag();
    void ClearOtherCoreDOs();
    void ClearWellKnownDOs();
    void HandOverSession();
    void TerminateStationManager();
    void ClearOwnStations();
    void ClearSession();
    void ClearAllStations();
    void ReportDOCoreCorruption();

    void CheckExceptions() override;
    using Filter = std::function<bool(const DuplicatedObject& object)>;
    void ClearSubset(const Filter& filter, bool waitUntilGone, void (JobTerminateDOCore::*next)());

    Ref<RMCContext> mSyncCall;
    bool mMayTerminate = false;
    bool mIsCorrupted = false;
};

} // namespace Nimbrel

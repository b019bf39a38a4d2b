#pragma once

// A station has gone, and may have left the well-known port free: tries for five seconds to take it over.

#include "middleware/runtime/Job.h"

namespace Nimbrel {

class JobListenOnWellKnown : public Job {
public:
    static void Activate();

protected:
    void Execute() override;
    bool SkipWaitDelayAtTermination() const override { return true; }

private:
    int mAttemptsLeft = 10;
};

} // namespace Nimbrel

#pragma once

// The jobs by which a station's connections come and go. The StationManager creates them, and runs one at a
// time for each other station.

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/StationManager.h"

#include <memory>

namespace Nimbrel {

class DOOperation;

class JobChangeConnection : public StepSequenceJob {
public:
    ~JobChangeConnection() override;

    DOHandle GetStation() const { return mStation; }
    virtual bool Connects() const = 0;         // or else it disconnects
    void Supersede() { mIsSuperseded = true; } // a newer job waits for this one

protected:
    explicit JobChangeConnection(DOHandle station) : mStation(station) {}

    void ReportJobCompletion(); // once: the next job may begin
    bool IsSuperseded() const { return mIsSuperseded; }
    bool HasReported() const { return mHasReported; }

private:
    const DOHandle mStation;
    bool mIsSuperseded = false;
    bool mHasReported = false;
};

class JobConnectStation : public JobChangeConnection {
public:
    explicit JobConnectStation(DOHandle station);
    bool Connects() const override { return true; }

    // Work that needs the connection: it runs, in this order, once that stands, and is dropped if it never
    // does.
    void QueueJob(Ref<Job> job);
    void QueueOperation(std::unique_ptr<DOOperation> operation);
};

} // namespace Nimbrel

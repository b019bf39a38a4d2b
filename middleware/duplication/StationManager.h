#pragma once

// Who this station is connected to, and who it wants to be: one connection job at a time for each other
// station, of which the newest wins.

#include "middleware/duplication/DOHandle.h"
#include "middleware/runtime/SystemComponent.h"

namespace Nimbrel {

class JobChangeConnection;
class JobConnectStation;
class Station;

class StationManager : public SystemComponent {
public:
    static StationManager* GetInstance(); // null without a DOCore

    StationManager();
    ~StationManager() override;

    // ---- Connections

    enum Connection { kConnected, kImpossible, kUnderWay };

    // Brings the connection up if there is none yet. Work that has to wait for it goes to the job.
    Connection ConnectStation(DOHandle station);
    Ref<JobConnectStation> GetLatestConnectionJob(DOHandle station) const; // null: none
    void DisconnectStation(Station& station);

    // Meets those that were in the session before this station, or joined it at the same time. Its master
    // introduces them, too, but may fail before it has.
    void ConnectRecordedStations();

    // For the jobs.
    void ProcessCompletedJob(const JobChangeConnection& job);
    void ForgetJobs(); // which hold the manager, and may never complete once the core goes

    // ---- What is known of stations that have no object here

    struct StationURLs {
        StationHandle mStation;
        qVector<StationURL> mURLs;
    };
    void RecordStationURLs(DOHandle station, qVector<StationURL> urls) {
        mRecordedURLs[station] = std::move(urls);
    }
    qVector<StationURL> RetrieveStationURLs(DOHandle station) const;

    // Of all others, for one that joins: their number (2), then StationURLs. Those who are still joining are
    // among them: they cannot know of this one.
    void AddBootstrapStationURLs(Message& message, const Station& joiner) const;
    bool ExtractBootstrapStationURLs(Message& message);

    // Stations that left or failed are never connected again.
    void AddDeadStation(DOHandle station) { mDeadStations.insert(station); }
    bool StationIsDead(DOHandle station) const { return mDeadStations.contains(station); }

    // Through whom this station has joined.
    void SetInitialConnectionPoint(DOHandle station, EndPoint* endPoint);
    void ClearInitialEndPoint() { mInitialEndPoint = nullptr; }
    DOHandle GetInitialStation() const { return mInitialStation; }
    EndPoint* GetInitialEndPoint() const { return mInitialEndPoint.Get(); }

protected:
    void StateTransition(State state) override;

private:
    struct ConnectionJobs {
        Ref<JobChangeConnection> mCurrent;
        Ref<JobChangeConnection> mPending; // runs after it
    };

    void ActivateJob(Ref<JobChangeConnection> job);
    JobChangeConnection* GetLatestJob(DOHandle station) const;
    bool ConnectionIsPossible(DOHandle station) const;

    qMap<DOHandle, qVector<StationURL>> mRecordedURLs;
    qMap<DOHandle, ConnectionJobs> mJobs;
    DOHandle mInitialStation;
    Ref<EndPoint> mInitialEndPoint;
    qSet<DOHandle> mDeadStations;
};

} // namespace Nimbrel

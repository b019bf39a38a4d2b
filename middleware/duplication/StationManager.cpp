#include "middleware/duplication/StationManager.h"

#include "middleware/duplication/DOCore.h"
#include "middleware/duplication/JobConnectStation.h"
#include "middleware/duplication/JobDisconnectStation.h"
#include "middleware/duplication/Station.h"
#include "middleware/runtime/Scheduler.h"

namespace Nimbrel {

StationManager* StationManager::GetInstance() {
    DOCore* core = DOCore::GetInstance();
    return core ? &core->GetStationManager() : nullptr;
}

StationManager::StationManager() : SystemComponent("StationManager") {}
StationManager::~StationManager() = default;

// ---- Connections

StationManager::Connection StationManager::ConnectStation(DOHandle station) {
    const Use use(*this);
    if (!use || !ConnectionIsPossible(station)) return kImpossible;
    if (station == Station::GetLocalStation()) return kConnected;

    const JobChangeConnection* latest = GetLatestJob(station);
    if (latest && latest->Connects()) return kUnderWay;
    const Station* object = Station::Find(station);
    if (!latest && object && object->HoldsMainReference() && object->IsConnected()) return kConnected;
    ActivateJob(MakeRef<JobConnectStation>(station));
    return kUnderWay;
}

void StationManager::ConnectRecordedStations() {
    for (const auto& [station, urls] : mRecordedURLs) ConnectStation(station);
}

bool StationManager::ConnectionIsPossible(DOHandle station) const {
    const Station* object = Station::Find(station);
    return !object || !(object->IsGone() || object->IsFaulty());
}

void StationManager::DisconnectStation(Station& station) {
    const JobChangeConnection* latest = GetLatestJob(station.GetHandle());
    if (!latest || latest->Connects()) ActivateJob(MakeRef<JobDisconnectStation>(station));
}

JobChangeConnection* StationManager::GetLatestJob(DOHandle station) const {
    const auto jobs = mJobs.find(station);
    if (jobs == mJobs.end()) return nullptr;
    const auto& [current, pending] = jobs->second;
    return pending ? pending.Get() : current.Get();
}

Ref<JobConnectStation> StationManager::GetLatestConnectionJob(DOHandle station) const {
    JobChangeConnection* latest = GetLatestJob(station);
    return latest && latest->Connects() ? static_cast<JobConnectStation*>(latest) : nullptr;
}

void StationManager::ActivateJob(Ref<JobChangeConnection> job) {
    ConnectionJobs& jobs = mJobs[job->GetStation()];
    if (!jobs.mCurrent) {
        jobs.mCurrent = job;
        return Scheduler::GetInstance()->Queue(job);
    }
    jobs.mCurrent->Supersede();
    const Ref<JobChangeConnection> dropped = std::exchange(jobs.mPending, job);
    if (dropped) dropped->Drop();
}

void StationManager::ProcessCompletedJob(const JobChangeConnection& job) {
    const auto entry = mJobs.find(job.GetStation());
    if (entry == mJobs.end() || entry->second.mCurrent != &job) return;
    ConnectionJobs& jobs = entry->second;
    const Ref<JobChangeConnection> completed =
        std::exchange(jobs.mCurrent, std::exchange(jobs.mPending, nullptr));
    if (jobs.mCurrent)
        Scheduler::GetInstance()->Queue(jobs.mCurrent);
    else
        mJobs.erase(entry);
}

void StationManager::ForgetJobs() { const auto forgotten = std::exchange(mJobs, {}); }

// ---- What is known of stations that have no object here

qVector<StationURL> StationManager::RetrieveStationURLs(DOHandle station) const {
    const auto urls = mRecordedURLs.find(station);
    return urls != mRecordedURLs.end() ? urls->second : qVector<StationURL>();
}

void StationManager::AddBootstrapStationURLs(Message& message, const Station& joiner) const {
    qVector<StationURLs> stations;
    Station::ForEach([&](const Station& station) {
        if (station.IsAPeer() && &station != &joiner)
            stations.push_back({{station.GetHandle()}, station.GetStationURLs()});
    });
    Put(message, uint16_t(stations.size()));
    for (const StationURLs& station : stations) Put(message, station);
}

bool StationManager::ExtractBootstrapStationURLs(Message& message) {
    qVector<StationURLs> stations;
    for (auto count = message.Extract<uint16_t>(); count > 0; count--) {
        if (!Get(message, stations.emplace_back())) return false;
    }
    for (StationURLs& station : stations) RecordStationURLs(station.mStation, std::move(station.mURLs));
    return !message.HasFailed();
}

void StationManager::SetInitialConnectionPoint(DOHandle station, EndPoint* endPoint) {
    mInitialStation = station;
    mInitialEndPoint = endPoint;
}

// Connections that are being made wait for their station's object, which will not come any more.
void StationManager::StateTransition(State state) {
    if (state != TerminatingInUse) return;
    CallRegister& calls = *CallRegister::GetInstance();
    const auto end = [&](DOHandle station) {
        calls.SignalRelevantFetchContextes(station, DOCallContext::ErrorLocalStationLeaving);
    };
    qVector<DOHandle> stations;
    for (const auto& [station, jobs] : mJobs) {
        if (jobs.mCurrent && jobs.mCurrent->Connects()) stations.push_back(station);
    }
    Station::ForEach([&](const Station& station) {
        if (station.IsOrphan()) stations.push_back(station.GetHandle());
    });
    for (const DOHandle station : stations) end(station);
}

} // namespace Nimbrel

#include "net/JobMgr.h"

#include <algorithm>
#include <utility>

int Job::sNextID = 0;

void JobMgr::StartFirst() {
    if (!mJobs.empty()) mJobs.front()->Start();
}

void JobMgr::QueueJob(std::unique_ptr<Job> job) {
    mJobs.push_back(std::move(job));
    if (mJobs.size() == 1 && !mInCallback) StartFirst();
}

void JobMgr::Poll() {
    if (mJobs.empty() || !mJobs.front()->IsFinished()) return;
    std::unique_ptr<Job> job = std::move(mJobs.front());
    mJobs.pop_front();
    mInCallback = true;
    job->OnCompletion(mOwner);
    job.reset();
    mInCallback = false;
    StartFirst();
}

bool JobMgr::HasJob(int id) const {
    return std::any_of(mJobs.begin(), mJobs.end(), [id](const auto& job) { return job->ID() == id; });
}

void JobMgr::CancelJob(int id) {
    const auto found =
        std::find_if(mJobs.begin(), mJobs.end(), [id](const auto& job) { return job->ID() == id; });
    if (found == mJobs.end()) return;
    const bool wasFirst = found == mJobs.begin();
    const std::unique_ptr<Job> job = std::move(*found);
    mJobs.erase(found);
    const bool inCallback = std::exchange(mInCallback, true);
    job->Cancel(mOwner);
    mInCallback = inCallback;
    if (wasFirst && !mInCallback) StartFirst();
}

void JobMgr::CancelAllJobs() {
    for (const auto& job : std::exchange(mJobs, {})) job->Cancel(mOwner);
}

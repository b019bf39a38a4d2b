#pragma once
// Work of several steps that wait for a server or another console, done one job after the other. The owner
// polls the queue once a frame; a job tells it how it ended.

#include <list>
#include <memory>

namespace Yrn {
class Object;
}

class Job {
public:
    Job() : mID(sNextID++) {}
    virtual ~Job() = default;
    virtual void Start() = 0;
    virtual bool IsFinished() = 0;
    virtual void Cancel(Yrn::Object* owner) = 0;
    virtual void OnCompletion(Yrn::Object* /*owner*/) {}
    int ID() const { return mID; }

private:
    static int sNextID;
    const int mID;
};

class JobMgr {
public:
    explicit JobMgr(Yrn::Object* owner) : mOwner(owner) {}
    ~JobMgr() { CancelAllJobs(); }

    void QueueJob(std::unique_ptr<Job> job); // starts it when it is the only one
    void Poll();                             // ends one job at most, and starts the next
    bool HasJob(int id) const;
    void CancelJob(int id);
    void CancelAllJobs();

private:
    void StartFirst();

    Yrn::Object* mOwner;
    std::list<std::unique_ptr<Job>> mJobs;
    bool mInCallback = false; // a job's last word may queue another: that one starts afterwards
};

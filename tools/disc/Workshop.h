#pragma once
// Keeps what is built from the sources up to date. For each source a receipt tells which files its builder
// read and wrote, and the source is built again only when one of them has changed.
//
// Every build is a process of its own. So they run side by side, and none is coloured by the macros,
// variables or random numbers of another. One that asks for the product of a source which has not had its
// turn ends at once, and starts again when that is there: sources need no order.

#include "core/File.h"
#include "core/HostFolder.h"
#include "tools/disc/Disc.h"

#include <filesystem>
#include <list>
#include <map>
#include <set>
#include <vector>

class Workshop : private FileSource {
public:
    using Path = std::filesystem::path;
    using Files = std::map<std::string, Path>; // by their place in the common tree

    // The sources and their products become the common tree. With another `tool` everything is built again.
    Workshop(const Path& folder, const std::vector<Path>& sources, const Path& tool);
    ~Workshop() override;

    // Builds the builders' sources, those of the first ones first: let them be what takes longest. Files that
    // the caller has read by now count as read by each source. False when one has faults, which are printed.
    bool Build(std::initializer_list<DiscBuilder> builders);

    // The products, and the sources that no builder took.
    const Files& Results() const { return mResults; }

private:
    struct Receipt {
        std::map<std::string, std::string> mRead; // with the stamp that each had
        std::set<std::string> mWritten;
        bool mWhole = false; // the build came to its end
    };
    struct Job {
        enum State { kWaiting, kRunning, kDone, kFailed };
        std::string mSource;
        void (*mBuild)(const std::string& source);
        Receipt mReceipt;
        State mState = kWaiting;
    };

    // Listens to the tree, and has no files of its own.
    File* Open(const char* path, int flags) override;
    bool Stat(const char* path, FileStat& stat) override;
    void List(const char* folder, bool recurse, const Visitor& visit) override;
    void NoteRead(const std::string& path);

    std::string Stamp(const std::string& path) const;
    Receipt LoadReceipt(const std::string& source) const;
    void SaveReceipt(const std::string& source, const Receipt& receipt) const;
    void RemoveLeftovers() const;

    bool Needs(const Job& job, Job::State state) const;
    bool UpToDate(const Job& job) const;
    std::vector<Job*> TakeJobs(const DiscBuilder& builder);
    bool Advance(Job& job);
    [[noreturn]] void Run(const Job& job);
    void AwaitOne();

    const Path mProducts, mReceipts, mTool;
    std::vector<Path> mRoots;
    std::list<HostFolder> mMounts;
    Files mResults;

    std::map<std::string, Job> mJobs; // by product
    std::map<int, Job*> mRunning;     // by process
    Receipt mSeen;                    // by this process
    const Job* mOwnJob = nullptr;     // in the process of a build
};

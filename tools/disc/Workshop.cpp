#include "tools/disc/Workshop.h"

#include "core/FileUtil.h"
#include "tools/disc/Faults.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iomanip>
#include <thread>

namespace fs = std::filesystem;

namespace {

constexpr const char* kToolName = "*tool*"; // among the files of a receipt
constexpr int kHasFaults = 3;               // the status of a build that has said what is wrong

Workshop::Files FilesBelow(const fs::path& folder) {
    Workshop::Files files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) files[entry.path().lexically_relative(folder)] = entry.path();
    return files;
}

// A folder's time changes with the names in it.
std::string HostStamp(const fs::path& path) {
    std::error_code missing;
    const auto time = fs::last_write_time(path, missing);
    return missing ? "-" : std::to_string(time.time_since_epoch().count());
}

} // namespace

Workshop::Workshop(const Path& folder, const std::vector<Path>& sources, const Path& tool)
    : mProducts(folder / "products"), mReceipts(folder / "receipts"), mTool(tool), mRoots{mProducts} {
    fs::create_directories(mProducts);
    mMounts.emplace_back(mProducts.c_str(), true);
    for (const Path& source : sources) {
        mRoots.push_back(source);
        mMounts.emplace_back(source.c_str(), false);
        for (const auto& [name, path] : FilesBelow(source)) mResults[name] = path;
    }
    RemoveLeftovers();
    FileAddSource(this);
}

Workshop::~Workshop() { FileRemoveSource(this); }

// ---- What a build touches

File* Workshop::Open(const char* path, int flags) {
    if (flags & (File::kWrite | File::kAppend))
        mSeen.mWritten.insert(path);
    else
        NoteRead(path);
    return nullptr;
}

bool Workshop::Stat(const char* path, FileStat&) {
    NoteRead(path);
    return false;
}

void Workshop::List(const char* folder, bool, const Visitor&) { NoteRead(folder); }

void Workshop::NoteRead(const std::string& path) {
    if (mSeen.mWritten.contains(path)) return;
    mSeen.mRead.try_emplace(path, Stamp(path));
    const auto maker = mJobs.find(path);
    if (!mOwnJob || maker == mJobs.end() || maker->second.mState == Job::kDone) return;
    SaveReceipt(mOwnJob->mSource, mSeen);
    _exit(EXIT_SUCCESS);
}

// ---- Receipts

std::string Workshop::Stamp(const std::string& path) const {
    if (path == kToolName) return HostStamp(mTool);
    std::string stamp;
    for (const Path& root : mRoots) stamp += HostStamp(root / path) + ',';
    return stamp;
}

Workshop::Receipt Workshop::LoadReceipt(const std::string& source) const {
    Receipt receipt;
    std::ifstream file(mReceipts / source);
    for (std::string kind, path; file >> kind >> std::quoted(path);) {
        if (kind == "read") file >> receipt.mRead[path];
        if (kind == "wrote") receipt.mWritten.insert(path);
        receipt.mWhole = kind == "built";
    }
    return receipt;
}

void Workshop::SaveReceipt(const std::string& source, const Receipt& receipt) const {
    fs::create_directories((mReceipts / source).parent_path());
    std::ofstream file(mReceipts / source);
    for (const auto& [path, stamp] : receipt.mRead)
        file << "read " << std::quoted(path) << ' ' << stamp << '\n';
    for (const std::string& path : receipt.mWritten) file << "wrote " << std::quoted(path) << '\n';
    if (receipt.mWhole) file << "built " << std::quoted(source) << '\n';
}

// What a source that is gone or broken has left must not serve another.
void Workshop::RemoveLeftovers() const {
    Files leftovers = FilesBelow(mProducts);
    for (const auto& [source, path] : mResults) {
        const Receipt receipt = LoadReceipt(source);
        if (!receipt.mWhole) continue;
        for (const std::string& product : receipt.mWritten) leftovers.erase(product);
    }
    for (const auto& [name, path] : leftovers) fs::remove(path);
}

// ---- Building

// Whether it has asked for the product of a job in that state.
bool Workshop::Needs(const Job& job, Job::State state) const {
    return std::ranges::any_of(job.mReceipt.mRead, [&](const auto& read) {
        const auto maker = mJobs.find(read.first);
        return maker != mJobs.end() && maker->second.mState == state;
    });
}

bool Workshop::UpToDate(const Job& job) const {
    const auto unchanged = [&](const auto& read) { return Stamp(read.first) == read.second; };
    const auto there = [&](const std::string& product) { return fs::exists(mProducts / product); };
    return job.mReceipt.mWhole && std::ranges::all_of(job.mReceipt.mRead, unchanged) &&
           std::ranges::all_of(job.mReceipt.mWritten, there);
}

// Whether the job has stopped waiting.
bool Workshop::Advance(Job& job) {
    if (job.mState != Job::kWaiting || Needs(job, Job::kWaiting) || Needs(job, Job::kRunning)) return false;
    if (Needs(job, Job::kFailed) || UpToDate(job)) {
        job.mState = Needs(job, Job::kFailed) ? Job::kFailed : Job::kDone;
        return true;
    }
    if (mRunning.size() >= std::max(std::thread::hardware_concurrency(), 1u)) return false;

    fs::remove(mReceipts / job.mSource);
    for (const std::string& product : job.mReceipt.mWritten) fs::remove(mProducts / product);
    const int process = fork();
    if (process == 0) Run(job);
    job.mState = process < 0 ? Job::kFailed : Job::kRunning;
    if (process < 0)
        std::perror(job.mSource.c_str());
    else
        mRunning[process] = &job;
    return true;
}

void Workshop::Run(const Job& job) {
    mOwnJob = &job;
    NoteRead(kToolName);
    const FaultList faults(job.mSource);
    job.mBuild(job.mSource);
    for (const std::string& line : faults.Lines()) std::fprintf(stderr, "%s\n", line.c_str());
    if (!faults.Lines().empty()) _exit(kHasFaults);
    mSeen.mWhole = true;
    SaveReceipt(job.mSource, mSeen);
    _exit(EXIT_SUCCESS);
}

void Workshop::AwaitOne() {
    int status = 0;
    const auto ended = mRunning.extract(wait(&status));
    if (!ended) return;
    Job& job = *ended.mapped();
    job.mReceipt = LoadReceipt(job.mSource);
    job.mState = status != 0 || job.mReceipt.mRead.empty() ? Job::kFailed
                 : job.mReceipt.mWhole                     ? Job::kDone
                                                           : Job::kWaiting;
    if (job.mState == Job::kFailed && !(WIFEXITED(status) && WEXITSTATUS(status) == kHasFaults))
        std::fprintf(stderr, "%s: its build broke down\n", job.mSource.c_str());
}

std::vector<Workshop::Job*> Workshop::TakeJobs(const DiscBuilder& builder) {
    std::vector<Job*> jobs;
    for (const auto& [source, path] : mResults) {
        if (FileGetExt(source.c_str()) != std::string_view(builder.mExtension)) continue;
        Job job{source, builder.mBuild, LoadReceipt(source)};
        // What it needed before it was changed says nothing.
        if (!job.mReceipt.mWhole || job.mReceipt.mRead[source] != Stamp(source))
            job.mReceipt = {{}, job.mReceipt.mWritten};
        jobs.push_back(&(mJobs[builder.mProduct(source)] = job));
    }
    return jobs;
}

bool Workshop::Build(std::initializer_list<DiscBuilder> builders) {
    mJobs.clear();
    std::vector<Job*> turns;
    for (const DiscBuilder& builder : builders)
        std::ranges::copy(TakeJobs(builder), std::back_inserter(turns));

    for (bool moved = true; moved || !mRunning.empty();) {
        if (!moved) AwaitOne();
        moved = false;
        for (Job* const job : turns) moved |= Advance(*job);
    }

    bool built = true;
    for (const auto& [product, job] : mJobs) {
        if (job.mState == Job::kWaiting) {
            std::fprintf(stderr, "%s: waits for files that need one another\n", job.mSource.c_str());
            fs::remove(mReceipts / job.mSource);
        }
        built &= job.mState == Job::kDone;
        mResults.erase(job.mSource);
        for (const std::string& file : job.mReceipt.mWritten) mResults[file] = mProducts / file;
    }
    return built;
}

#include "system/FileCache.h"

#include "core/FileUtil.h"
#include "core/Loader.h"
#include "core/MemMgr.h"
#include "system/MemFile.h"

#include <algorithm>

namespace {

std::vector<FileCache*>& Caches() {
    static auto& caches = *new std::vector<FileCache*>;
    return caches;
}

std::string TreePath(const char* path) { return FileMakePath("", path); }

} // namespace

FileCache::FileCache(int bytes) : mSize(bytes) {
    Caches().push_back(this);
    FileAddSource(this);
}

FileCache::~FileCache() {
    FileRemoveSource(this);
    std::erase(Caches(), this);
}

void FileCache::Clear() {
    mEntries.clear();
    mReading = false;
}

void FileCache::StartSet(int oldPriority) {
    std::erase_if(mEntries, [](const Entry& entry) { return !entry.mBytes; });
    for (Entry& entry : mEntries) entry.mPriority = oldPriority;
    mReading = false;
}

void FileCache::Add(const FilePath& file, int priority, const FilePath& readFrom) {
    const std::string path = TreePath(file.c_str());
    const auto known =
        std::find_if(mEntries.begin(), mEntries.end(), [&](const Entry& each) { return each.mPath == path; });
    if (known != mEntries.end())
        known->mPriority = std::max(known->mPriority, priority);
    else
        mEntries.push_back({path, readFrom.empty() ? file : readFrom, priority, nullptr, nullptr});
}

void FileCache::EndSet() {
    std::stable_sort(mEntries.begin(), mEntries.end(),
                     [](const Entry& a, const Entry& b) { return a.mPriority > b.mPriority; });
    mReading = true;
}

bool FileCache::DoneCaching() const {
    return std::all_of(mEntries.begin(), mEntries.end(),
                       [](const Entry& entry) { return entry.mBytes || entry.mFailed; });
}

const FileCache::Entry* FileCache::Find(const char* path) const {
    for (const Entry& entry : mEntries) {
        if (entry.mBytes && entry.mPath == path) return &entry;
    }
    return nullptr;
}

bool FileCache::FileCached(const char* path) const { return Find(TreePath(path).c_str()) != nullptr; }

File* FileCache::Open(const char* path, int flags) {
    const Entry* const entry = Find(path);
    return entry && !(flags & (File::kWrite | File::kAppend)) ? new MemFile(entry->mBytes) : nullptr;
}

bool FileCache::Stat(const char* path, FileStat& stat) {
    const Entry* const entry = Find(path);
    if (entry) stat.mSize = static_cast<int>(entry->mBytes->size());
    return entry != nullptr;
}

// ---- Reading the set, a file at a time

void FileCache::PollAll() {
    for (FileCache* cache : Caches()) cache->Poll();
}

FileCache::Entry* FileCache::Next() {
    const auto next = std::find_if(mEntries.begin(), mEntries.end(),
                                   [](const Entry& entry) { return !entry.mBytes && !entry.mFailed; });
    return next != mEntries.end() ? &*next : nullptr;
}

int FileCache::Used() const {
    int used = 0;
    for (const Entry& entry : mEntries) used += entry.mBytes ? static_cast<int>(entry.mBytes->size()) : 0;
    return used;
}

// Lets less important files go until the wanted one fits.
bool FileCache::MakeRoom(const Entry& wanted) {
    FileStat stat;
    if (FileGetStat(wanted.mReadFrom.c_str(), &stat) < 0) return false;
    for (auto entry = mEntries.rbegin(); entry != mEntries.rend() && Used() + stat.mSize > mSize; ++entry) {
        if (!entry->mBytes || entry->mPriority >= wanted.mPriority) continue;
        entry->mBytes = nullptr;
        entry->mFailed = true;
    }
    return Used() + stat.mSize <= mSize;
}

void FileCache::Poll() {
    Entry* const entry = mReading ? Next() : nullptr;
    if (!entry) return;
    if (!entry->mLoader) {
        if (!MakeRoom(*entry)) {
            entry->mFailed = true;
            return;
        }
        entry->mLoader = std::make_unique<FileLoader>(entry->mReadFrom, entry->mReadFrom.c_str(), kLoadBack);
    }
    if (!entry->mLoader->IsLoaded()) return;
    int size;
    char* const buffer = entry->mLoader->GetBuffer(&size);
    entry->mFailed = !buffer;
    if (buffer) entry->mBytes = std::make_shared<const std::vector<char>>(buffer, buffer + size);
    MemFree(buffer);
    entry->mLoader = nullptr;
}

#include "core/HostFolder.h"

#include "core/FileUtil.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <filesystem>
#include <set>
#include <utility>

namespace fs = std::filesystem;

namespace {

// Keeps its own position and size: asking the host for them would cost it its buffer.
class HostFile : public File {
public:
    HostFile(std::FILE* file, int size, int position) : mFile(file), mSize(size), mTell(position) {}
    ~HostFile() override { std::fclose(mFile); }

    int Read(void* data, int size) override {
        const int read = static_cast<int>(std::fread(data, 1, size, mFile));
        mTell += read;
        return read;
    }
    int Write(const void* data, int size) override {
        if (size > INT_MAX - mTell) return 0;
        const int written = static_cast<int>(std::fwrite(data, 1, size, mFile));
        mTell += written;
        mSize = std::max(mSize, mTell);
        return written;
    }
    void Flush() override { std::fflush(mFile); }
    int Tell() override { return mTell; }
    int Size() override { return mSize; }
    bool Seek(int offset, int mode) override {
        const long base = mode == kSeekBegin ? 0 : mode == kSeekCur ? mTell : mSize;
        const long position = base + offset;
        if (position < 0 || position > mSize || std::fseek(mFile, position, SEEK_SET) != 0) return false;
        mTell = static_cast<int>(position);
        return true;
    }
    bool Fail() override { return std::ferror(mFile) != 0; }

private:
    std::FILE* mFile;
    int mSize;
    int mTell;
};

// Written beside its place, and moved there once that has gone well: until then an older file stays whole.
class ReplacingFile : public HostFile {
public:
    static File* Open(const std::string& path) {
        std::FILE* const file = std::fopen(Beside(path).c_str(), "wb");
        return file ? new ReplacingFile(file, path) : nullptr;
    }
    ~ReplacingFile() override {
        Flush();
        if (!mInPlace) std::remove(Beside(mPath).c_str());
    }

    void Flush() override {
        HostFile::Flush();
        if (mInPlace || Fail()) return;
        mInPlace = std::rename(Beside(mPath).c_str(), mPath.c_str()) == 0;
        mRefused = !mInPlace;
    }
    bool Fail() override { return mRefused || HostFile::Fail(); }

private:
    ReplacingFile(std::FILE* file, const std::string& path) : HostFile(file, 0, 0), mPath(path) {}
    static std::string Beside(const std::string& path) { return path + ".new"; }

    const std::string mPath;
    bool mInPlace = false, mRefused = false;
};

} // namespace

File* OpenHostFile(const char* path, int flags) {
    std::error_code error;
    if (fs::is_directory(path, error)) return nullptr;
    const bool append = flags & File::kAppend;
    if (!append && flags & File::kWrite) return ReplacingFile::Open(path);
    const auto hostSize = fs::file_size(path, error); // a file that is not there yet counts as empty
    if (!error && hostSize > INT_MAX) return nullptr;
    std::FILE* file = std::fopen(path, append ? "ab" : "rb");
    const int size = error ? 0 : static_cast<int>(hostSize);
    return file ? new HostFile(file, size, append ? size : 0) : nullptr;
}

HostFolder::HostFolder(const char* folder, bool writable) : mFolder(folder), mWritable(writable) {
    FileAddSource(this);
}

HostFolder::~HostFolder() { FileRemoveSource(this); }

File* HostFolder::Open(const char* path, int flags) {
    const fs::path whole = fs::path(mFolder) / path;
    if (flags & (File::kWrite | File::kAppend)) {
        if (!mWritable) return nullptr;
        std::error_code error;
        fs::create_directories(whole.parent_path(), error);
    }
    return OpenHostFile(whole.c_str(), flags);
}

bool HostFolder::Stat(const char* path, FileStat& stat) {
    std::error_code error;
    const auto size = fs::file_size(fs::path(mFolder) / path, error);
    if (error) return false;
    stat.mSize = static_cast<int>(std::min<uintmax_t>(size, INT_MAX));
    return true;
}

void HostFolder::List(const char* folder, bool recurse, const Visitor& visit) {
    std::set<fs::path> files;
    const auto collect = [&](auto&& entries) {
        std::error_code error;
        for (auto entry = begin(entries); entry != end(entries); entry.increment(error)) {
            if (entry->is_regular_file(error)) files.insert(entry->path().lexically_relative(mFolder));
        }
    };
    std::error_code error;
    const fs::path start = fs::path(mFolder) / folder;
    if (recurse) {
        collect(fs::recursive_directory_iterator(start, error));
    } else {
        collect(fs::directory_iterator(start, error));
    }
    for (const fs::path& file : files) {
        const std::string parent = file.parent_path().string();
        visit(parent.empty() ? "." : parent.c_str(), file.filename().c_str());
    }
}

File* WriteFolder::Open(const char* path, int flags) {
    const std::string_view extension = FileGetExt(path);
    const bool plainText = extension == "txt" || extension == "rec";
    return plainText || flags & (File::kWrite | File::kAppend) ? HostFolder::Open(path, flags) : nullptr;
}

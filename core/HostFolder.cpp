#include "core/HostFolder.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <filesystem>
#include <set>

namespace fs = std::filesystem;

namespace {

class HostFile : public File {
public:
    explicit HostFile(std::FILE* file) : mFile(file) {}
    ~HostFile() override { std::fclose(mFile); }

    int Read(void* data, int size) override { return static_cast<int>(std::fread(data, 1, size, mFile)); }
    int Write(const void* data, int size) override {
        return static_cast<int>(std::fwrite(data, 1, size, mFile));
    }
    void Flush() override { std::fflush(mFile); }
    int Tell() override { return static_cast<int>(std::ftell(mFile)); }
    bool Seek(int offset, int mode) override {
        static constexpr int kModes[] = {SEEK_SET, SEEK_CUR, SEEK_END};
        return std::fseek(mFile, offset, kModes[mode]) == 0;
    }
    int Size() override {
        const int position = Tell();
        Seek(0, kSeekEnd);
        const int size = Tell();
        Seek(position, kSeekBegin);
        return size;
    }
    bool Fail() override { return std::ferror(mFile) != 0; }

private:
    std::FILE* mFile;
};

} // namespace

File* OpenHostFile(const char* path, int flags) {
    std::error_code error;
    if (fs::is_directory(path, error)) return nullptr;
    const char* mode = flags & File::kAppend ? "ab" : flags & File::kWrite ? "wb" : "rb";
    // Positions are 32 bits wide.
    const auto size = fs::file_size(path, error);
    if (!error && size > INT_MAX) return nullptr;
    std::FILE* file = std::fopen(path, mode);
    return file ? new HostFile(file) : nullptr;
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

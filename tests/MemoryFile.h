#pragma once
// One file of the data tree whose bytes are in memory, for readers that open their input by path.

#include "core/File.h"

#include <algorithm>
#include <cstring>
#include <string>

class MemoryFile : public FileSource {
public:
    // Any path with that ending leads to these bytes, and whatever is written replaces them.
    explicit MemoryFile(std::string bytes, std::string ending = "")
        : mBytes(std::move(bytes)), mEnding(std::move(ending)) {
        FileAddSource(this);
    }
    ~MemoryFile() override { FileRemoveSource(this); }

    const std::string& Bytes() const { return mBytes; }

    File* Open(const char* path, int flags) override {
        if (!std::string_view(path).ends_with(mEnding)) return nullptr;
        if (flags & File::kWrite) mBytes.clear();
        return new Opened(mBytes);
    }
    bool Stat(const char* path, FileStat& stat) override {
        if (!std::string_view(path).ends_with(mEnding)) return false;
        stat.mSize = static_cast<int>(mBytes.size());
        return true;
    }
    void List(const char*, bool, const Visitor&) override {}

private:
    class Opened : public File {
    public:
        explicit Opened(std::string& bytes) : mBytes(bytes) {}
        int Read(void* data, int size) override {
            size = std::min(size, Size() - mTell);
            std::memcpy(data, mBytes.data() + mTell, size);
            mTell += size;
            return size;
        }
        int Write(const void* data, int size) override {
            mBytes.append(static_cast<const char*>(data), size);
            mTell = Size();
            return size;
        }
        int Tell() override { return mTell; }
        int Size() override { return static_cast<int>(mBytes.size()); }
        bool Seek(int offset, int mode) override {
            const int position = offset + (mode == kSeekBegin ? 0 : mode == kSeekCur ? mTell : Size());
            if (position < 0 || position > Size()) return false;
            mTell = position;
            return true;
        }
        bool Fail() override { return false; }

    private:
        std::string& mBytes;
        int mTell = 0;
    };

    std::string mBytes;
    const std::string mEnding;
};

#pragma once

// A file that was read into memory as a whole; any number can be open on the same bytes.

#include "core/File.h"

#include <memory>
#include <vector>

class MemFile : public File {
public:
    explicit MemFile(std::shared_ptr<const std::vector<char>> data) : mData(std::move(data)) {}

    int Read(void* data, int size) override;
    int Write(const void*, int) override { return 0; }
    int Tell() override { return mTell; }
    int Size() override { return int(mData->size()); }
    bool Seek(int offset, int mode) override;
    bool Fail() override { return false; }

private:
    std::shared_ptr<const std::vector<char>> mData;
    int mTell = 0;
};

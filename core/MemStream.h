#pragma once
// A binary stream in memory that grows as it is written: network messages, copies of objects.

#include "core/BinStream.h"

#include <vector>

class MemStream : public BinStream {
public:
    explicit MemStream(bool littleEndian = kBigEndian);

    int Tell() override { return mTell; }
    void Seek(int offset, SeekType type) override;
    bool Eof() override { return mTell == Size(); }
    int Remaining() override { return Size() - mTell; }

    const char* Buffer() const { return mBuffer.data(); }
    char* Buffer() { return mBuffer.data(); }
    int Size() const { return static_cast<int>(mBuffer.size()); }
    // New bytes are zero.
    void Resize(int size);
    // Empty, at the start, not failed.
    void Clear();

protected:
    int ReadImpl(void* data, int size) override;
    int WriteImpl(const void* data, int size) override;

private:
    std::vector<char> mBuffer;
    int mTell = 0;
};

#pragma once
// A binary stream over memory that somebody else owns. It never grows: writing past the end fails.

#include "core/BinStream.h"

class BufStream : public BinStream {
public:
    BufStream(void* data, int size, bool littleEndian)
        : BinStream(littleEndian), mData(static_cast<char*>(data)), mSize(size) {}

    int Tell() override { return mTell; }
    void Seek(int offset, SeekType type) override;
    bool Eof() override { return mTell == mSize; }
    int Remaining() override { return mSize - mTell; }

    // Shown in notices about what is read from here; the text must outlive the stream.
    void SetName(const char* name) { mName = name; }
    const char* Name() const override { return mName ? mName : BinStream::Name(); }

protected:
    int ReadImpl(void* data, int size) override;
    int WriteImpl(const void* data, int size) override;

private:
    char* mData;
    int mSize;
    int mTell = 0;
    const char* mName = nullptr;
};

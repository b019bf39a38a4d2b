#pragma once

// Reads a file ahead of whoever uses it, one block after the other, without waiting for the disc.

#include <memory>
#include <span>
#include <vector>

class File;

class BlockReader {
public:
    explicit BlockReader(std::unique_ptr<File> file);
    ~BlockReader();

    int Size() const { return mSize; }

    // Waits for the disc: for the head of a file. Returns the bytes that were there.
    int ReadNow(int position, std::span<unsigned char> to);

    // The next block begins here.
    void Seek(int position);

    // The next block, once it has arrived; else nothing. It may be changed, and is good until the next call.
    std::span<unsigned char> Next();

    bool AtEnd() const { return mFailed || mNext >= mSize; } // no further block will come
    bool Failed() const { return mFailed; }
    int Position() const { return mNext; }

private:
    void StartRead();

    std::vector<unsigned char> mArriving, mCurrent; // outlive the file, which writes to them
    std::unique_ptr<File> mFile;
    int mSize;
    int mNext = 0;      // where the next block begins
    int mReadFrom = -1; // where the block on its way begins; -1: none is
    bool mFailed = false;
};

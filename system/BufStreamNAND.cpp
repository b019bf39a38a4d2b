#include "system/BufStreamNAND.h"

#include <algorithm>
#include <cstring>

BufStreamNAND::BufStreamNAND(void* buffer, int bufferSize, int fileSize, const char* path, bool littleEndian)
    : BinStream(littleEndian), mBuffer(static_cast<char*>(buffer)), mBufferSize(bufferSize),
      mFileSize(fileSize), mPath(path) {}

void BufStreamNAND::Note(NANDResult result) {
    if (result == NANDResult::Ok) return;
    if (mResult == kMCNoError) mResult = StreamResult(result);
    SetFail();
}

int BufStreamNAND::ReadImpl(void* data, int size) {
    if (!mReader) {
        mReader = std::make_unique<NANDReader>();
        Note(mReader->Open(mPath.c_str()));
    }
    int total = 0;
    size = std::min(size, Remaining());
    while (total < size && mResult == kMCNoError) {
        if (mUsed == mFilled) FillBuffer();
        const int part = std::min(size - total, mFilled - mUsed);
        std::memcpy(static_cast<char*>(data) + total, mBuffer + mUsed, part);
        mUsed += part;
        total += part;
    }
    mTell += total;
    return total;
}

void BufStreamNAND::FillBuffer() {
    mUsed = 0;
    Note(mReader->Read(mBuffer, mBufferSize, mFilled));
    if (mFilled == 0) Note(NANDResult::Corrupt); // shorter than it has to be
}

int BufStreamNAND::WriteImpl(const void* data, int size) {
    if (!mWriter) {
        mWriter = std::make_unique<NANDWriter>();
        Note(mWriter->Open(mPath.c_str()));
    }
    int total = 0;
    size = std::min(size, Remaining());
    while (total < size && mResult == kMCNoError) {
        const int part = std::min(size - total, mBufferSize - mUsed);
        std::memcpy(mBuffer + mUsed, static_cast<const char*>(data) + total, part);
        mUsed += part;
        total += part;
        if (mUsed == mBufferSize) FlushBuffer();
    }
    mTell += total;
    return total;
}

void BufStreamNAND::FlushBuffer() {
    Note(mWriter->Write(mBuffer, mUsed));
    mUsed = 0;
}

void BufStreamNAND::FinishWrite() {
    if (!mWriter) return;
    while (mTell < mFileSize && mResult == kMCNoError) {
        const int part = std::min(Remaining(), mBufferSize - mUsed);
        std::memset(mBuffer + mUsed, 0, part);
        mUsed += part;
        mTell += part;
        FlushBuffer();
    }
}

void BufStreamNAND::FinishStream() {
    if (mWriter && !Fail() && mResult == kMCNoError) {
        FlushBuffer();
        if (mTell == mFileSize) Note(mWriter->Commit());
    }
    mWriter.reset();
    mReader.reset();
}

void BufStreamNAND::Seek(int offset, SeekType type) {
    const long long base = type == kSeekBegin ? 0 : type == kSeekCur ? mTell : mFileSize;
    long long distance = base + offset - mTell;
    if (mWriter || distance < 0 || distance > Remaining()) return SetFail();
    char skipped[256];
    while (distance > 0 && !Fail())
        distance -= ReadImpl(skipped, std::min<long long>(distance, sizeof skipped));
}

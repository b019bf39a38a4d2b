#pragma once
// A stream over a storage file of a fixed length, through a work buffer of the caller's. It reads or writes,
// as the first call decides. A file that is written takes the old one's place only when FinishStream has the
// whole of it on the medium.

#include "core/BinStream.h"
#include "core/Str.h"
#include "system/Memcard.h"

class BufStreamNAND : public BinStream {
public:
    BufStreamNAND(void* buffer, int bufferSize, int fileSize, const char* path, bool littleEndian);

    void FinishWrite(); // zeros up to the file's length, as they are
    void FinishStream();
    MCResult GetResult() const { return mResult; } // the first failure

    int Tell() override { return mTell; }
    void Seek(int offset, SeekType type) override; // forwards, while reading
    bool Eof() override { return mTell == mFileSize; }
    int Remaining() override { return mFileSize - mTell; }
    const char* Name() const override { return mPath.c_str(); }

protected:
    int ReadImpl(void* data, int size) override;
    int WriteImpl(const void* data, int size) override;

private:
    void Note(NANDResult result);
    void FillBuffer();
    void FlushBuffer();

    char* mBuffer;
    int mBufferSize;
    int mFileSize;
    String mPath;
    int mTell = 0;
    int mUsed = 0; // bytes of the buffer to be written, or already read
    int mFilled = 0;
    std::unique_ptr<NANDReader> mReader;
    std::unique_ptr<NANDWriter> mWriter;
    MCResult mResult = kMCNoError;
};

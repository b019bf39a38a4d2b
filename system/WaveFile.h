#pragma once
// Wave files: reading the sound of one, with its loop, and writing recordings.

#include <vector>

class BinStream;

class WaveFile {
public:
    // Reads everything before the sound. Only whole numbers of 8 or 16 bits a sample are understood.
    explicit WaveFile(BinStream& stream);

    bool Fail() const { return mFail; }
    int NumChannels() const { return mChannels; }
    int SamplesPerSec() const { return mRate; }
    int BitsPerSample() const { return mBits; }
    int DataSize() const { return mDataSize; }
    int NumSamples() const { return mDataSize / (mChannels * mBits / 8); } // of one channel
    // The samples that repeat, from first to last; -1 without a loop.
    int LoopStart() const { return mLoopStart; }
    int LoopEnd() const { return mLoopEnd; }

private:
    friend class WaveFileData;
    bool ReadChunks();
    void ReadFormat(int size);
    void ReadLoops(int size);

    BinStream& mStream;
    int mChannels = 1;
    int mRate = 0;
    int mBits = 16;
    int mDataStart = 0;
    int mDataSize = 0;
    int mLoopStart = -1;
    int mLoopEnd = -1;
    bool mFail = false;
};

// The sound of a wave file, from its start.
class WaveFileData {
public:
    explicit WaveFileData(WaveFile& file);
    // Bytes as they are stored; answers how many there were.
    int Read(void* data, int size);
    int Left() const { return mLeft; }

private:
    WaveFile& mFile;
    int mLeft;
};

// 16-bit mono.
void WriteWav(const char* name, int rate, const void* data, int bytes);

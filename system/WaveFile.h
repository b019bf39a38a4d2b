#pragma once

// Wave files of 16-bit samples, read from and written to the game's own files.

#include <cstdint>
#include <vector>

class BinStream;

// Reads the head and leaves the stream at the first sample. Fail() when it is no such file.
class WaveFile {
public:
    explicit WaveFile(BinStream& stream); // which must be little-endian

    bool Fail() const { return mChannels == 0; }
    int Channels() const { return mChannels; }
    int SampleRate() const { return mSampleRate; }
    int DataSize() const { return mDataSize; } // bytes, as the head has it

private:
    friend class WaveFileData;
    void ReadFormat(int size);

    BinStream& mStream;
    int mChannels = 0;
    int mSampleRate = 0;
    int mDataSize = 0;
};

// The samples behind the head.
class WaveFileData {
public:
    explicit WaveFileData(WaveFile& file);

    int DataSize() const { return mSize; } // bytes, as far as the file really goes
    int Read(void* bytes, int size);       // in the file's own order; answers how many there were

    std::vector<int16_t> ReadChannel(int channel); // every sample of one channel

private:
    WaveFile& mFile;
    int mSize;
    int mLeft;
};

// Writes 16-bit mono samples, given as they stand in a wave file.
bool WriteWav(const char* name, int sampleRate, const void* data, int bytes);

#pragma once

// Reads a wave file as it plays.

#include "synth/BlockReader.h"
#include "synth/StreamReader.h"

class WavReader : public StreamReader {
public:
    explicit WavReader(std::unique_ptr<File> file);

    int Channels() const override { return mChannels; }
    int SampleRate() const override { return mSampleRate; }
    int Read(std::span<float* const> channels, int offset, int count) override;
    void Seek(int sample) override;
    bool Ended() const override { return mEnded; }
    bool Failed() const override { return mChannels == 0 || mBlocks.Failed(); }
    int FilePos() const override { return mBlocks.Position(); }

private:
    BlockReader mBlocks;
    int mChannels = 0;
    int mSampleRate = 1;
    int mDataStart = 0;
    int mSamples = 0; // in each channel
    int mNext = 0;
    std::vector<unsigned char> mBytes; // read, not yet used
    bool mEnded = false;
};

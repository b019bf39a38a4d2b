#include "synth/WavReader.h"

#include "core/BufStream.h"
#include "core/File.h"
#include "system/WaveFile.h"

#include <algorithm>

static constexpr int kHeadSize = 4096; // the samples begin within it

WavReader::WavReader(std::unique_ptr<File> file) : mBlocks(std::move(file)) {
    std::vector<unsigned char> head(kHeadSize);
    const int size = mBlocks.ReadNow(0, head);
    BufStream stream(head.data(), size, kLittleEndian);
    WaveFile wave(stream);
    if (wave.Fail()) return;
    mChannels = wave.Channels();
    mSampleRate = wave.SampleRate();
    mDataStart = stream.Tell();
    mSamples = std::min(wave.DataSize(), mBlocks.Size() - mDataStart) / (2 * mChannels);
    Seek(0);
}

void WavReader::Seek(int sample) {
    mNext = std::clamp(sample, 0, mSamples);
    mBlocks.Seek(mDataStart + mNext * 2 * mChannels);
    mBytes.clear();
    mEnded = false;
}

int WavReader::Read(std::span<float* const> channels, int offset, int count) {
    if (Failed()) return 0;
    const size_t stride = size_t(mChannels) * 2;
    count = std::min(count, mSamples - mNext);
    while (mBytes.size() < size_t(count) * stride) {
        const std::span<unsigned char> block = mBlocks.Next();
        if (block.empty()) break;
        mBytes.insert(mBytes.end(), block.begin(), block.end());
    }
    count = std::min(count, int(mBytes.size() / stride));
    for (size_t c = 0; c < channels.size() && c < size_t(mChannels); c++) {
        const unsigned char* from = mBytes.data() + 2 * c;
        for (int i = 0; i < count; i++, from += stride)
            channels[c][offset + i] = float(int16_t(from[0] | from[1] << 8)) * (1.0f / 32768);
    }
    mBytes.erase(mBytes.begin(), mBytes.begin() + long(size_t(count) * stride));
    mNext += count;
    mEnded = mNext == mSamples || (count == 0 && mBlocks.AtEnd());
    return count;
}

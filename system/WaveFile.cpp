#include "system/WaveFile.h"

#include "core/FileStream.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>

using ChunkName = std::array<char, 4>;

static constexpr short kPcm = 1;
static constexpr short kExtensible = -2; // the kind of samples stands further on
static constexpr int kExtensibleSize = 40;
static constexpr int kSampleBytes = 2;

static bool ReadName(BinStream& stream, const char* expected) {
    ChunkName name{};
    stream.Read(name.data(), int(name.size()));
    return std::memcmp(name.data(), expected, name.size()) == 0;
}

WaveFile::WaveFile(BinStream& stream) : mStream(stream) {
    if (!ReadName(stream, "RIFF")) return;
    stream.Skip(4);
    if (!ReadName(stream, "WAVE")) return;
    while (!stream.Fail()) {
        ChunkName name{};
        int size = 0;
        stream.Read(name.data(), int(name.size()));
        stream >> size;
        if (stream.Fail()) break;
        if (std::memcmp(name.data(), "data", name.size()) == 0) {
            mDataSize = size < 0 ? INT_MAX : size; // who writes into a pipe doesn't know it yet
            return;
        }
        if (size < 0) break;
        const int start = stream.Tell();
        if (std::memcmp(name.data(), "fmt ", name.size()) == 0) ReadFormat(size);
        stream.Skip(size - (stream.Tell() - start));
        stream.Skip(size % 2); // chunks begin at even places
    }
    mChannels = 0;
}

void WaveFile::ReadFormat(int size) {
    if (size < 16) return;
    short format = 0, channels = 0, bits = 0;
    mStream >> format >> channels >> mSampleRate;
    mStream.Skip(6);
    mStream >> bits;
    if (format == kExtensible && size >= kExtensibleSize) {
        mStream.Skip(8);
        mStream >> format;
    }
    const bool known = format == kPcm && bits == 8 * kSampleBytes && channels > 0 && mSampleRate > 0;
    mChannels = known ? channels : 0;
}

WaveFileData::WaveFileData(WaveFile& file)
    : mFile(file), mSize(file.Fail() ? 0 : std::min(file.mDataSize, file.mStream.Remaining())), mLeft(mSize) {
}

int WaveFileData::Read(void* bytes, int size) {
    const int count = std::clamp(size, 0, mLeft);
    mFile.mStream.Read(bytes, count);
    mLeft -= count;
    return count;
}

std::vector<int16_t> WaveFileData::ReadChannel(int channel) {
    std::vector<uint8_t> bytes(static_cast<size_t>(mLeft));
    bytes.resize(size_t(Read(bytes.data(), mLeft)));
    std::vector<int16_t> samples;
    if (mFile.Fail()) return samples;
    const size_t stride = size_t(mFile.Channels()) * kSampleBytes;
    const size_t first = size_t(std::min(channel, mFile.Channels() - 1)) * kSampleBytes;
    for (size_t at = first; at + 1 < bytes.size(); at += stride)
        samples.push_back(int16_t(bytes[at] | bytes[at + 1] << 8));
    return samples;
}

bool WriteWav(const char* name, int sampleRate, const void* data, int bytes) {
    FileStream file(name, FileStream::kWrite, kLittleEndian);
    file.Write("RIFF", 4);
    file << bytes + 36;
    file.Write("WAVEfmt ", 8);
    file << 16 << kPcm << short(1) << sampleRate << sampleRate * kSampleBytes << short(kSampleBytes)
         << short(8 * kSampleBytes);
    file.Write("data", 4);
    file << bytes;
    file.Write(data, bytes);
    return !file.Fail();
}

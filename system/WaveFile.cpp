#include "system/WaveFile.h"

#include "core/BinStream.h"
#include "core/FileStream.h"

#include <algorithm>
#include <cstring>

WaveFile::WaveFile(BinStream& stream) : mStream(stream) { mFail = !ReadChunks(); }

// A wave file is a row of chunks: four letters, a size, and that many bytes, made even.
bool WaveFile::ReadChunks() {
    char riff[4], wave[4];
    int size;
    mStream.Read(riff, 4);
    mStream >> size;
    mStream.Read(wave, 4);
    if (mStream.Fail() || std::memcmp(riff, "RIFF", 4) != 0 || std::memcmp(wave, "WAVE", 4) != 0)
        return false;
    while (!mStream.Eof()) {
        char id[4];
        mStream.Read(id, 4);
        mStream >> size;
        if (mStream.Fail() || size < 0) break;
        const int start = mStream.Tell();
        if (std::memcmp(id, "fmt ", 4) == 0) ReadFormat(size);
        if (std::memcmp(id, "smpl", 4) == 0) ReadLoops(size);
        if (std::memcmp(id, "data", 4) == 0) {
            mDataStart = start;
            mDataSize = std::min(size, mStream.Remaining()); // a recording that broke off
        }
        const int next = size + (size & 1);
        if (next > mStream.Remaining() + (mStream.Tell() - start)) break;
        mStream.Seek(start + next, BinStream::kSeekBegin);
    }
    return mRate > 0 && mDataStart > 0;
}

void WaveFile::ReadFormat(int size) {
    short format, channels, block, bits;
    int rate, bytesPerSec;
    if (size < 16) return;
    mStream >> format >> channels >> rate >> bytesPerSec >> block >> bits;
    const bool known =
        format == 1 && channels >= 1 && channels <= 16 && (bits == 8 || bits == 16) && rate > 0;
    if (!known || mStream.Fail()) return;
    mChannels = channels;
    mRate = rate;
    mBits = bits;
}

void WaveFile::ReadLoops(int size) {
    int unused, loops;
    if (size < 36) return;
    for (int i = 0; i < 7; ++i) mStream >> unused;
    mStream >> loops >> unused;
    if (loops < 1 || size < 60) return;
    int id, type, start, end;
    mStream >> id >> type >> start >> end;
    if (start < 0 || end < start) return;
    mLoopStart = start;
    mLoopEnd = end;
}

WaveFileData::WaveFileData(WaveFile& file) : mFile(file), mLeft(file.Fail() ? 0 : file.mDataSize) {
    if (mLeft > 0) file.mStream.Seek(file.mDataStart, BinStream::kSeekBegin);
}

int WaveFileData::Read(void* data, int size) {
    size = std::clamp(size, 0, mLeft);
    mFile.mStream.Read(data, size);
    if (mFile.mStream.Fail()) return 0;
    mLeft -= size;
    return size;
}

void WriteWav(const char* name, int rate, const void* data, int bytes) {
    constexpr short kPCM = 1, kChannels = 1, kBits = 16, kBlock = kChannels * kBits / 8;
    FileStream wave(name, FileStream::kWrite, kLittleEndian);
    wave.Write("RIFF", 4);
    wave << 36 + bytes;
    wave.Write("WAVEfmt ", 8);
    wave << 16 << kPCM << kChannels << rate << rate * kBlock << kBlock << kBits;
    wave.Write("data", 4);
    wave << bytes;
    wave.Write(data, bytes);
}

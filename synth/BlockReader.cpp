#include "synth/BlockReader.h"

#include "core/File.h"

#include <algorithm>

static constexpr int kBlockSize = 32 * 1024;

BlockReader::BlockReader(std::unique_ptr<File> file)
    : mArriving(kBlockSize), mCurrent(kBlockSize), mFile(std::move(file)), mSize(mFile->Size()) {}

BlockReader::~BlockReader() = default;

int BlockReader::ReadNow(int position, std::span<unsigned char> to) {
    mFile->Seek(position, File::kSeekBegin);
    return std::max(0, mFile->Read(to.data(), int(to.size())));
}

void BlockReader::Seek(int position) { mNext = std::clamp(position, 0, mSize); }

void BlockReader::StartRead() {
    if (mReadFrom >= 0 || AtEnd()) return;
    mFile->Seek(mNext, File::kSeekBegin);
    mFile->ReadAsync(mArriving.data(), std::min(kBlockSize, mSize - mNext));
    mReadFrom = mNext;
}

std::span<unsigned char> BlockReader::Next() {
    StartRead();
    int bytes = 0;
    if (mReadFrom < 0 || !mFile->ReadDone(bytes)) return {};
    const bool wanted = mReadFrom == mNext; // not after a seek
    mReadFrom = -1;
    mFailed = mFile->Fail() || bytes <= 0;
    if (mFailed) return {};
    if (wanted) {
        mNext += bytes;
        mArriving.swap(mCurrent);
    }
    StartRead();
    return wanted ? std::span(mCurrent).first(size_t(bytes)) : std::span<unsigned char>();
}

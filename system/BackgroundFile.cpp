#include "system/BackgroundFile.h"

#include <algorithm>

BackgroundFile::BackgroundFile(std::unique_ptr<HostFile> file, unsigned start, int size)
    : mFile(std::move(file)), mStart(start), mSize(size), mFail(!mFile->IsOpen()) {
    if (size < 0) mSize = static_cast<int>(std::clamp<int64_t>(mFile->Size() - start, 0, INT32_MAX));
}

int BackgroundFile::Read(void* data, int size) {
    size = std::clamp(size, 0, mSize - mTell);
    return Took(ReadAt(data, size, int64_t(mStart) + mTell), size);
}

void BackgroundFile::ReadAsync(void* data, int size) {
    mAsked = std::clamp(size, 0, mSize - mTell);
    mFile->ReadAsync(data, mAsked, int64_t(mStart) + mTell);
}

bool BackgroundFile::ReadDone(int& bytes) {
    int read = 0;
    if (!mFile->ReadDone(read)) return false;
    bytes = Took(read, mAsked);
    return true;
}

int BackgroundFile::Write(const void*, int) {
    mFail = true;
    return 0;
}

bool BackgroundFile::Seek(int offset, int mode) {
    const int64_t base = mode == kSeekBegin ? 0 : mode == kSeekCur ? mTell : mSize;
    const int64_t position = base + offset;
    if (position < 0 || position > mSize) return false;
    mTell = static_cast<int>(position);
    return true;
}

int BackgroundFile::Took(int read, int asked) {
    if (read != asked) {
        mFail = true;
        OnDamage();
    }
    mTell += std::max(0, read);
    return std::max(0, read);
}

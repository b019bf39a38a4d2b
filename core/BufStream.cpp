#include "core/BufStream.h"

#include <algorithm>
#include <cstring>

void BufStream::Seek(int offset, SeekType type) {
    const long long base = type == kSeekBegin ? 0 : type == kSeekCur ? mTell : mSize;
    const long long position = base + offset;
    if (position < 0 || position > mSize) {
        SetFail();
        return;
    }
    mTell = static_cast<int>(position);
}

int BufStream::ReadImpl(void* data, int size) {
    size = std::min(size, Remaining());
    if (size > 0) std::memcpy(data, mData + mTell, size);
    mTell += size;
    return size;
}

int BufStream::WriteImpl(const void* data, int size) {
    size = std::min(size, Remaining());
    if (size > 0) std::memcpy(mData + mTell, data, size);
    mTell += size;
    return size;
}

#include "core/MemStream.h"

#include <algorithm>
#include <climits>
#include <cstring>

MemStream::MemStream(bool littleEndian) : BinStream(littleEndian) { mBuffer.reserve(4096); }

void MemStream::Seek(int offset, SeekType type) {
    const long long base = type == kSeekBegin ? 0 : type == kSeekCur ? mTell : Size();
    const long long position = base + offset;
    if (position < 0 || position > Size()) {
        SetFail();
        return;
    }
    mTell = static_cast<int>(position);
}

void MemStream::Resize(int size) {
    mBuffer.resize(size);
    mTell = std::min(mTell, size);
}

void MemStream::Clear() {
    Resize(0);
    ClearFail();
}

int MemStream::ReadImpl(void* data, int size) {
    size = std::min(size, Remaining());
    if (size > 0) std::memcpy(data, mBuffer.data() + mTell, size);
    mTell += size;
    return size;
}

int MemStream::WriteImpl(const void* data, int size) {
    if (size > INT_MAX - mTell) return 0;
    if (mTell + size > Size()) mBuffer.resize(mTell + size);
    std::memcpy(mBuffer.data() + mTell, data, size);
    mTell += size;
    return size;
}

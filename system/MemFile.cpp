#include "system/MemFile.h"

#include <algorithm>

int MemFile::Read(void* data, int size) {
    const int count = std::clamp(size, 0, Size() - mTell);
    std::copy_n(mData->data() + mTell, count, static_cast<char*>(data));
    mTell += count;
    return count;
}

bool MemFile::Seek(int offset, int mode) {
    const int64_t place = int64_t(mode == kSeekBegin ? 0 : mode == kSeekCur ? mTell : Size()) + offset;
    if (place < 0 || place > Size()) return false;
    mTell = int(place);
    return true;
}

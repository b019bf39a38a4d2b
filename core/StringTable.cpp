#include "core/StringTable.h"

#include <algorithm>
#include <cstring>
#include <functional>

StringTable::StringTable(int size) {
    if (size > 0) AddBuf(size);
}

void StringTable::AddBuf(int size) {
    mBufs.emplace_back(size);
    mCurBuf = static_cast<int>(mBufs.size()) - 1;
    mFree = mBufs.back().data();
}

const char* StringTable::Add(const char* text) {
    const int needed = static_cast<int>(std::strlen(text)) + 1;
    if (mBufs.empty()) AddBuf(std::max(needed, 256));

    while (needed > mBufs[mCurBuf].data() + mBufs[mCurBuf].size() - mFree) {
        if (mCurBuf + 1 < static_cast<int>(mBufs.size())) {
            mFree = mBufs[++mCurBuf].data();
        } else {
            AddBuf(std::max(needed, Size()));
        }
    }
    char* copy = mFree;
    std::memcpy(copy, text, needed);
    mFree += needed;
    return copy;
}

void StringTable::Reserve(int size) {
    const int have = Size();
    if (have >= size) return;
    if (mBufs.empty()) {
        AddBuf(size);
        return;
    }
    mBufs.emplace_back(size - have + 64);
}

int StringTable::Size() const {
    int size = 0;
    for (const Buf& buf : mBufs) size += static_cast<int>(buf.size());
    return size;
}

int StringTable::UsedSize() const {
    int used = 0;
    for (int i = 0; i < mCurBuf; ++i) used += static_cast<int>(mBufs[i].size());
    return mBufs.empty() ? 0 : used + static_cast<int>(mFree - mBufs[mCurBuf].data());
}

int StringTable::PositionOf(const char* text) const {
    const std::less<const char*> before;
    int start = 0;
    for (const Buf& buf : mBufs) {
        const char* chars = buf.data();
        if (!before(text, chars) && before(text, chars + buf.size()))
            return start + static_cast<int>(text - chars);
        start += static_cast<int>(buf.size());
    }
    return -1;
}

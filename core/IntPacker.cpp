#include "core/IntPacker.h"

#include <cstring>

IntPacker::IntPacker(void* buffer, unsigned size)
    : mBuffer(static_cast<unsigned char*>(buffer)), mSize(size) {
    std::memset(buffer, 0, size);
}

void IntPacker::AddU(unsigned value, unsigned bits) {
    for (unsigned i = 0; i < bits; ++i, ++mPos) {
        if (mPos / 8 < mSize) mBuffer[mPos / 8] |= ((value >> i) & 1) << (mPos % 8);
    }
}

unsigned IntPacker::ExtractU(unsigned bits) {
    unsigned value = 0;
    for (unsigned i = 0; i < bits; ++i, ++mPos) {
        if (mPos / 8 < mSize) value |= ((mBuffer[mPos / 8] >> (mPos % 8)) & 1u) << i;
    }
    return value;
}

int IntPacker::ExtractS(unsigned bits) {
    const unsigned value = ExtractU(bits);
    const bool negative = bits > 0 && value >> (bits - 1);
    return static_cast<int>(negative && bits < 32 ? value - (1u << bits) : value);
}

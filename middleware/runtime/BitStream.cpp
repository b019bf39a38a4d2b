#include "middleware/runtime/BitStream.h"

namespace Nimbrel {

namespace {

bool BitOf(const uint8_t* bytes, uint64_t bit) { return bytes[bit / 8] >> (7 - bit % 8) & 1; }

void SetBit(uint8_t* bytes, uint64_t bit, bool value) {
    const auto mask = uint8_t(0x80 >> bit % 8);
    bytes[bit / 8] = uint8_t(value ? bytes[bit / 8] | mask : bytes[bit / 8] & ~mask);
}

} // namespace

void BitStream::AppendRaw(const void* data, uint64_t bits) {
    mPosition = mLength;
    mLength += bits;
    mBuffer->SetContentSize(uint32_t((mLength + 7) / 8));
    for (uint64_t i = 0; i < bits; i++)
        SetBit(mBuffer->GetContentPtr(), mPosition++, BitOf(static_cast<const uint8_t*>(data), i));
}

bool BitStream::ExtractRaw(void* data, uint64_t bits) {
    if (!CanExtract(bits)) {
        mFailed = true;
        return false;
    }
    auto* const bytes = static_cast<uint8_t*>(data);
    if (bits % 8) bytes[bits / 8] = 0;
    for (uint64_t i = 0; i < bits; i++) SetBit(bytes, i, BitOf(mBuffer->GetContentPtr(), mPosition++));
    return true;
}

BitStream& BitStream::operator<<(const Buffer& content) {
    *this << content.GetContentSize();
    AppendRaw(content.GetContentPtr(), uint64_t(content.GetContentSize()) * 8);
    return *this;
}

BitStream& BitStream::operator>>(Buffer& target) {
    target.Clear();
    uint32_t length = 0;
    *this >> length;
    const uint64_t bits = uint64_t(length) * 8;
    if (mFailed || !CanExtract(bits)) {
        mFailed = true;
        return *this;
    }
    target.SetContentSize(length);
    ExtractRaw(target.GetContentPtr(), bits);
    return *this;
}

BitStream& BitStream::operator>>(BitStream& target) {
    *this >> *target.mBuffer;
    target.AdjustLength();
    return *this;
}

} // namespace Nimbrel

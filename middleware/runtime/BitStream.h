#pragma once

// Writes and reads a buffer bit by bit, the most significant of each byte first: tickets and secure
// connections of the lobby. Values take their bytes from the least significant on, wherever the last value
// ended. Writing leaves the position at the end.

#include "middleware/runtime/Buffer.h"

namespace Nimbrel {

class BitStream {
public:
    BitStream() : BitStream(MakeRef<Buffer>()) {}
    explicit BitStream(Ref<Buffer> buffer) : mBuffer(std::move(buffer)) { AdjustLength(); }

    Buffer& GetBuffer() const { return *mBuffer; }
    bool HasFailed() const { return mFailed; }
    uint64_t GetLength() const { return mLength; } // in bits
    void AdjustLength() {
        mLength = uint64_t(mBuffer->GetContentSize()) * 8;
    } // after the buffer was filled itself
    void SetPosition(uint64_t bit) { mPosition = bit; }
    bool CanExtract(uint64_t bits) const { return mPosition <= mLength && bits <= mLength - mPosition; }

    // Bits that fill no byte stand at its most significant end.
    void AppendRaw(const void* data, uint64_t bits);
    bool ExtractRaw(void* data, uint64_t bits); // all or nothing

    template <WireValue T> BitStream& operator<<(T value) {
        AppendRaw(&value, sizeof value * 8);
        return *this;
    }
    template <WireValue T> BitStream& operator>>(T& value) {
        ExtractRaw(&value, sizeof value * 8);
        return *this;
    }

    // With their length in bytes, as 32 bits. What cannot be read whole leaves the target empty.
    BitStream& operator<<(const Buffer& content);
    BitStream& operator>>(Buffer& target);
    BitStream& operator<<(const BitStream& stream) { return *this << stream.GetBuffer(); }
    BitStream& operator>>(BitStream& target);

private:
    Ref<Buffer> mBuffer;
    uint64_t mLength = 0;
    uint64_t mPosition = 0;
    bool mFailed = false;
};

} // namespace Nimbrel

#pragma once

// Writes values at the end of a buffer and reads them from a position: the encoding of everything that the
// middleware sends. Reading beyond the end sets the error flag, which a reader tests once after the last
// value.
//
//     ByteStream stream;
//     stream << handle << uint8_t(2) << true;
//     stream.AppendString("abc"); // 04 00 'a' 'b' 'c' 00

#include "middleware/runtime/Buffer.h"
#include "middleware/runtime/String.h"
#include "middleware/runtime/Time.h"

namespace Nimbrel {

class ByteStream {
public:
    ByteStream() : ByteStream(MakeRef<Buffer>()) {}
    explicit ByteStream(Ref<Buffer> buffer) : mBuffer(std::move(buffer)) {}

    Buffer& GetBuffer() const { return *mBuffer; }
    bool HasFailed() const { return mFailed; }
    void SetFailed() { mFailed = true; }
    void Clear();

    uint32_t GetPosition() const { return mPosition; }
    bool SetPosition(uint32_t position); // false beyond the content
    uint32_t GetBytesLeft() const;
    bool ValidateBufferLimit(uint32_t length); // whether that much is left; if not, the stream has failed

    // ---- Writing

    void AppendRaw(const void* data, uint32_t length) { mBuffer->AppendData(data, length); }

    // Refuses, and fails, a text of `maximum` characters or more.
    bool AppendString(std::string_view text, uint32_t maximum = kLongestString + 1);

    template <WireValue T> ByteStream& operator<<(T value) {
        AppendRaw(&value, sizeof value);
        return *this;
    }
    ByteStream& operator<<(Time time) { return *this << time.GetMilliseconds(); }
    ByteStream& operator<<(const Buffer& content); // without its length

    // ---- Reading. What cannot be read keeps its value, but for a bool, which is false.

    bool ExtractRaw(void* destination, uint32_t length); // after a failure, what there was

    // `size` counts the terminating zero. Text that is longer arrives cut, and the stream has failed. A
    // missing text (of length 0) is no failure of the stream, but false.
    bool ExtractString(String& text, uint16_t size = 0xFFFF);

    template <WireValue T> ByteStream& operator>>(T& value) {
        T read;
        if (ValidateRead(sizeof read)) {
            ExtractRaw(&read, sizeof read);
            value = read;
        }
        return *this;
    }
    ByteStream& operator>>(bool& value);
    ByteStream& operator>>(Time& time);
    ByteStream& operator>>(Buffer& target); // appends all that is left

    // The next value, or 0.
    template <WireValue T> T Extract() {
        T value{};
        *this >> value;
        return value;
    }

private:
    static constexpr uint32_t kLongestString = 0xFFFE; // its length goes out with the zero, in 16 bits

    bool ValidateRead(uint32_t length); // as ValidateBufferLimit, and nothing is left to read after a failure

    Ref<Buffer> mBuffer;
    uint32_t mPosition = 0;
    bool mFailed = false;
};

} // namespace Nimbrel

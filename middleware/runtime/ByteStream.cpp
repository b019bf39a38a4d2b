#include "middleware/runtime/ByteStream.h"

#include <algorithm>

namespace Nimbrel {

void ByteStream::Clear() {
    mBuffer->Clear();
    mPosition = 0;
    mFailed = false;
}

bool ByteStream::SetPosition(uint32_t position) {
    if (position > mBuffer->GetContentSize()) return false;
    mPosition = position;
    return true;
}

uint32_t ByteStream::GetBytesLeft() const {
    return mBuffer->GetContentSize() - std::min(mPosition, mBuffer->GetContentSize());
}

bool ByteStream::ValidateBufferLimit(uint32_t length) {
    if (length <= GetBytesLeft()) return true;
    mFailed = true;
    return false;
}

bool ByteStream::ValidateRead(uint32_t length) {
    if (ValidateBufferLimit(length)) return true;
    mPosition = mBuffer->GetContentSize();
    return false;
}

// ---- Writing

bool ByteStream::AppendString(std::string_view text, uint32_t maximum) {
    if (text.size() >= maximum || text.size() > kLongestString) {
        mFailed = true;
        return false;
    }
    *this << uint16_t(text.size() + 1);
    AppendRaw(text.data(), uint32_t(text.size()));
    *this << char(0);
    return true;
}

ByteStream& ByteStream::operator<<(const Buffer& content) {
    *mBuffer += content;
    return *this;
}

// ---- Reading

bool ByteStream::ExtractRaw(void* destination, uint32_t length) {
    const bool whole = ValidateBufferLimit(length);
    length = std::min(length, GetBytesLeft());
    std::copy_n(mBuffer->GetContentPtr() + mPosition, length, static_cast<uint8_t*>(destination));
    mPosition += length;
    return whole;
}

bool ByteStream::ExtractString(String& text, uint16_t size) {
    const auto length = Extract<uint16_t>();
    if (length == 0) return false;

    const bool whole = ValidateBufferLimit(length);
    String read(std::min<uint32_t>(length, GetBytesLeft()), '\0');
    ExtractRaw(read.data(), uint32_t(read.size()));
    const bool fits = length <= size;
    const bool terminated = !read.empty() && read.back() == '\0';
    if (terminated) read.pop_back();
    if (!fits) read.resize(std::min<std::size_t>(read.size(), size ? size - 1 : 0));
    text = read.c_str(); // a zero within ends the text, as it did for the sender
    if (!fits || !terminated) mFailed = true;
    return whole && fits && terminated;
}

ByteStream& ByteStream::operator>>(bool& value) {
    value = Extract<uint8_t>() != 0;
    return *this;
}

ByteStream& ByteStream::operator>>(Time& time) {
    int64_t milliseconds = time.GetMilliseconds();
    *this >> milliseconds;
    time = Time(milliseconds);
    return *this;
}

ByteStream& ByteStream::operator>>(Buffer& target) {
    target.AppendData(mBuffer->GetContentPtr() + mPosition, GetBytesLeft());
    mPosition = std::max(mPosition, mBuffer->GetContentSize());
    return *this;
}

} // namespace Nimbrel

#include "middleware/runtime/String.h"

#include <cstdarg>
#include <cstdio>

namespace Nimbrel {

String Format(const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    String text(std::size_t(std::vsnprintf(nullptr, 0, format, arguments)), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    return text;
}

// ---- StringStream

StringStream& StringStream::operator<<(std::string_view text) {
    mText += text;
    return *this;
}

StringStream& StringStream::operator<<(int number) {
    return *this << Format(mHexadecimal ? "0x%x" : "%d", number);
}

StringStream& StringStream::operator<<(long long number) {
    return *this << Format(mHexadecimal ? "0x%llx" : "%lld", number);
}

StringStream& StringStream::operator<<(unsigned long long number) {
    return *this << Format(mHexadecimal ? "0x%llx" : "%llu", number);
}

StringStream& StringStream::operator<<(const void* pointer) {
    return *this << Format("0x%llx", static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(pointer)));
}

StringStream& hex(StringStream& stream) {
    stream.mHexadecimal = true;
    return stream;
}

StringStream& dec(StringStream& stream) {
    stream.mHexadecimal = false;
    return stream;
}

// ---- Latin-1 and UTF-8

String StringConversion::TToUtf8(std::string_view latin1) {
    String utf8;
    for (const char letter : latin1) {
        const auto byte = static_cast<unsigned char>(letter);
        if (byte < 0x80) {
            utf8 += letter;
        } else {
            utf8 += char(0xC0 | byte >> 6);
            utf8 += char(0x80 | (byte & 0x3F));
        }
    }
    return utf8;
}

String StringConversion::Utf8ToT(std::string_view utf8) {
    String latin1;
    for (std::size_t i = 0; i < utf8.size(); i++) {
        const auto lead = static_cast<unsigned char>(utf8[i]);
        if (lead < 0x80) {
            latin1 += utf8[i];
            continue;
        }
        const bool twoBytes = (lead & 0xE0) == 0xC0 && i + 1 < utf8.size() && (utf8[i + 1] & 0xC0) == 0x80;
        if (!twoBytes) break;
        latin1 += char(lead << 6 | (utf8[++i] & 0x3F));
    }
    return latin1;
}

} // namespace Nimbrel

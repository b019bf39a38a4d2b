#include "core/MakeString.h"

#include "core/DataArray.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

namespace {

constexpr int kBufferSize = 2048;

char* PickBuffer() {
    static thread_local char sBuffers[8][kBufferSize];
    static thread_local unsigned sNext;
    return sBuffers[sNext++ % std::size(sBuffers)];
}

// What stands between the percent sign and the letter that ends a directive. The length modifiers are
// dropped: every argument knows its own size.
size_t FlagsLength(const char* directive) { return std::strspn(directive + 1, "-+ #0123456789."); }
size_t LengthLength(const char* modifiers) { return std::strspn(modifiers, "hlLqjzt"); }

// A width or precision far beyond the buffer would only cost time and memory.
bool HasHugeNumber(std::string_view flags) {
    int digits = 0;
    for (const char c : flags) {
        digits = c >= '0' && c <= '9' ? digits + 1 : 0;
        if (digits > 4) return true;
    }
    return false;
}

} // namespace

FormatString::Argument::Argument(double value)
    : integer(value == value ? static_cast<long long>(std::clamp(value, -9e18, 9e18)) : 0), bits(integer),
      real(value), isReal(true) {}

FormatString::FormatString(const char* format) : mBuf(PickBuffer()) {
    StrNCopy(mFmtBuf, format, sizeof(mFmtBuf));
    mBuf[0] = 0;
}

void FormatString::AddText(const char* text, size_t length) {
    length = std::min<size_t>(length, kBufferSize - 1 - mLength);
    std::memcpy(mBuf + mLength, text, length);
    mLength += static_cast<int>(length);
    mBuf[mLength] = 0;
}

// Up to the next directive, every "%%" as one percent sign.
void FormatString::AddPlainText() {
    for (;;) {
        const size_t plain = std::strcspn(mFmt, "%");
        AddText(mFmt, plain);
        mFmt += plain;
        if (std::strncmp(mFmt, "%%", 2) != 0) return;
        AddText("%", 1);
        mFmt += 2;
    }
}

FormatString& FormatString::Add(const Argument& argument) {
    AddPlainText();
    if (!*mFmt) {
        mDropped = true;
        return *this;
    }

    char flags[16];
    const size_t length = FlagsLength(mFmt);
    const bool sane = length + 2 <= sizeof(flags) && !HasHugeNumber({mFmt, length + 1});
    StrNCopy(flags, mFmt, static_cast<int>(sane ? length + 2 : 2));
    mFmt += 1 + length;
    mFmt += LengthLength(mFmt);
    AddFormatted(flags, *mFmt, argument);
    if (*mFmt) ++mFmt;
    AddPlainText();
    return *this;
}

void FormatString::AddFormatted(const char* flags, char conversion, const Argument& argument) {
    if (argument.text) return AddConverted(flags, "", 's', argument.text);
    switch (conversion) {
    case 'e':
    case 'f':
    case 'g':
    case 'E':
    case 'G':
        return AddConverted(flags, "", conversion, argument.real);
    case 'o':
    case 'u':
    case 'x':
    case 'X':
        return AddConverted(flags, "ll", conversion, argument.bits);
    case 'p':
        return AddConverted(flags, "", 'p', reinterpret_cast<void*>(argument.bits));
    case 'c':
        return AddConverted(flags, "", 'c', static_cast<int>(argument.integer));
    case 's':
        if (argument.isReal) return AddConverted(flags, "", 'g', argument.real);
        [[fallthrough]];
    default:
        return AddConverted(flags, "ll", 'd', argument.integer);
    }
}

template <class T>
void FormatString::AddConverted(const char* flags, const char* length, char conversion, T value) {
    char format[24];
    std::snprintf(format, sizeof(format), "%s%s%c", flags, length, conversion);
    const int room = kBufferSize - mLength;
    mLength += std::clamp(std::snprintf(mBuf + mLength, room, format, value), 0, room - 1);
}

FormatString& FormatString::operator<<(const DataNode& value) {
    const char* directive = std::strchr(mFmt, '%');
    while (directive && directive[1] == '%') directive = std::strchr(directive + 2, '%');
    if (!directive) {
        mFmt += std::strlen(mFmt);
        return *this;
    }
    if (value.Type() == kDataFloat) return *this << value.LiteralFloat();
    const bool isText = value.Type() == kDataSymbol || value.Type() == kDataString;
    return isText ? *this << value.LiteralStr() : *this << value.LiteralInt();
}

const char* FormatString::Str() {
    AddText(mFmt, std::strlen(mFmt));
    mFmt += std::strlen(mFmt);
    return mBuf;
}

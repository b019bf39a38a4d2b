#pragma once

// The middleware's text: 8-bit characters, Latin-1 in the program and UTF-8 where the wire asks for it.

#include "middleware/runtime/MemoryManager.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace Nimbrel {

using String = std::basic_string<char, std::char_traits<char>, MemAllocator<char>>;

[[gnu::format(printf, 1, 2)]] String Format(const char* format, ...);

// Builds a text of parts. Numbers are decimal until `hex`, and again after `dec`.
class StringStream {
public:
    StringStream& operator<<(std::string_view text);
    StringStream& operator<<(const char* text) { return *this << std::string_view(text ? text : "(null)"); }
    StringStream& operator<<(int number);
    StringStream& operator<<(unsigned number) { return *this << static_cast<unsigned long long>(number); }
    StringStream& operator<<(long long number);
    StringStream& operator<<(unsigned long long number);
    StringStream& operator<<(const void* pointer); // always hexadecimal
    StringStream& operator<<(StringStream& (*manipulator)(StringStream&)) { return manipulator(*this); }

    const String& GetText() const { return mText; }

private:
    friend StringStream& hex(StringStream& stream);
    friend StringStream& dec(StringStream& stream);

    String mText;
    bool mHexadecimal = false;
};

StringStream& hex(StringStream& stream);
StringStream& dec(StringStream& stream);

namespace StringConversion {

String TToUtf8(std::string_view latin1);

// Ends before the first character that Latin-1 has not, or that is cut short.
String Utf8ToT(std::string_view utf8);

} // namespace StringConversion

} // namespace Nimbrel

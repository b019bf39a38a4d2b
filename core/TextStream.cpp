#include "core/TextStream.h"

#include <charconv>
#include <cstdio>
#include <iterator>

namespace {

template <class... Values>
TextStream& PrintFormatted(TextStream& stream, const char* format, Values... values) {
    char text[1024];
    std::snprintf(text, sizeof(text), format, values...);
    stream.Print(text);
    return stream;
}

template <class Integer> TextStream& PrintInteger(TextStream& stream, Integer value) {
    char text[24];
    *std::to_chars(text, std::end(text), value).ptr = 0;
    stream.Print(text);
    return stream;
}

} // namespace

TextStream& TextStream::operator<<(char value) { return PrintFormatted(*this, "%c", value); }
TextStream& TextStream::operator<<(int value) { return PrintInteger(*this, value); }
TextStream& TextStream::operator<<(unsigned value) { return PrintInteger(*this, value); }
TextStream& TextStream::operator<<(long value) { return PrintInteger(*this, value); }
TextStream& TextStream::operator<<(unsigned short value) { return PrintInteger(*this, value); }
TextStream& TextStream::operator<<(unsigned long value) { return PrintInteger(*this, value); }
TextStream& TextStream::operator<<(double value) {
    return PrintFormatted(*this, "%.*f", mFloatDigits, value);
}
TextStream& TextStream::operator<<(bool value) { return *this << (value ? "true" : "false"); }
TextStream& TextStream::operator<<(Symbol value) { return *this << value.Str(); }

TextStream& TextStream::operator<<(const char* value) {
    if (value) Print(value);
    return *this;
}

TextStream& TextStream::Space(int count) {
    for (int i = 0; i < count; ++i) Print(" ");
    return *this;
}

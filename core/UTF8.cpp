#include "core/UTF8.h"

#include "core/Str.h"

#include <cstring>
#include <string>

static constexpr char kReplacement = '*';

static int Encode(unsigned c, char* out) {
    if (c < 0x80) {
        out[0] = static_cast<char>(c);
        return 1;
    }
    if (c < 0x800) {
        out[0] = static_cast<char>(0xC0 + (c >> 6));
        out[1] = static_cast<char>(0x80 + (c & 0x3F));
        return 2;
    }
    if (c < 0x10000) {
        out[0] = static_cast<char>(0xE0 + (c >> 12));
        out[1] = static_cast<char>(0x80 + ((c >> 6) & 0x3F));
        out[2] = static_cast<char>(0x80 + (c & 0x3F));
        return 3;
    }
    out[0] = kReplacement;
    return 1;
}

static char ToLatin1(unsigned short c, char replacement = kReplacement) {
    return c < 256 ? static_cast<char>(c) : replacement;
}

int DecodeUTF8(unsigned short& out, const char* text) {
    const auto byteAt = [text](int i) { return static_cast<unsigned char>(text[i]); };
    const unsigned char lead = byteAt(0);
    out = lead < 0x80 ? lead : kReplacement;
    if (lead < 0xC0 || lead >= 0xF0 || !byteAt(1)) return 1;
    if (lead < 0xE0) {
        out = static_cast<unsigned short>(((lead - 0xC0) << 6) + (byteAt(1) - 0x80));
        return 2;
    }
    if (!byteAt(2)) return 2;
    out = static_cast<unsigned short>(((lead - 0xE0) << 12) + ((byteAt(1) - 0x80) * 64) + (byteAt(2) - 0x80));
    return 3;
}

int EncodeUTF8(String& s, unsigned c) {
    char bytes[4] = {};
    const int length = Encode(c, bytes);
    s = bytes;
    return length;
}

void UTF8ToLower(unsigned short c, char* out) {
    const bool upper = (c >= 'A' && c <= 'Z') || (c >= 0xC0 && c <= 0xDD);
    Encode(upper ? c + 0x20 : c, out);
}

void UTF8ToUpper(unsigned short c, char* out) {
    const bool lower = (c >= 'a' && c <= 'z') || (c >= 0xE0 && c <= 0xFD);
    Encode(lower ? c - 0x20 : c, out);
}

int UTF8StrLen(const char* text) {
    int length = 0;
    for (unsigned short c; *text; ++length) text += DecodeUTF8(c, text);
    return length;
}

void UTF8RemoveSpaces(char* out, int size, const char* text) {
    char* const start = out;
    while (*text && out - start < size - 3) {
        unsigned short c;
        const int length = DecodeUTF8(c, text);
        if (c != ' ' || (out > start && out[-1] != ' ')) {
            std::memcpy(out, text, length);
            out += length;
        }
        text += length;
    }
    if (out > start && out[-1] == ' ') --out;
    *out = 0;
}

void UTF8toASCIIs(char* out, int size, const char* text, char replacement) {
    for (unsigned short c; *text && size > 1; --size) {
        text += DecodeUTF8(c, text);
        *out++ = ToLatin1(c, replacement);
    }
    *out = 0;
}

void ASCIItoUTF8(char* out, int size, const char* text) {
    std::memset(out, 0, size);
    for (int done = 0; *text; ++text) {
        char bytes[4];
        const int length = Encode(static_cast<unsigned char>(*text), bytes);
        if (done + length >= size) return;
        std::memcpy(out + done, bytes, length);
        done += length;
    }
}

void UTF8toUTF16(unsigned short* out, const char* text) {
    while (*text) text += DecodeUTF8(*out++, text);
    *out = 0;
}

void UTF8toWChar_t(char16_t* out, const char* text) {
    for (unsigned short c; *text; *out++ = c) text += DecodeUTF8(c, text);
    *out = 0;
}

int WideVectorToUTF8(const std::vector<unsigned short>& wide, String& out) {
    char bytes[4];
    int length = 0;
    for (unsigned short c : wide) length += Encode(c, bytes);
    out.erase();
    out.reserve(length);
    for (unsigned short c : wide) {
        bytes[Encode(c, bytes)] = 0;
        out += bytes;
    }
    return length;
}

void ASCIItoWideVector(std::vector<unsigned short>& out, const char* text) {
    out.clear();
    for (; *text; ++text) out.push_back(static_cast<unsigned char>(*text));
}

String WideVectorToASCII(const std::vector<unsigned short>& wide) {
    String text;
    text.reserve(static_cast<unsigned>(wide.size()));
    for (unsigned short c : wide) text += ToLatin1(c);
    return text;
}

const char* WideCharToChar(const unsigned short* wide) {
    if (!wide) return nullptr;
    static thread_local std::string sText;
    sText.clear();
    for (; *wide; ++wide) sText += ToLatin1(*wide);
    return sText.c_str();
}

#include "render/TextCase.h"

#include "core/Str.h"
#include "core/UTF8.h"

#include <cstring>

namespace {

// Capitals from the first to the last, in steps; the small letter of each stands so far behind it.
struct Capitals {
    int first, last, step, toSmall;
    bool Has(int c) const { return c >= first && c <= last && (c - first) % step == 0; }
};

// What UTF8ToUpper and UTF8ToLower do not know.
constexpr Capitals kCapitals[] = {
    {0xD7, 0xD7, 1, 0},      // the signs for times
    {0xF7, 0xF7, 1, 0},      // and divided by are no letters
    {0xDE, 0xDE, 1, 32},     // Þ
    {0x178, 0x178, 1, -121}, // Ÿ
    {0x100, 0x12E, 2, 1},    // central and eastern Europe
    {0x132, 0x136, 2, 1},    {0x139, 0x147, 2, 1},  {0x14A, 0x176, 2, 1},  {0x179, 0x17D, 2, 1},
    {0x218, 0x21A, 2, 1},    {0x391, 0x3A1, 1, 32}, // Greek
    {0x3A3, 0x3AB, 1, 32},   {0x3A3, 0x3A3, 1, 31}, // the sigma at a word's end
    {0x386, 0x386, 1, 38},                          // with accents
    {0x388, 0x38A, 1, 37},   {0x38C, 0x38C, 1, 64}, {0x38E, 0x38F, 1, 63}, {0x400, 0x40F, 1, 80}, // Cyrillic
    {0x410, 0x42F, 1, 32},   {0x490, 0x490, 1, 1},
};

String Converted(unsigned short ch, bool toCapital) {
    String letter;
    for (const Capitals& run : kCapitals) {
        if (!run.Has(toCapital ? ch - run.toSmall : ch)) continue;
        EncodeUTF8(letter, toCapital ? ch - run.toSmall : ch + run.toSmall);
        return letter;
    }
    char bytes[4] = {};
    (toCapital ? UTF8ToUpper : UTF8ToLower)(ch, bytes);
    return bytes;
}

std::string Converted(const char* text, bool toCapitals) {
    std::string result;
    for (unsigned short ch; *text; result += Converted(ch, toCapitals).c_str()) text += DecodeUTF8(ch, text);
    return result;
}

std::string Replaced(std::string text, const char* from, const char* to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += std::strlen(to))
        text.replace(at, std::strlen(from), to);
    return text;
}

} // namespace

// The console's name stays as it is written.
std::string InCapitals(const char* text) {
    return Replaced(Replaced(Converted(text, true), "ß", "SS"), "WII", "Wii");
}
std::string InSmallLetters(const char* text) { return Replaced(Converted(text, false), "wii", "Wii"); }

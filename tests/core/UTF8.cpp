#include "core/UTF8.h"

#include "core/Str.h"

#include <gtest/gtest.h>

TEST(UTF8, DecodesAndEncodesCharacters) {
    const struct {
        const char* text;
        unsigned short c;
        int length;
    } cases[] = {
        {"a", 'a', 1},        {"\xC3\xA9", 0xE9, 2},    {"\xE2\x82\xAC", 0x20AC, 3},
        {"\x80", '*', 1},     {"\xF0\x9F\x98", '*', 1}, {"\xC3", '*', 1},
        {"\xE2\x82", '*', 2},
    };
    for (const auto& [text, c, length] : cases) {
        unsigned short decoded;
        EXPECT_EQ(DecodeUTF8(decoded, text), length);
        EXPECT_EQ(decoded, c);
    }
    String s("old text");
    EXPECT_EQ(EncodeUTF8(s, 0xE9), 2);
    EXPECT_EQ(s, "\xC3\xA9");
    EXPECT_EQ(EncodeUTF8(s, 0x20AC), 3);
    EXPECT_EQ(s, "\xE2\x82\xAC");
    EXPECT_EQ(EncodeUTF8(s, 0x1F600), 1);
    EXPECT_EQ(s, "*");
}

TEST(UTF8, CountsCharacters) {
    EXPECT_EQ(UTF8StrLen("a\xC3\xA9"), 2);
    EXPECT_EQ(UTF8StrLen("a\xE2"), 2);
}

TEST(UTF8, ChangesCase) {
    const struct {
        unsigned short c;
        const char* lower;
        const char* upper;
    } cases[] = {
        {'Q', "q", "Q"}, {'z', "z", "Z"}, {0xC9, "\xC3\xA9", "\xC3\x89"}, {0xFF, "\xC3\xBF", "\xC3\xBF"}};
    for (const auto& [c, lower, upper] : cases) {
        char out[4] = {};
        UTF8ToLower(c, out);
        EXPECT_STREQ(out, lower);
        UTF8ToUpper(c, out);
        EXPECT_STREQ(out, upper);
    }
}

TEST(UTF8, ConvertsWithinTheRoomGiven) {
    char out[8];
    UTF8toASCIIs(out, sizeof(out), "\xE2\x82\xAC\xC3\xA9", '?');
    EXPECT_STREQ(out, "?\xE9");
    UTF8toASCIIs(out, 3, "abcd", '?');
    EXPECT_STREQ(out, "ab");
    ASCIItoUTF8(out, 3, "\xE9");
    EXPECT_STREQ(out, "\xC3\xA9");
    ASCIItoUTF8(out, 2, "\xE9");
    EXPECT_STREQ(out, "");
    UTF8RemoveSpaces(out, sizeof(out), "  a   b ");
    EXPECT_STREQ(out, "a b");
    UTF8RemoveSpaces(out, sizeof(out), "abcdefgh");
    EXPECT_STREQ(out, "abcde");
}

TEST(UTF8, GoesThroughWideCharacters) {
    unsigned short wide[8];
    UTF8toUTF16(wide, "a\xE2\x82\xAC\xC3\xA9");
    EXPECT_EQ(std::vector<unsigned short>(wide, wide + 4),
              (std::vector<unsigned short>{'a', 0x20AC, 0xE9, 0}));
    EXPECT_STREQ(WideCharToChar(wide), "a*\xE9");
    EXPECT_EQ(WideCharToChar(nullptr), nullptr);
    char16_t host[8];
    UTF8toWChar_t(host, "a\xE2\x82\xAC\xC3\xA9");
    EXPECT_EQ(std::u16string(host), u"a\u20AC\u00E9");

    std::vector<unsigned short> units(wide, wide + 3);
    String text;
    EXPECT_EQ(WideVectorToUTF8(units, text), 6);
    EXPECT_EQ(text, "a\xE2\x82\xAC\xC3\xA9");
    EXPECT_EQ(WideVectorToASCII(units), "a*\xE9");
    ASCIItoWideVector(units, "\xE9");
    EXPECT_EQ(units, std::vector<unsigned short>{0xE9});
}

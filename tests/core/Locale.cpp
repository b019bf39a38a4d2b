#include "core/Locale.h"
#include "core/LocaleOrdinal.h"

#include "core/Config.h"
#include "core/DataFile.h"
#include "core/MakeString.h"

#include <gtest/gtest.h>

TEST(Locale, NumbersFollowTheLanguage) {
    const struct {
        const char* language;
        int n;
        const char* text;
    } cases[] = {
        {"eng", 1, "1st"},        {"eng", 2, "2nd"},     {"eng", 3, "3rd"},   {"eng", 4, "4th"},
        {"eng", 11, "11th"},      {"eng", 12, "12th"},   {"eng", 21, "21st"}, {"eng", 111, "111th"},
        {"eng", 1001, "1,001st"}, {"fre", 1, "1er"},     {"fre", 21, "21e"},  {"deu", 3, "3."},
        {"jpn", 3, "3"},          {"ita", 1, "1\u00B0"},
    };
    for (const auto& c : cases) {
        SetSystemLanguage(c.language);
        EXPECT_STREQ(LocalizeOrdinal(c.n), c.text) << c.language;
    }
    SetSystemLanguage("eng");
    EXPECT_STREQ(LocalizeSeparatedInt(0), "0");
    EXPECT_STREQ(LocalizeSeparatedInt(-1234567), "-1,234,567");
    EXPECT_STREQ(LocalizeSeparatedInt(INT32_MIN), "-2,147,483,648");
    EXPECT_STREQ(LocalizeFloat("%.2f", 3.5f), "3.50");
    EXPECT_STREQ(Localize("no_such_text"), "no_such_text");
}

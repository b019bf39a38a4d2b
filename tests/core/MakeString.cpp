#include "core/MakeString.h"

#include "core/DataArray.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

TEST(MakeString, GivesEveryArgumentItsDirective) {
    EXPECT_STREQ(MakeString("%s/gen/%s.dtb", String("config"), Symbol("falwen")), "config/gen/falwen.dtb");
    EXPECT_STREQ(MakeString("%d seconds", 5), "5 seconds");
    EXPECT_STREQ(MakeString("%05.2f|%-4d|%x|%c|%u", 2.5f, -7, -1, 'a', 4000000000u),
                 "02.50|-7  |ffffffff|a|4000000000");
    EXPECT_STREQ(MakeString("%ld %lu %lx", -5, 7u, -5), "-5 7 fffffffb");
    EXPECT_STREQ(MakeString("%d %hd", true, static_cast<short>(-2)), "1 -2");
}

TEST(MakeString, HandlesTooManyAndTooFewArguments) {
    EXPECT_STREQ(MakeString("100%%"), "100%%");
    EXPECT_STREQ(MakeString("100%%", 1), "100%");
    EXPECT_STREQ(MakeString("%d%% of %s%%", 5), "5% of %s%%");
    EXPECT_STREQ(MakeString("%d.", 5, "more"), "5.");
}

TEST(MakeString, NoDirectiveDoesHarm) {
    const struct {
        const char* format;
        const char* withInt;
        const char* withText;
    } cases[] = {
        {"<%s>", "<7>", "<x>"},
        {"<%n>", "<7>", "<x>"},
        {"<%*d>", "<7d>", "<xd>"},
        {"<%f>", "<7.000000>", "<x>"},
        {"<%99999999999999999999d>", "<7>", "<x>"},
        {"<%999999999d>", "<7>", "<x>"},
        {"<%p>", "<0x7>", "<x>"},
        {"<%5", "<    7", "<    x"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(MakeString(c.format, 7), c.withInt);
        EXPECT_STREQ(MakeString(c.format, "x"), c.withText);
    }
    EXPECT_STREQ(MakeString("%d", INFINITY), MakeString("%d", 9e18));
}

TEST(MakeString, ReadsDataNodesAsTheDirectiveSays) {
    EXPECT_STREQ(MakeString("%s %d %f", DataNode(Symbol("abc")), DataNode(7), DataNode(2)), "abc 7 2.000000");
    EXPECT_STREQ(MakeString("nothing", DataNode(7)), "");
}

TEST(MakeString, KeepsEightTexts) {
    const char* first = MakeString("%d", 1);
    for (int i = 2; i <= 8; ++i) MakeString("%d", i);
    EXPECT_STREQ(first, "1");
    MakeString("%d", 9);
    EXPECT_STREQ(first, "9");
}

TEST(MakeString, CutsAtTheEndOfItsBuffer) {
    const std::string text(1500, 'x');
    EXPECT_EQ(MakeString("%s%s%d tail", text.c_str(), text.c_str(), 5), std::string(2047, 'x'));
    EXPECT_EQ(MakeString((text + text).c_str()), std::string(2047, 'x'));
}

#include "core/Config.h"

#include <gtest/gtest.h>

TEST(Options, AreUsedUpByReading) {
    TheSystemArgs = {"-fast", "-fast", "song", "-config", "my.dta", "-log"};
    EXPECT_TRUE(OptionBool("fast", false));
    EXPECT_FALSE(OptionBool("fast", false));
    EXPECT_TRUE(OptionBool("fast", true));
    EXPECT_STREQ(OptionStr("config", "none"), "my.dta");
    EXPECT_STREQ(OptionStr("config", "none"), "none");
    EXPECT_STREQ(OptionStr("log", "none"), "none");
    EXPECT_EQ(TheSystemArgs.size(), 2u);
    TheSystemArgs.clear();
    EXPECT_FALSE(OptionBool("fast", false));
}

#include "core/Config.h"

#include "core/DataArray.h"
#include "core/DataFile.h"

#include <gtest/gtest.h>

TEST(Options, AreUsedUpByReading) {
    TheSystemArgs = {"-fast", "-fast", "song", "-config", "my.dta", "-log"};
    EXPECT_TRUE(OptionBool("fast", false));
    EXPECT_FALSE(OptionBool("fast", false));
    EXPECT_TRUE(OptionBool("fast", true));
    EXPECT_STREQ(OptionStr("config", "none"), "my.dta");
    EXPECT_STREQ(OptionStr("config", "none"), "none");
    EXPECT_EXIT(OptionStr("log", "none"), testing::ExitedWithCode(EXIT_FAILURE), "-log");
    EXPECT_EQ(TheSystemArgs.size(), 3u);
    TheSystemArgs.clear();
    EXPECT_FALSE(OptionBool("fast", false));
}

TEST(SystemConfig, WalksTheTags) {
    DataArray* config =
        DataReadString("(rnd (clear 3)) (objects (Mesh (types (wide 7))))", ScriptTrust::kDisc);
    SetSystemConfig(config);
    config->Release();
    EXPECT_EQ(SystemConfig(), config);
    EXPECT_EQ(SystemConfig("rnd")->FindInt("clear"), 3);
    EXPECT_EQ(SystemConfig("objects", "Mesh", "types", "wide")->Int(1), 7);
    EXPECT_EQ(SystemConfig("none", "Mesh", "types"), nullptr);
    EXPECT_EQ(SystemConfig("objects", "Mesh", "none"), nullptr);
    SetSystemConfig(nullptr);
    EXPECT_EQ(SystemConfig("rnd"), nullptr);
}

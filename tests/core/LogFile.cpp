#include "core/LogFile.h"

#include "tests/TempFolder.h"

#include <gtest/gtest.h>

TEST(LogFile, TakesTheFirstFreeNumbers) {
    TempFolder folder;
    folder.Write("log-0.txt", "earlier run");
    LogFile log("log-%d.txt");
    EXPECT_EQ(folder.Read("log-1.txt"), "");
    log << "a\n";
    log << 1;
    EXPECT_EQ(folder.Read("log-1.txt"), "a\r\n1");
    log.AdvanceFile();
    log.AdvanceFile();
    log << "b";
    EXPECT_EQ(folder.Read("log-2.txt"), "b");
    EXPECT_EQ(folder.Read("log-0.txt"), "earlier run");
}

TEST(LogFile, TriesAgainUntilItHasAFile) {
    LogFile log("log-%d.txt");
    log << "lost";
    TempFolder folder;
    log << "kept";
    EXPECT_EQ(folder.Read("log-0.txt"), "kept");
}

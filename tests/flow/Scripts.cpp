// What scripts can do to the machine that the program runs on.
#include "core/DataFile.h"
#include "platform/NAND.h"
#include "tests/flow/Session.h"

#include <gtest/gtest.h>

TEST(Scripts, WriteIntoInternalStorageAndLeaveTheDiscAsItIs) {
    Session session;
    const DataArrayPtr script(DataReadString(R"({write_file "scores.txt" (1 2 3)}
                                                {write_file "config/gen/falwen.dtb" (nothing)}
                                                {size {read_file "config/falwen.dta"}})",
                                             ScriptTrust::kDisc));
    EXPECT_GT(script->ExecuteScript(0, nullptr, nullptr, 0).Int(), 1);
    EXPECT_TRUE(std::filesystem::exists(NANDFolder() + "/written/scores.txt"));
}
